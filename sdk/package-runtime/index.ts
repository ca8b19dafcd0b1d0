export * from './artifact';
export * from './builder';
export * from './gateways';
export * from './network-policies';
export * from './runtime';
