/*
 * Answers what the user's stores hold about packages: the state and versions of those in one
 * store, the network hosts they declare, and what the other stores could contribute. Where a
 * package's version matters for this store, it is the requested one, in which this device's
 * preference goes before the row's choice. Packages from other stores go by the row's choice
 * alone, and travel as a `SelectedVersion` that keeps its source store, from which their
 * description is then read.
 */
import type { DataContext } from '../../sdk/context/data-context';
import { packageLoaderOf } from '../../sdk/contracts/catalog/describe';
import type {
  PackageDetails,
  PackageSummary,
  PackageToAdd,
} from '../../sdk/contracts/system/packages-shape';
import { Groups } from '../../sdk/data/groups/groups';
import { type Package, Packages } from '../../sdk/data/packages/packages';
import { getEffectivePackagePrefs, readPackagePrefs } from '../../sdk/data/packages/preferences';
import { NEEDS_TRUST } from '../../sdk/data/packages/trust';
import { PackageVersions } from '../../sdk/data/packages/versions';
import {
  readManifest,
  readManifestHere,
  type SelectedVersion,
} from '../../sdk/package-loading/bundles';
import { readPackageVersion } from '../../sdk/package-loading/package-load';
import { versionFieldsOf } from '../../sdk/package-loading/runtime-state';
import type { IsolatedNetworkDeclaration } from '../../sdk/package-runtime/artifact/types';
import { getPackageNetworkPolicy } from '../../sdk/package-runtime/network-policies';
import { isApprovedVersion, otherDataContexts } from './contexts';
import { peekPackagesHost } from './host';
import { findPackageFolder } from './source/package-folder';

export async function summarizePackage(
  dataContext: DataContext,
  row: Package,
): Promise<PackageSummary> {
  const { packageId, name, description, activePackageVersionId: groupsChoice } = row;
  // Can differ from the group's choice: if the row selects version A and this device has chosen B,
  // `requested` describes B while `groupActivePackageVersionId` stays A. That is why A is looked
  // up separately for `groupVersionMissing`, which is false when the row selects nothing.
  const requested = await readRequestedVersion(dataContext, row);
  return {
    packageId,
    name,
    description,
    disabled: row.disabled ?? false,
    requested: requested && versionFieldsOf(requested),
    groupActivePackageVersionId: groupsChoice,
    groupVersionMissing: !!groupsChoice && !(await readPackageVersion(dataContext, groupsChoice)),
    state: packageLoaderOf(dataContext).getPackageRuntimeState(packageId),
  };
}

export async function describePackage(
  dataContext: DataContext,
  packageId: string,
): Promise<PackageDetails> {
  const row = await Packages(dataContext).get(packageId);
  // Every package may ask this, and `requirePackage` would tell it which of the user's other stores has the app.
  if (!row) throw new Error(`Package ${packageId} not found`);
  const { remoteRepo, updateUrl, versionFollowRange, followVersionTags, publishPublicKey } = row;
  // Sorted below by `createdAt`, newest first. The comparison is one of text, so it relies on
  // timestamps whose text order is their time order.
  const versions = await PackageVersions(dataContext).list({ packageId });
  // Without a host there are no deps, and `localPath` stays undefined. A failed search for the
  // folder gives the same, so neither keeps the other details from being answered.
  const deps = peekPackagesHost()?.installerDeps;
  return {
    ...(await summarizePackage(dataContext, row)),
    localPath: await (deps &&
      findPackageFolder(packageId, dataContext, deps).catch(() => undefined)),
    remoteRepo,
    updateUrl,
    versionFollowRange,
    followVersionTags,
    isPinnedHere: (await readPackagePrefs(packageId, dataContext)).pinned === true,
    publishPublicKey,
    versions: versions
      .sort((first, second) => second.createdAt.localeCompare(first.createdAt))
      .map((version) => ({
        ...versionFieldsOf(version),
        createdAt: version.createdAt,
        signed: !!version.packageAuthorSignature,
      })),
  };
}

/** The version that is to run here: this device's own choice, or else the group's. */
export async function readRequestedVersion(dataContext: DataContext, row: Package) {
  const prefs = await readPackagePrefs(row.packageId, dataContext);
  return readPackageVersion(
    dataContext,
    getEffectivePackagePrefs(row, prefs).activePackageVersionId,
  );
}

/** The hosts that a package may ask for, or would if it ran. Fails when they cannot be read. */
export async function readDeclaredNetwork(
  dataContext: DataContext,
  packageId: string,
  read: typeof readManifest = readManifest,
): Promise<IsolatedNetworkDeclaration | undefined> {
  // A policy that is already set answers at once, and the stored version isn't read.
  const policy = getPackageNetworkPolicy(dataContext.dataContextId, packageId);
  if (policy) return policy;
  const row = await Packages(dataContext).get(packageId);
  // Undefined here means that the store lacks the package, or that it runs without a policy. For a
  // running package the stored manifest isn't consulted, as the requested version may not be the
  // one that runs.
  if (!row || dataContext.packageLoader?.getPackageRuntimeState(packageId)?.running)
    return undefined;
  const version = await readRequestedVersion(dataContext, row);
  const manifest = version && (await read({ dataContext, row, version }));
  // A missing version ends here too. Throwing keeps "couldn't be read" apart from a manifest that
  // declares no network, for which the answer is undefined.
  if (!manifest) throw new Error(`Couldn't read what ${row.name} declares`);
  return manifest.network;
}

/** The enabled packages of the user's other stores that this one lacks, each as a copy would take it. */
export async function findPackagesToAdd(dataContext: DataContext): Promise<SelectedVersion[]> {
  // Includes disabled packages, so one that is merely switched off here isn't offered again.
  // Unlike the lists of the other stores below, this one must be readable, or the call fails.
  const presentIds = new Set(
    (await Packages(dataContext).list()).map(({ packageId }) => packageId),
  );
  const found: SelectedVersion[] = [];
  for (const source of otherDataContexts(dataContext)) {
    // A damaged store says so elsewhere, and must not take the others' packages with it.
    const rows = await Packages(source)
      .list()
      .catch(() => []);
    for (const row of rows) {
      // `presentIds` isn't extended along the way: a package that two other stores have is found
      // twice, once for each source, with the personal store first.
      if (row.disabled || presentIds.has(row.packageId)) continue;
      // Takes the row's own selection, without this device's preferences. A row that selects no
      // version, or one that is gone, is left out, and so is a group's dev version without an
      // Admin's signature.
      const version = await readPackageVersion(source, row.activePackageVersionId);
      if (version && (await isApprovedVersion(version, source))) {
        found.push({ dataContext: source, row, version });
      }
    }
  }
  return found;
}

export async function describePackageToAdd(selected: SelectedVersion): Promise<PackageToAdd> {
  const { dataContext: source, row, version: selectedVersion } = selected;
  const { packageId, name, description } = row;
  const { version, appNavs = [] } = selectedVersion;
  const manifest = await readManifestHere(selected);
  const { groupId, dataContextId, userContext, packageLoader } = source;
  // The user's groups are looked up in the personal store. If the row is missing there, the
  // group's id serves as its name.
  const group = groupId ? await Groups(userContext.userDataContext).get(groupId) : undefined;
  const storeName = groupId ? (group?.name ?? groupId) : 'Personal';
  // The row in `selected` may outlive the one in the store, so the store is asked again. A package
  // that is gone from a group named Team gets the source name "Removed from Team".
  const isRemoved = !(await Packages(source).get(packageId));
  // Undefined if the source has no loader, and `unsupportedHere` is then false. It is also false
  // if the package only lacks trust, which is kept apart from being unable to run here.
  const state = packageLoader?.getPackageRuntimeState(packageId);
  return {
    packageId,
    name,
    description,
    version,
    appNavs,
    sourceDataContextId: dataContextId,
    sourceName: isRemoved ? `Removed from ${storeName}` : storeName,
    unsupportedHere: state?.status === 'unsupported' && state.reason !== NEEDS_TRUST,
    isSandboxed: manifest?.executionMode !== 'privileged',
  };
}
