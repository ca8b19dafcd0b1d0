export * from './console-logs-table';
export * from './console-proxy';
export * from './logger';
export { extractCoreMessage } from './repeats';
