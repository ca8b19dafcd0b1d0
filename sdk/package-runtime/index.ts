export * from './artifact';
export * from './gateways';
export * from './network-policies';
export * from './runtime';
