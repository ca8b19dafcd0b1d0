import type { DataContext } from '../context/data-context';
import { Packages } from '../data/packages/packages';
import { byNewestFirst, isNewerVersion } from '../data/packages/version-rules';
import { type PackageVersion, PackageVersions } from '../data/packages/versions';
import type { ITableMetaData } from '../orm/types';
import { BoundedMap } from '../util/bounded-map';
import { readManifestHere, type SelectedVersion } from './bundles';

type VersionsByTableName = ReadonlyMap<string, number>;

/** The tables of releases, by the hash of their bundle. Each call on a table whose version somebody made up asks. */
const releasedTables = new BoundedMap<string, VersionsByTableName>(200);

/**
 * Whether a release has taken a package's table beyond this version of it. The newest one that has the
 * table decides. In a group, only an Admin can store a release.
 *
 * One whose files are still on their way has raised nothing here yet: an earlier build goes on like that of a
 * device that does not know the release. `countsAbsent` is for what such a device could not undo.
 */
export async function isRaisedByRelease(
  dataContext: DataContext,
  { packageId = '', name, versionNumber = 1 }: ITableMetaData,
  countsAbsent: boolean,
): Promise<boolean> {
  const row = await Packages(dataContext).get(packageId);
  if (!row) return false;
  const versions = await PackageVersions(dataContext).list({ packageId });
  const releases = versions.filter(({ versionTag }) => versionTag !== 'dev').sort(byNewestFirst);
  let raisedBy: PackageVersion | undefined;
  for (const version of releases) {
    // Two Admins may have released under one number, and the group run the release that has not raised the table.
    if (raisedBy && isNewerVersion(version.version, raisedBy.version)) return true;
    const tables = await readTables({ dataContext, row, version });
    if (!tables && countsAbsent) return true; // an unread release may have raised the table
    const released = tables?.get(name);
    if (released === undefined) continue;
    if (released <= versionNumber) return false;
    raisedBy = version;
  }
  return raisedBy !== undefined;
}

async function readTables(selected: SelectedVersion): Promise<VersionsByTableName | undefined> {
  const { packageBundleFileHash: hash } = selected.version;
  const known = releasedTables.get(hash);
  if (known) return known;
  const manifest = await readManifestHere(selected);
  if (!manifest) return undefined;
  const tables = new Map(manifest.tables?.map((table) => [table.name, table.versionNumber ?? 1]));
  if (hash) releasedTables.set(hash, tables);
  return tables;
}
