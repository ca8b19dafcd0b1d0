export * from './lifetimes';
export * from './replies';
export * from './shapes';
export * from './tokens';
