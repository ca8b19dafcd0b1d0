export * from './events';
export * from './observable';
export * from './rpc';
