export * from './base64url';
export * from './boxes';
export * from './canonical-json';
export * from './codecs';
export * from './hashes';
export * from './keys';
export * from './payload';
export * from './signatures';
