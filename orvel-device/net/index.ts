export * from './connection-manager';
export * from './device-link';
export * from './dial';
export * from './managers';
export * from './network-manager';
export * from './protocol-manager';
export * from './web-socket-client';
export * from './web-socket-protocol-manager';
