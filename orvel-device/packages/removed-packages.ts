import type { DataContext } from '../../sdk/context/data-context';
import { Files } from '../../sdk/data/files/files-table';
import { pastVersionsOf } from '../../sdk/data/groups/versions-source';
import { isAdminSigned, readLastApproved } from '../../sdk/data/packages/approval';
import { type Package, Packages } from '../../sdk/data/packages/packages';
import { PackageVersions } from '../../sdk/data/packages/versions';
import { ASKED } from '../../sdk/orm/unasked';
import type { SelectedVersion } from '../../sdk/package-loading/bundles';
import { readPackageVersion } from '../../sdk/package-loading/package-load';
import { GroupMemberRole } from '../../sdk/system/levels';
import { deletedAt } from '../store/past-versions';
import { hasRole, isApprovedVersion } from './contexts';
import { findPackagesToAdd } from './descriptions';
import { readApprovedPackage } from './follow-rules';

/** Lists what the store could have: the packages of the user's other stores, and those once removed from it. */
export async function findOfferedPackages(dataContext: DataContext): Promise<SelectedVersion[]> {
  const offered = await findPackagesToAdd(dataContext);
  const rows = [...(await Packages(dataContext).list()), ...offered.map(({ row }) => row)];
  const knownIds = new Set(rows.map(({ packageId }) => packageId));
  const versions = await PackageVersions(dataContext).list();
  for (const packageId of new Set(versions.map((version) => version.packageId))) {
    const removed = knownIds.has(packageId)
      ? undefined
      : await findRemovedPackage(dataContext, packageId);
    if (removed) offered.push(removed);
  }
  return offered;
}

/** The package as an Admin last had it here. Its versions stay when it is removed. */
export async function findRemovedPackage(
  dataContext: DataContext,
  packageId: string,
): Promise<SelectedVersion | undefined> {
  const row = await readLastApproved(Packages(dataContext), packageId);
  const version = await readPackageVersion(dataContext, row?.activePackageVersionId);
  const isOffered = row && version && (await isApprovedVersion(version, dataContext));
  return isOffered ? { dataContext, row, version } : undefined;
}

export async function restoreRemovedPackage(
  dataContext: DataContext,
  packageId: string,
): Promise<Package> {
  const removed = await findRemovedPackage(dataContext, packageId);
  if (!removed) throw new Error(`Package ${packageId} not found`);
  return Packages(dataContext).signAndSave(removed.row, { ...ASKED, restoreIfDeleted: true });
}

/**
 * Puts back the release that a group runs, on the devices of its Admins. Any Writer can send its delete, and nobody else
 * may have it any more.
 */
export async function restoreSelectedRelease(
  dataContext: DataContext,
  packageId: string,
): Promise<void> {
  if (!dataContext.groupId || !(await hasRole(dataContext, GroupMemberRole.Admin))) return;
  const selectedId = (await readApprovedPackage(dataContext, packageId))?.activePackageVersionId;
  const versions = PackageVersions(dataContext);
  const stored = selectedId && (await versions.get(selectedId));
  // No release has the id of a dev version, so only somebody in its way has stored one there.
  if (!selectedId || (stored && stored.versionTag !== 'dev')) return;
  const writtenAt = ((await deletedAt(versions, selectedId)) ?? 0) + 1;
  for (const version of await pastVersionsOf(versions, selectedId)) {
    if (version.versionTag === 'dev' || !(await isAdminSigned(version, dataContext))) continue;
    // A release whose code was deleted too comes back from its author's store, which has both.
    if (!(await Files(dataContext).get(version.packageBundleFileId))) return;
    return void (await versions.signAndSave(version, { writtenAt, restoreIfDeleted: true }));
  }
}
