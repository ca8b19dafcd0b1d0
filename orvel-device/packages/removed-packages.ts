import type { DataContext } from '../../sdk/context/data-context';
import { type Package, Packages } from '../../sdk/data/packages/packages';
import { PackageVersions } from '../../sdk/data/packages/versions';
import type { SelectedVersion } from '../../sdk/package-loading/bundles';
import { readPackageVersion } from '../../sdk/package-loading/package-load';
import { isPackageRowAdminSigned } from '../../sdk/write-checks/packages';
import { pastVersionsOf } from '../store/past-versions';
import { findPackagesToAdd } from './descriptions';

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
  const storedIds = new Set(
    (await PackageVersions(dataContext).list()).map(({ packageId }) => packageId),
  );
  const found: SelectedVersion[] = [];
  for (const packageId of storedIds) {
    const row = knownIds.has(packageId) ? undefined : await readRemoved(dataContext, packageId);
    const version = row && (await readPackageVersion(dataContext, row.activePackageVersionId));
    if (version) found.push({ dataContext, row, version });
  }
  return found;
}

/** Puts the package back as it was. */
export async function restoreRemovedPackage(
  dataContext: DataContext,
  packageId: string,
): Promise<Package> {
  const row = await readRemoved(dataContext, packageId);
  if (!row) throw new Error(`Package ${packageId} not found`);
  return Packages(dataContext).signAndSave(row, { restoreIfDeleted: true });
}

/** Not simply the last version: any Writer can add and rename packages, or forge a row. */
async function readRemoved(
  dataContext: DataContext,
  packageId: string,
): Promise<Package | undefined> {
  for (const row of await pastVersionsOf(Packages(dataContext), packageId)) {
    if (await isPackageRowAdminSigned(row, dataContext)) return row;
  }
  return undefined;
}
