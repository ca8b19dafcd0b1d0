import './built-in-checks';

export * from './group-members';
export * from './groups';
export * from './package-versions';
export * from './packages';
export * from './signed-order';
export * from './signed-tables';
