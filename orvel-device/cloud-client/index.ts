export * from './mailbox';
export * from './registration';
export * from './relay-protocol-manager';
