export * from './approval-message';
export * from './build-approval';
export * from './confirm-joiner';
export * from './import-approval';
export * from './invite-envelope';
export * from './invite-epoch';
export * from './invite-message';
