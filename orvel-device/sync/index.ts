export * from './store-sync';
export * from './sync-engine';
export * from './types';
