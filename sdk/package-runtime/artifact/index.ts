export * from './definition';
export * from './lookups';
export * from './text';
export * from './types';
export { validateIsolatedPackageArtifact } from './validate';
export { enumValueFits } from './validate-fields';
export * from './vocabulary';
