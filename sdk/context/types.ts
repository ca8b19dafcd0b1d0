import type { ToolCatalog } from '../contracts/catalog/catalog';
import type { ContractRegistry } from '../contracts/registry/registry';
import type {
  ContractEndpointRequest,
  ContractProviderEndpoint,
  GetVariable,
} from '../contracts/types';
import type { Package } from '../data/packages/packages';
import type { PackageVersion } from '../data/packages/versions';
import type { Subscribable } from '../events/observable';
import type { LoadPackageOptions } from '../package-loading/package-load';
import type { PackageInstance, UnloadOptions } from '../package-loading/running-packages';
import type { PackageRuntimeState, PackageRuntimeStates } from '../package-loading/runtime-state';
import type { IsolatedPackageRuntime } from '../package-runtime/runtime';
import type { DataContext } from './data-context';

export interface LoadPackagesOptions {
  /** Waited for first. Its failure is ignored. */
  after?: Promise<unknown>;
  force?: boolean;
}

export interface EndpointResolutionOptions {
  /** Takes precedence over the request's. */
  providerPackageId?: string;
  /** Leaves out packages that run in the isolated runtime. */
  resolverOnly?: boolean;
  resolveVariable?: GetVariable;
}

/** What a data context offers of its package loader, which stands on a higher floor. */
export interface IPackageLoader {
  readonly contractRegistry: ContractRegistry;
  readonly toolCatalog: ToolCatalog;
  readonly isolatedRuntime?: IsolatedPackageRuntime;
  /** The first load of packages has settled, and the tool catalog is ready. */
  readonly catalogReady: Promise<void>;
  /** Completes when calls of this contract can be answered, for the system's own before packages have loaded. */
  whenServing(contractId: string): Promise<void>;

  /** The states by package id. A package that has none has not been tried. */
  readonly runtimeStates: Subscribable<PackageRuntimeStates>;
  getPackageRuntimeState(packageId: string): PackageRuntimeState | undefined;
  getPackageRuntimeStates(): PackageRuntimeStates;
  supportsIsolatedPackages(): boolean;
  isIsolatedInstalled(packageId: string): boolean;
  /** Whether the code that runs is that of the row, which can have changed since it started. */
  isRunningBuildOf(version: PackageVersion): boolean;

  /** Resolves when each package has been tried. One that fails does not stop the others. */
  loadAllPackages(options?: LoadPackagesOptions): Promise<void>;
  /** Answers nothing when the package does not run, and fails for an invalid artifact. */
  loadPackage(row: Package, options?: LoadPackageOptions): Promise<PackageInstance | undefined>;
  /** Settles once the package is loaded or cannot be. Never fails. */
  loadOnDemand(packageId: string): Promise<void>;
  unloadPackage(packageId: string, options?: UnloadOptions): Promise<void>;
  loadsSettled(packageId: string): Promise<void>;
  /** The version resolver calls these two around its work, so that unwanted versions stop waiting. */
  resolutionStarted(): number;
  resolutionSettled(
    packageId: string,
    triedIds: ReadonlySet<string>,
    token: number,
    lacksUpdate?: boolean,
  ): void;

  getActiveContractProviderPackageId(contractId: string, version: number): string | undefined;
  resolveContractEndpoint(
    request: ContractEndpointRequest,
    options?: EndpointResolutionOptions,
  ): Promise<ContractProviderEndpoint>;
  /** Nothing unless the provider is installed in the isolated runtime. */
  resolveIsolatedEndpoint(request: ContractEndpointRequest): ContractProviderEndpoint | undefined;
  dispose(): Promise<void>;
}

export type PackageLoaderFactory = (dataContext: DataContext) => IPackageLoader;
