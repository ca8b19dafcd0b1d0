import type { Package } from '../../data/packages/packages';
import type { PackageVersion } from '../../data/packages/versions';
import type { MissingContract } from '../../package-loading/requirements';
import type {
  PackageRuntimeState,
  PackageRuntimeStates,
  PackageRuntimeStatus,
  PackageVersionFields,
} from '../../package-loading/runtime-state';
import type { AppNav } from '../../system/app-nav';

export interface PackagesContract {
  tools: PackagesTools;
  observables: { runtimeStates: PackageRuntimeStates };
}

export interface PackagesTools {
  getCapabilities(): Promise<{ capabilities: PackageCapabilities }>;
  listPackages(): Promise<{ packages: PackageSummary[] }>;
  getPackage(input: { packageId: string }): Promise<{ package: PackageDetails }>;

  importPackage(input: { path: string; name?: string }): Promise<PackageResult>;
  createPackage(input: { name: string; location?: string }): Promise<PackageResult>;
  clonePackage(input: { url: string }): Promise<PackageResult>;
  listPackagesToAdd(): Promise<{ packages: PackageToAdd[] }>;
  getPackageRequirements(
    input: PackageSource,
  ): Promise<{ requirements: PackageRequirementsReport }>;
  installPackage(input: PackageSource): Promise<PackageResult>;

  activatePackageVersion(input: {
    packageId: string;
    packageVersionId?: string;
    scope?: 'device' | 'group';
  }): Promise<PackageResult>;
  reloadPackage(input: { packageId: string }): Promise<PackageResult>;
  reloadAllPackages(): Promise<{ skipped?: string; results: PackageReloadOutcome[] }>;
  linkRemoteRepo(input: { packageId: string; remoteRepo?: string }): Promise<PackageResult>;
  uninstallPackage(input: { packageId: string }): Promise<{ packageId: string; removed: boolean }>;
  promotePackageVersion(input: {
    packageVersionId: string;
    versionTag: string;
    activateForGroup?: boolean;
  }): Promise<PackagePromotionResult>;
  installDefaultPackages(): Promise<{ installed: boolean }>;
}

export interface PackageCapabilities {
  /** Whether the host can read package folders. */
  fileSystem: boolean;
}

export interface PackageSummary extends Pick<Package, 'packageId' | 'name' | 'description'> {
  disabled: boolean;
  /** What this device is set to run: its own choice, or else the group's. */
  requested?: PackageVersionFields;
  groupActivePackageVersionId?: string;
  /** The group's selection is not among the versions on this device. */
  groupVersionMissing: boolean;
  /** Absent until this device has tried to load the package. */
  state?: PackageRuntimeState;
}

export interface PackageDetails
  extends PackageSummary,
    Pick<
      Package,
      'remoteRepo' | 'updateUrl' | 'versionFollowRange' | 'followVersionTags' | 'publishPublicKey'
    > {
  /** Whether this device keeps its own version, whatever its group takes. */
  isPinnedHere: boolean;
  /** The source folder on this device. */
  localPath?: string;
  /** The newest first. */
  versions: (PackageVersionFields & Pick<PackageVersion, 'createdAt'> & { signed: boolean })[];
}

/** A package that could be added from another of the user's stores, listed once for each that has it. */
export interface PackageToAdd {
  packageId: string;
  name: string;
  description?: string;
  version?: string;
  appNavs: AppNav[];
  sourceDataContextId: string;
  /** "Personal", or the group's name. */
  sourceName: string;
  unsupportedHere?: boolean;
  /** Whether the package runs in the sandbox. True also while its files have yet to come to this device. */
  isSandboxed?: boolean;
  /** Whether it requires the very package that waits for it. Only in a report of requirements. */
  cycle?: boolean;
  missing?: ContractNeed[];
}

export interface PackageRequirementsReport {
  missing: ContractNeed[];
}

/** A required contract that nothing provides here, with the packages that could. */
export interface ContractNeed extends MissingContract {
  description?: string;
  installed: InstalledProvider[];
  toAdd: PackageToAdd[];
}

/** A package of this data context that provides a contract, but does not run. */
export interface InstalledProvider
  extends Pick<PackageToAdd, 'packageId' | 'name' | 'cycle' | 'missing'> {
  status: PackageRuntimeStatus;
  reason?: string;
}

export interface PackageReloadOutcome {
  packageId: string;
  name: string;
  ok: boolean;
  error?: string;
  warning?: string;
}

interface PackageSource {
  packageId: string;
  fromDataContextId?: string;
}

export interface PackageResult {
  packageId: string;
  created?: boolean;
  warning?: string;
  package: PackageDetails;
}

export interface PackagePromotionResult extends PackageResult {
  packageVersionId: string;
  version: string;
  versionTag: string;
  signed: boolean;
  groupActivePackageVersionId?: string;
  groupRunsPromotedVersion?: boolean;
  activationNote?: string;
  activated: boolean;
}
