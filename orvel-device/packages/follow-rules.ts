import type { DataContext } from '../../sdk/context/data-context';
import { verifyPackageAuthorSignature } from '../../sdk/data/packages/author';
import { type Package, Packages } from '../../sdk/data/packages/packages';
import { readPackagePrefs } from '../../sdk/data/packages/preferences';
import {
  byNewestFirst,
  doesTagMatch,
  isNewerVersion,
  isVersionInRange,
  type VersionFollowRange,
} from '../../sdk/data/packages/version-rules';
import { type PackageVersion, PackageVersions } from '../../sdk/data/packages/versions';
import { UNASKED } from '../../sdk/orm/unasked';
import { readPackageVersion } from '../../sdk/package-loading/package-load';
import { isSelectionApproved } from '../../sdk/package-loading/runnable';
import { mayFollowUnasked } from '../../sdk/package-loading/users-choice';
import { deepEqual } from '../../sdk/util/deep-equal';
import { errorMessage } from '../../sdk/util/errors';
import { onceLoaded } from './once-loaded';

export interface Activation {
  activated: boolean;
  activePackageVersionId?: string;
}

/**
 * Moves a store's selection to the newest release of the publisher's that its follow rules allow. A package without a
 * range stays as it is, unless another one is given for that.
 */
export async function activateBestEligibleVersion(
  dataContext: DataContext,
  { packageId }: Pick<Package, 'packageId'>,
  rangeIfUnset: VersionFollowRange = 'pinned',
): Promise<Activation> {
  const row = await readApprovedPackage(dataContext, packageId);
  const selected = await readPackageVersion(dataContext, row?.activePackageVersionId);
  // No other device runs a selected dev version, such as a copy from its author's store, so any release is better.
  const isDev = selected?.versionTag === 'dev';
  const range = isDev ? 'latest' : (row?.versionFollowRange ?? rangeIfUnset);
  // But no beta in its author's own store: that would then follow betas, and leave out their stable release.
  const followTags = isDev && dataContext.groupId ? '*' : row?.followVersionTags;
  if (!row || range === 'pinned') return { activated: false };

  const unmoved = { activated: false, activePackageVersionId: row.activePackageVersionId };
  // The selected version may be on its way here still, and any other could be older.
  if (row.activePackageVersionId && !selected) return unmoved;
  const active = isDev ? undefined : selected;
  const isEligible = (candidate: PackageVersion) =>
    (!active || isNewerVersion(active.version, candidate.version)) &&
    doesTagMatch(active?.versionTag, candidate.versionTag, followTags) &&
    (!active || isVersionInRange(active.version, candidate.version, range)) &&
    verifyPackageAuthorSignature(candidate, row.publishPublicKey).valid;
  const byId = { sortBy: ['packageVersionId' as const] };
  const eligible = (await PackageVersions(dataContext).list({ packageId }, byId)).filter(
    isEligible,
  );
  let best: PackageVersion | undefined;
  for (const version of eligible.sort(byNewestFirst)) {
    if (!(await mayFollowUnasked({ dataContext, row, version }, selected))) continue;
    best = version;
    break;
  }
  if (!best) return unmoved;
  const activePackageVersionId = best.packageVersionId;
  const select = async () => {
    // Others may have chosen while this version was being loaded, and their choice stands.
    const current = await readApprovedPackage(dataContext, packageId);
    if (!current || !deepEqual(rulesOf(current), rulesOf(row))) return false;
    await Packages(dataContext).signAndSave({ ...current, activePackageVersionId }, UNASKED);
    return true;
  };
  const { activePackageVersionId: ownChoice } = await readPackagePrefs(packageId, dataContext);
  try {
    const isSelected = await (ownChoice ? select() : onceLoaded(dataContext, row, best, select));
    return isSelected ? { activated: true, activePackageVersionId } : unmoved;
  } catch (error) {
    console.warn(`Couldn't update ${row.name} to v${best.version}:`, errorMessage(error));
    return unmoved;
  }
}

/** The settings that lead to the next version. To pin a package changes these, and not the selected version. */
function rulesOf(row: Package) {
  const { activePackageVersionId, versionFollowRange, followVersionTags, publishPublicKey } = row;
  return { activePackageVersionId, versionFollowRange, followVersionTags, publishPublicKey };
}

/** The row, unless it is disabled or no Admin has approved it: then nothing may update it unasked. */
export async function readApprovedPackage(
  dataContext: DataContext,
  packageId: string,
): Promise<Package | undefined> {
  const row = await Packages(dataContext).get(packageId);
  const isApproved = row && !row.disabled && (await isSelectionApproved(row, dataContext));
  return isApproved ? row : undefined;
}
