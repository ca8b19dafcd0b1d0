import type { DataContext } from '../../sdk/context/data-context';
import { pastVersionsOf } from '../../sdk/data/groups/versions-source';
import {
  isAdminSigned,
  isPackageRowAdminSigned,
  readLastApproved,
} from '../../sdk/data/packages/approval';
import { type Package, Packages } from '../../sdk/data/packages/packages';
import { type PackageVersion, PackageVersions } from '../../sdk/data/packages/versions';
import { ASKED, UNASKED } from '../../sdk/orm/unasked';
import type { SelectedVersion } from '../../sdk/package-loading/bundles';
import { readPackageVersion } from '../../sdk/package-loading/package-load';
import { isSelectionApproved } from '../../sdk/package-loading/runnable';
import { GroupMemberRole } from '../../sdk/system/levels';
import { deletedAt } from '../store/past-versions';
import { hasRole, isApprovedVersion } from './contexts';
import { findPackagesToAdd } from './descriptions';
import { readApprovedPackage } from './follow-rules';
import { goneRowsOf } from './gone-rows';

/** What stood here until it went, by id. An Admin can leave thousands, so it is read once. */
interface GoneRows {
  readonly rows: ReadonlyMap<string, Package>;
  readonly versions: ReadonlyMap<string, PackageVersion>;
}

/** What the user's other stores offer, and what was removed from this one and none of them has. */
export async function findOfferedPackages(dataContext: DataContext): Promise<SelectedVersion[]> {
  const offered = await findPackagesToAdd(dataContext);
  return [...offered, ...(await findRemovedPackages(dataContext, offered))];
}

async function findRemovedPackages(
  dataContext: DataContext,
  offered: readonly SelectedVersion[],
): Promise<SelectedVersion[]> {
  const rows = [...(await Packages(dataContext).list()), ...offered.map(({ row }) => row)];
  const knownIds = new Set(rows.map(({ packageId }) => packageId));
  const gone = await readGoneRows(dataContext);
  const versions = [...(await PackageVersions(dataContext).list()), ...gone.versions.values()];
  const found: SelectedVersion[] = [];
  for (const packageId of new Set(versions.map((version) => version.packageId))) {
    if (knownIds.has(packageId)) continue;
    const removed = await readRemoved(dataContext, packageId, gone);
    if (removed) found.push(removed);
  }
  return found;
}

/** The package as it was here until it was removed. */
export async function findRemovedPackage(
  dataContext: DataContext,
  packageId: string,
): Promise<SelectedVersion | undefined> {
  return readRemoved(dataContext, packageId, await readGoneRows(dataContext));
}

/**
 * Puts the package back as it was. One that has gone with an Admin takes no updates until somebody wants them: they may
 * be that Admin's.
 */
export async function restoreRemovedPackage(
  dataContext: DataContext,
  packageId: string,
): Promise<Package> {
  const removed = await findRemovedPackage(dataContext, packageId);
  if (!removed) throw new Error(`Package ${packageId} not found`);
  const { row, version } = removed;
  const stored = await PackageVersions(dataContext).get(version.packageVersionId);
  if (stored?.signature !== version.signature) {
    await PackageVersions(dataContext).signAndSave(version, { ...ASKED, restoreIfDeleted: true });
  }
  const isApproved = await isPackageRowAdminSigned(row, dataContext);
  return Packages(dataContext).signAndSave(
    isApproved ? row : { ...row, versionFollowRange: 'pinned' },
    { ...ASKED, restoreIfDeleted: true },
  );
}

async function readGoneRows(dataContext: DataContext): Promise<GoneRows> {
  return {
    rows: await goneRowsOf(dataContext, Packages),
    versions: await goneRowsOf(dataContext, PackageVersions),
  };
}

/** Either was deleted, or has gone with the Admin on whose word it was here. */
async function readRemoved(
  dataContext: DataContext,
  packageId: string,
  gone: GoneRows,
): Promise<SelectedVersion | undefined> {
  const row =
    (await readLastApproved(Packages(dataContext), packageId)) ?? gone.rows.get(packageId);
  if (!row) return undefined;
  const selectedId = row.activePackageVersionId ?? '';
  const stored = await readPackageVersion(dataContext, selectedId);
  // Once a release has gone, its id is free for the dev version of a Writer.
  const isApproved = stored && (await isApprovedVersion(stored, dataContext));
  const version = isApproved ? stored : gone.versions.get(selectedId);
  return version && { dataContext, row, version };
}

/**
 * Approves an app again that a Writer has renamed or described anew, on the devices of Admins. It runs on meanwhile, but
 * takes no updates without an Admin's signature, whose place the Writer's has taken.
 */
export async function approveRenamedPackage(
  dataContext: DataContext,
  packageId: string,
): Promise<void> {
  const packages = Packages(dataContext);
  const row = await packages.get(packageId);
  if (!row?.activePackageVersionId || (await isPackageRowAdminSigned(row, dataContext))) return;
  if (!(await hasRole(dataContext, GroupMemberRole.Admin))) return;
  if (await isSelectionApproved(row, dataContext)) await packages.signAndSave(row, UNASKED);
}

/**
 * Puts back the release that a group runs, on the devices of its Admins. A delete bears no signature, so any
 * Writer can send one; and two Admins can delete and select a version at the same time.
 */
export async function restoreSelectedRelease(
  dataContext: DataContext,
  packageId: string,
): Promise<void> {
  const selectedId = (await readApprovedPackage(dataContext, packageId))?.activePackageVersionId;
  if (!dataContext.groupId || !selectedId) return;
  if (!(await hasRole(dataContext, GroupMemberRole.Admin))) return;
  const versions = PackageVersions(dataContext);
  const pastVersions = await pastVersionsOf(versions, selectedId);
  const withdrawnAt = (await deletedAt(versions, selectedId)) ?? 0;
  // Read last, or a release that is just arriving would look as if it had been deleted.
  const stored = await versions.get(selectedId);
  // No release has the id of a dev version, so only somebody in its way has stored one there.
  if (stored && stored.versionTag !== 'dev') return;
  for (const version of pastVersions) {
    if (version.versionTag === 'dev' || !(await isAdminSigned(version, dataContext))) continue;
    await versions.signAndSave(version, { writtenAt: withdrawnAt + 1, restoreIfDeleted: true });
    return;
  }
}
