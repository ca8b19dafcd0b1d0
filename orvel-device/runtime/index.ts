export * from './device-runtime';
export * from './rewrap';
export * from './types';
