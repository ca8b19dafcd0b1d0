import type { DataContext } from '../context/data-context';
import { Packages } from '../data/packages/packages';
import { byNewestFirst } from '../data/packages/version-rules';
import { PackageVersions } from '../data/packages/versions';
import type { ITableMetaData } from '../orm/types';
import { readManifest } from './bundles';

/**
 * Whether a release has taken a package's table beyond this version of it. The newest one that has the
 * table decides. In a group, only an Admin can store a release.
 */
export async function isRaisedByRelease(
  dataContext: DataContext,
  { packageId = '', name, versionNumber = 1 }: ITableMetaData,
): Promise<boolean> {
  const row = await Packages(dataContext).get(packageId);
  if (!row) return false;
  const sortBy = ['packageVersionId']; // so that every device takes the same of two with one number
  const versions = await PackageVersions(dataContext).list({ packageId }, { sortBy });
  const releases = versions.filter(({ versionTag }) => versionTag !== 'dev').sort(byNewestFirst);
  for (const version of releases) {
    const manifest = await readManifest({ dataContext, row, version });
    if (!manifest) return true; // it may have, and its files are still on their way
    const released = manifest.tables?.find((table) => table.name === name);
    if (released) return (released.versionNumber ?? 1) > versionNumber;
  }
  return false;
}
