export * from './data-source-factory';
export * from './secrets';
