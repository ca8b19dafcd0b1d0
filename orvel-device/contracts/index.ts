export * from './app-updates';
export * from './host-shell';
export * from './identity';
export * from './local-folders';
