export { fitsValueType } from '../artifact/validate-members';
export * from './build-manifest';
export { contractManifest } from './contract-manifest';
export { irFields } from './fields';
export { schemaValueType } from './value-type';
