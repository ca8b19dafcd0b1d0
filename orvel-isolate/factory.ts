// Runs the provider code of packages, each in a process of its own: a thread would be no smaller
// or faster, and a package could abort the whole host through it.
//
// A `runtime` serves one data context. It keeps the current `build` of each package, whose
// `supervisor` keeps one worker `process` alive. Contract calls reach a package through `inbound`,
// and whatever the package asks of the host is checked and done in `outbound`.
import type { IsolatedPackageRuntimeOptions } from '../sdk/package-runtime/runtime';
import { DEFAULT_LIMITS, type IsolateLimits } from './limits';
import { createLauncher, type LaunchOptions } from './process/launcher';
import { IsolatedRuntime } from './runtime';
import { createStartQueue } from './start-queue';

export interface IsolateOptions extends LaunchOptions {
  limits?: Partial<IsolateLimits>;
}

export function createIsolatedPackageRuntimeFactory(
  isolateOptions: IsolateOptions = {},
): (options: IsolatedPackageRuntimeOptions) => IsolatedRuntime {
  const limits = { ...DEFAULT_LIMITS, ...isolateOptions.limits };
  const launch = createLauncher(isolateOptions, limits);
  const startQueue = createStartQueue(limits);
  return (options) => new IsolatedRuntime(options, { limits, launch, startQueue });
}
