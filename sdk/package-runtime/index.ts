export * from './artifact';
export * from './gateways';
export * from './runtime';
