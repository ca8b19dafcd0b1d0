export * from './contract-ref';
export * from './isolated-table-args';
export * from './lazy-members';
export * from './package-table-methods';
export * from './snapshot-package-value';
