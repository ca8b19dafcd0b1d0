// Selects the version of a package that runs: the group's, for all its members, or a device's own.
// Call these functions in the package's turn.
import type { DataContext } from '../../sdk/context/data-context';
import { type Package, Packages } from '../../sdk/data/packages/packages';
import {
  type EffectivePackagePrefs,
  getEffectivePackagePrefs,
  readPackagePrefs,
  updatePackagePrefs,
} from '../../sdk/data/packages/preferences';
import {
  doesTagMatch,
  isNewerVersion,
  isVersionInRange,
} from '../../sdk/data/packages/version-rules';
import { type PackageVersion, PackageVersions } from '../../sdk/data/packages/versions';
import { assertFitsStoredTables } from '../../sdk/package-runtime/gateways/stored-tables';
import { readManifest } from './contract-changes';

/** Answers a warning when the group had to be pinned. */
export async function selectForGroup(
  dataContext: DataContext,
  row: Package,
  version: PackageVersion,
): Promise<string | undefined> {
  if (version.versionTag === 'dev') {
    throw new Error(
      `A dev version runs only on the device that activates it. Release it first: orvel packages promote ${version.packageVersionId} beta`,
    );
  }
  await assertFitsTables(dataContext, row, version);
  const newer = await findSuccessor(dataContext, version, getEffectivePackagePrefs(row));
  await Packages(dataContext).signAndSave({
    ...row,
    activePackageVersionId: version.packageVersionId,
    ...(newer && { versionFollowRange: 'pinned' as const }),
  });
  await followGroup(dataContext, row.packageId);
  return newer && pinWarning('The group', version, newer);
}

/** Answers a warning when the device had to be pinned. */
export async function selectForDevice(
  dataContext: DataContext,
  row: Package,
  version: PackageVersion,
): Promise<string | undefined> {
  await assertFitsTables(dataContext, row, version);
  const { packageId, packageVersionId: activePackageVersionId, versionTag } = version;
  const prefs = await readPackagePrefs(packageId, dataContext);
  const following = getEffectivePackagePrefs(row, { ...prefs, activePackageVersionId });
  const newer =
    versionTag === 'dev' ? undefined : await findSuccessor(dataContext, version, following);
  await updatePackagePrefs(
    packageId,
    {
      activePackageVersionId,
      compatibilityFallbackForPackageVersionId: undefined,
      pinned: newer ? true : prefs.pinned, // named, or a pin would keep the old choice
    },
    dataContext,
  );
  return newer && pinWarning('This device', version, newer);
}

export function followGroup(dataContext: DataContext, packageId: string): Promise<void> {
  const noChoice = {
    activePackageVersionId: undefined,
    compatibilityFallbackForPackageVersionId: undefined,
    pinned: undefined,
  };
  return updatePackagePrefs(packageId, noChoice, dataContext);
}

/** Before the choice is stored, since devices act on it, and a table never goes back a version. */
export async function assertFitsTables(
  dataContext: DataContext,
  row: Package,
  version: PackageVersion,
): Promise<void> {
  const manifest = await readManifest({ dataContext, row, version });
  if (manifest) await assertFitsStoredTables(dataContext, manifest);
}

/** Whether these rules lead from one version to the other. */
export function isFollowedBy(
  current: PackageVersion,
  candidate: PackageVersion,
  { isPinned, followRange, followTags }: EffectivePackagePrefs,
): boolean {
  return (
    !isPinned &&
    isNewerVersion(current.version, candidate.version) &&
    isVersionInRange(current.version, candidate.version, followRange) &&
    doesTagMatch(current.versionTag, candidate.versionTag, followTags)
  );
}

/** The release that would replace this version the moment it is selected, unless it is pinned. */
async function findSuccessor(
  dataContext: DataContext,
  version: PackageVersion,
  following: EffectivePackagePrefs,
): Promise<PackageVersion | undefined> {
  const versions = await PackageVersions(dataContext).list({ packageId: version.packageId });
  return versions.find((candidate) => isFollowedBy(version, candidate, following));
}

function pinWarning(who: string, { version }: PackageVersion, newer: PackageVersion): string {
  return `${who} is now pinned to v${version}, or it would have moved on to v${newer.version}.`;
}
