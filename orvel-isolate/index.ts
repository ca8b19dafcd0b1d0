export { createIsolatedPackageRuntimeFactory, type IsolateOptions } from './factory';
export type { IsolateLimits } from './limits';
export { WORKER_SCRIPT_NAME } from './process/launcher';
export type { IsolatedRuntime } from './runtime';
export type { PackageHealth } from './supervisor';
