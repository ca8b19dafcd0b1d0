export * from '../../define/isolated-table-args';
export * from './copy-isolated-value';
export * from './memory-tables';
export * from './stored-tables';
export * from './types';
export * from './variable-gateways';
