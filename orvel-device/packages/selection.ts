// Selects the version of a package that runs: the group's, for all its members, or a device's own.
// Call these functions inside `inPackageTurn()`.

import type { DataContext } from '../../sdk/context/data-context';
import { followDevBuildsOf } from '../../sdk/data/packages/dev-build';
import { type Package, Packages } from '../../sdk/data/packages/packages';
import {
  type EffectivePackagePrefs,
  followGroup,
  getEffectivePackagePrefs,
  readPackagePrefs,
  updatePackagePrefs,
} from '../../sdk/data/packages/preferences';
import { isFollowedBy } from '../../sdk/data/packages/version-rules';
import { type PackageVersion, PackageVersions } from '../../sdk/data/packages/versions';
import { ASKED } from '../../sdk/orm/unasked';
import { readManifest } from '../../sdk/package-loading/bundles';
import { trustChosen } from '../../sdk/package-loading/users-choice';
import { assertFitsStoredTables } from '../../sdk/package-runtime/gateways/stored-tables';
import type { BuildOptions } from '../../sdk/package-runtime/gateways/types';
import { errorMessage } from '../../sdk/util/errors';
import { onceLoaded } from './once-loaded';

/** Selects the version for the whole group. Answers a warning when that leaves the group pinned. */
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
  await trustChosen({ dataContext, row, version });
  const newer = await findSuccessor(dataContext, version, getEffectivePackagePrefs(row));
  const versionFollowRange = newer ? 'pinned' : row.versionFollowRange;
  await onceLoaded(dataContext, row, version, () =>
    Packages(dataContext).signAndSave(
      {
        ...row,
        activePackageVersionId: version.packageVersionId,
        ...(versionFollowRange && { versionFollowRange }),
      },
      ASKED,
    ),
  );
  await followGroup(row.packageId, dataContext);
  return versionFollowRange === 'pinned' ? pinWarning(dataContext, version, 'group') : undefined;
}

/** Lifts a pin: the group takes new releases again, beginning with the newest. */
export async function followReleases(dataContext: DataContext, row: Package): Promise<void> {
  const { versionFollowRange = 'pinned' } = row;
  if (versionFollowRange === 'pinned') {
    await Packages(dataContext).signAndSave({ ...row, versionFollowRange: 'latest' }, ASKED);
  }
  await followGroup(row.packageId, dataContext);
}

/** Selects the version on this device alone. Answers a warning when that leaves the device pinned. */
export async function selectForDevice(
  dataContext: DataContext,
  row: Package,
  version: PackageVersion,
): Promise<string | undefined> {
  await assertFitsTables(dataContext, row, version);
  await trustChosen({ dataContext, row, version });
  const { packageId, packageVersionId: activePackageVersionId, versionTag } = version;
  const prefs = await readPackagePrefs(packageId, dataContext);
  const following = getEffectivePackagePrefs(row, { ...prefs, activePackageVersionId });
  const newer =
    versionTag === 'dev' ? undefined : await findSuccessor(dataContext, version, following);
  const pinned = newer ? true : prefs.pinned;
  const choice = {
    activePackageVersionId,
    compatibilityFallbackForPackageVersionId: undefined,
    pinned, // always given, since a pinned device otherwise keeps its version
  };
  await onceLoaded(dataContext, row, version, async () => {
    await followDevBuildsOf(version, dataContext);
    await updatePackagePrefs(packageId, choice, dataContext);
  });
  return pinned ? pinWarning(dataContext, version, 'device') : undefined;
}

/** Fails if the store's tables have moved on from the version. Call it before that is selected: devices act on it. */
export async function assertFitsTables(
  dataContext: DataContext,
  row: Package,
  version: PackageVersion,
  options?: BuildOptions,
): Promise<void> {
  const manifest = await readManifest({ dataContext, row, version });
  if (!manifest) return;
  await assertFitsStoredTables(dataContext, manifest, options).catch((error) => {
    if (options?.isDraft) throw error;
    const hint = 'To go back, release the earlier code with a higher table version.';
    throw new Error(`${errorMessage(error)}. ${hint}`, { cause: error });
  });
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

function pinWarning(
  { groupId }: DataContext,
  { packageId, version }: PackageVersion,
  scope: 'device' | 'group',
): string {
  const command = `orvel packages activate ${packageId}`;
  const inStore = groupId ? ` -c ${groupId}` : '';
  return scope === 'device'
    ? `This device is pinned to v${version} and takes no updates. To follow the group again, untick "Override on this device" on the package's page, or run: ${command}${inStore}`
    : `${groupId ? 'The group' : 'Your personal store'} is pinned to v${version} and takes no updates. To take them again, choose another Auto-Update Range on the package's page, or run: ${command} --group${inStore}`;
}
