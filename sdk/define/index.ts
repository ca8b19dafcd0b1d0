export * from './contract-ref';
export type * from './guest-interface';
export * from './isolated-table-args';
export * from './lazy-members';
export * from './package-table-methods';
export * from './snapshot-package-value';
export * from './whole-file';
