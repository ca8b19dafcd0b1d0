export * from './app-colors';
export * from './app-nav';
export * from './core-package';
export * from './ids';
export * from './levels';
export * from './orvel-ui';
export * from './tool-catalog-ids';
export * from './tool-catalog-migrations';
