export * from './kinds';
export * from './links';
export * from './preview';
export * from './sources';
export * from './tokens';
export * from './triggers';
