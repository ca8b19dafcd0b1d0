export * from './controller';
export type * from './types';
export * from './web-socket';
