export * from './desktop-tools';
