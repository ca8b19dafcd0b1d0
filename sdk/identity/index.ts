export * from './account-statements';
export * from './anchor-document';
export * from './anchors';
export * from './credential-record';
export * from './key-contest';
export * from './key-succession';
