import type { Row } from '../../orm/types';
import type { PackageRuntimeStates } from '../../packages/runtime-state';

/** The types of the Packages contract's members, for its consumers and its provider. */
export interface PackagesContract {
  tools: PackagesTools;
  observables: { runtimeStates: PackageRuntimeStates };
}

export interface PackagesTools {
  getCapabilities(): Promise<{ capabilities: PackageCapabilities }>;
  listPackages(): Promise<{ packages: Row[] }>;
  getPackage(input: { packageId: string }): Promise<{ package: Row }>;

  importPackage(input: { path: string; name?: string }): Promise<PackageResult>;
  createPackage(input: { name: string; location?: string }): Promise<PackageResult>;
  clonePackage(input: { url: string }): Promise<PackageResult>;
  listPackagesToAdd(): Promise<{ packages: Row[] }>;
  getPackageRequirements(input: PackageSource): Promise<{ requirements: Row }>;
  installPackage(input: PackageSource): Promise<PackageResult>;

  activatePackageVersion(input: {
    packageId: string;
    packageVersionId?: string;
    scope?: 'device' | 'group';
  }): Promise<PackageResult>;
  reloadPackage(input: { packageId: string }): Promise<PackageResult>;
  reloadAllPackages(): Promise<{ skipped?: string; results: Row[] }>;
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

interface PackageSource {
  packageId: string;
  fromDataContextId?: string;
}

export interface PackageResult {
  packageId: string;
  created?: boolean;
  /** A problem that did not stop the operation. */
  warning?: string;
  package: Row;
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
