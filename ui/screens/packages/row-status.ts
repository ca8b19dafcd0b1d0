import type { Package } from '../../../sdk/data/packages/packages';
import { type PackageVersion, PackageVersions } from '../../../sdk/data/packages/versions';
import {
  readVersionStatus,
  updateLevelRank,
  type VersionStatus,
} from '../../clients/package-versions';

/** Where a package stands among its versions, and where its row offers to take it. */
export interface RowStatus extends VersionStatus {
  /** The group's release, while this device runs a development build. */
  groupReleasePv?: PackageVersion;
  /** The newest development build, while this device runs a release. */
  latestDevPv?: PackageVersion;
}

export const isDevVersion = ({ versionTag }: PackageVersion) => versionTag === 'dev';

export async function readRowStatus(pkg: Package): Promise<RowStatus | undefined> {
  const status = await readVersionStatus(pkg);
  if (!status) return undefined;
  const versions = await PackageVersions().list(
    { packageId: pkg.packageId },
    { sortBy: ['-createdAt'] },
  );
  if (!isDevVersion(status.activePv)) {
    return { ...status, latestDevPv: versions.find(isDevVersion) };
  }
  const groupReleasePv = versions.find(
    (pv) => pv.packageVersionId === pkg.activePackageVersionId && !isDevVersion(pv),
  );
  return { ...status, groupReleasePv };
}

/** Packages with something to update come first, the others by name. */
export async function sortByUpdates(packages: readonly Package[]): Promise<Package[]> {
  const ranked = await Promise.all(packages.map(async (pkg) => ({ pkg, rank: await rankOf(pkg) })));
  return ranked
    .sort((a, b) => b.rank - a.rank || a.pkg.name.localeCompare(b.pkg.name))
    .map(({ pkg }) => pkg);
}

async function rankOf(pkg: Package): Promise<number> {
  const status = await readRowStatus(pkg).catch(() => undefined);
  if (status?.newerLevel) return updateLevelRank[status.newerLevel];
  return status?.groupReleasePv ? 0.5 : 0;
}
