export * from './build-manifest';
export { contractManifest } from './contract-manifest';
export { irFields } from './fields';
export { fitsValueType, schemaValueType } from './value-type';
