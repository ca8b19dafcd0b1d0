export * from './client-user-context';
export type { CrossStoreChange, CrossStoreHandler } from './cross-store-changes';
export * from './current';
export * from './data-context';
export * from './types';
export * from './user-context';
