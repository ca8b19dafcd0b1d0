import type { ContractVersion } from '../contracts/types';
import type { Package } from '../data/packages/packages';
import type { PackageMentionSource } from '../mentions/sources';
import type {
  IsolatedExecutionMode,
  IsolatedPackageManifest,
} from '../package-runtime/artifact/types';
import type { IsolatedInstallResult, IsolatedPackageHealth } from '../package-runtime/runtime';
import type { AppNav } from '../system/app-nav';
import type { MissingContract } from './requirements';
import type { ScreensBundle } from './screens';

/** How one package of one data context is doing on this device. */
export interface PackageRuntimeState {
  packageId: string;
  status: PackageRuntimeStatus;
  /** The version that runs, whatever the status: it goes on while its successor waits or has failed. */
  running?: RunningPackageVersion;
  waiting?: WaitingPackageVersion;
  /** No connected device had the files yet of a newer release that is to take over. */
  lacksUpdate?: boolean;
  /** Why the package does not run, in words for the user. */
  reason?: string;
  lastError?: PackageLoadError;
  worker?: IsolatedPackageHealth;
  updatedAt: number;
}

export type PackageRuntimeStatus =
  | 'running'
  /** A contract that it requires has no provider. */
  | 'waiting'
  | 'failed'
  | 'unloaded'
  | 'disabled'
  /** The selected version cannot be read here. */
  | 'unavailable'
  /** The package has provider code that this process cannot run. */
  | 'unsupported';

export type PackageRuntimeStates = Readonly<Record<string, PackageRuntimeState>>;

export interface PackageVersionFields {
  packageVersionId: string;
  version: string;
  versionTag?: string;
}

export interface RunningPackageVersion extends PackageVersionFields, ScreensBundle {
  kind: 'isolated';
  executionMode: IsolatedExecutionMode;
  mentionSources?: PackageMentionSource[];
  provides: ContractVersion[];
  consumes: IsolatedInstallResult['consumes'];
  /** No connected device had all of its screens yet. */
  lacksScreens?: boolean;
}

export interface WaitingPackageVersion extends PackageVersionFields {
  missing: MissingContract[];
  provides: ContractVersion[];
  mentionSources?: PackageMentionSource[];
  appNavs?: AppNav[];
}

export interface PackageLoadError {
  phase: 'load';
  message: string;
  packageVersionId?: string;
  version?: string;
  at: number;
}

/** Whether another device may have what this one still needs to run or to show the package. */
export function lacksFiles({ status, running }: PackageRuntimeState): boolean {
  return status === 'unavailable' || running?.lacksScreens === true;
}

export function versionFieldsOf({
  packageVersionId,
  version,
  versionTag,
}: PackageVersionFields): PackageVersionFields {
  return { packageVersionId, version, versionTag };
}

export function mentionSourcesOf(
  { packageId, name: packageName }: Package,
  { tables = [] }: IsolatedPackageManifest,
): PackageMentionSource[] {
  return tables.flatMap(({ name: tableName, mentions }) =>
    mentions ? { ...mentions, packageId, packageName, tableName } : [],
  );
}
