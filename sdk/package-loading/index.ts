export { type ModuleLoadingHook, setDefaultRequire } from './local-bundle';
export { ISOLATED_PACKAGE_ARTIFACT_ERROR, type LoadPackageOptions } from './package-load';
export * from './package-loader';
export * from './required-contracts';
export * from './requirements';
export * from './runnable';
export type { PackageInstance, UnloadOptions } from './running-packages';
export * from './runtime-state';
export * from './version-resolver';
