export * from './device-runtime';
export * from './types';
