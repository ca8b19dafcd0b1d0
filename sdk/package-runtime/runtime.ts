import type { DataContext } from '../context/data-context';
import type { ContractRegistry } from '../contracts/registry/registry';
import type {
  ContractEndpointRequest,
  ContractProviderEndpoint,
  ContractVersion,
} from '../contracts/types';
import type { ToolCatalogTarget } from '../system/tool-catalog-ids';
import { processSlot } from '../util/process-slot';
import type {
  IsolatedExecutionMode,
  IsolatedPackageArtifact,
  IsolatedPackageManifest,
} from './artifact/types';
import type {
  IsolatedPackagePersistentVarGateway,
  IsolatedPackageTableGateway,
} from './gateways/types';

/** Runs the provider code of one data context's packages, apart from the host. */
export interface IsolatedPackageRuntime {
  /** True from a successful install until `uninstall`, so also while the worker is down. */
  isInstalled(packageId: string): boolean;
  /** Resolves once the provided contracts stand in the registry. */
  install(
    artifact: IsolatedPackageArtifact,
    options: IsolatedInstallOptions,
  ): Promise<IsolatedInstallResult>;
  /** A failure leaves the running version as it is. */
  replace(
    artifact: IsolatedPackageArtifact,
    options: IsolatedInstallOptions,
  ): Promise<IsolatedInstallResult>;
  /** Stops the worker. The package's registry entries are the caller's to remove. */
  uninstall(packageId: string): Promise<void>;
  resolveEndpoint(request: ContractEndpointRequest): ContractProviderEndpoint | undefined;
  dispose(): Promise<void>;

  /** Waits for the package's start hooks, which `install` never does, and fails as they did. */
  whenStarted?(packageId: string): Promise<void>;
  getPackageHealth?(packageId: string): IsolatedPackageHealth | undefined;
  subscribePackageHealth?(callback: (packageId: string) => void): () => void;
  /** Promotes the running build without installing it again. */
  updateContractLifecycle?(packageId: string, options: IsolatedLifecycleOptions): Promise<void>;
  getEffectiveToolLevel?(target: ToolCatalogTarget, packageId: string): number | undefined;
  getManifest?(packageId: string): IsolatedPackageManifest | undefined;
  /** Absent: all of them. */
  readonly supportedExecutionModes?: readonly IsolatedExecutionMode[];
}

export interface IsolatedPackageRuntimeOptions {
  /** The registry of the data context, with its `toolCatalog`. */
  registry: ContractRegistry;
  dataContextId: string;
  getLocalUserContext(): { userId: string; dataContext?: DataContext } | undefined;
  tableGateway?: IsolatedPackageTableGateway;
  persistentVarGateway?: IsolatedPackagePersistentVarGateway;
  /** Reaches providers that run in the host. It loads packages on demand, but never routes to one. */
  providerGateway: {
    resolveEndpoint(request: ContractEndpointRequest): Promise<ContractProviderEndpoint>;
  };
  onWorkerOutput(output: IsolatedWorkerOutput): void;
  getDeviceId(): string | undefined;
  connectToDevice(deviceId: string): Promise<boolean>;
}

export interface IsolatedWorkerOutput {
  packageId: string;
  stream: 'stdout' | 'stderr';
  line: string;
}

export interface IsolatedLifecycleOptions {
  /** "mutable" while the version is tagged "dev" or "beta": its contracts may still change shape. */
  contractLifecycle: 'mutable' | 'stable';
  packageVersionId: string;
  packageVersion: string;
  versionTag?: string;
  /** Fails once a later load, an unload or a disposal has overtaken this one. */
  assertCurrent(): void;
}

export interface IsolatedInstallOptions extends IsolatedLifecycleOptions {
  /** Given when the artifact holds only a stand-in. Call it when the worker starts. */
  loadProviderSource?(): Promise<string>;
}

export interface IsolatedInstallResult {
  provided: ContractVersion[];
  consumes: (ContractVersion & { satisfied: boolean })[];
}

/** Plain data, since it travels to the window. A runtime may add members of its own. */
export interface IsolatedPackageHealth {
  status?: string;
  /** The last failure, which goes once a worker runs again: its presence alone shows the package as failed. */
  lastWorkerError?: { message: string; at?: number };
}

export type IsolatedPackageRuntimeFactory = (
  options: IsolatedPackageRuntimeOptions,
) => IsolatedPackageRuntime;

const factorySlot = processSlot<IsolatedPackageRuntimeFactory>(
  '@orvel-app/orvel-sdk/isolated-runtime-factory',
);

/** A package loader reads it once, when it is made: set it before the first data context exists. */
export const setIsolatedPackageRuntimeFactory = factorySlot.set;
export const getIsolatedPackageRuntimeFactory = factorySlot.get;
