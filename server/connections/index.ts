export * from './device-client';
export * from './device-listener';
export * from './local-addresses';
export * from './public-address';
export * from './server-addresses';
