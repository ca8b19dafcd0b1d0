import type { ContractRegistry } from '../contracts/registry/registry';
import type {
  ContractEndpointRequest,
  ContractProviderEndpoint,
  GetVariable,
} from '../contracts/types';
import type { Subscribable } from '../events/observable';
import type { PackageMentionSource } from '../mentions/sources';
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
  /** Never route to the isolated runtime. */
  resolverOnly?: boolean;
  resolveVariable?: GetVariable;
}

/** What mentions read of a package's runtime state. */
export interface PackageMentionState {
  running?: { mentionSources?: readonly PackageMentionSource[] };
  waiting?: { mentionSources?: readonly PackageMentionSource[] };
}

/** What the floors below the package loader need of it. */
export interface IPackageLoader {
  loadAllPackages(options?: LoadPackagesOptions): Promise<void>;
  readonly contractRegistry: ContractRegistry;
  /** Absent in a process that runs no packages, such as the window. */
  readonly isolatedRuntime?: IsolatedPackageRuntime;
  /** The first load of packages has settled, and the tool catalog is ready. */
  readonly catalogReady: Promise<void>;
  /** By package id. */
  readonly runtimeStates?: Subscribable<Readonly<Record<string, PackageMentionState>>>;
  getActiveContractProviderPackageId(contractId: string, version: number): string | undefined;
  /** Settles once the package is loaded or cannot be. */
  loadOnDemand?(packageId: string): Promise<void>;
  resolveContractEndpoint?(
    request: ContractEndpointRequest,
    options?: EndpointResolutionOptions,
  ): Promise<ContractProviderEndpoint>;
  resolveIsolatedEndpoint?(
    request: ContractEndpointRequest,
  ): ContractProviderEndpoint | undefined | Promise<ContractProviderEndpoint | undefined>;
  dispose(): Promise<void>;
}

export type PackageLoaderFactory = (dataContext: DataContext) => IPackageLoader;
