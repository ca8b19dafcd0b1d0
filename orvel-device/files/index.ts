export * from './chunk-exchange';
export * from './chunk-source';
export * from './file-service';
export * from './host-chunk-storage';
