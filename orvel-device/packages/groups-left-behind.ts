/*
 * Builds the warning that an author gets on releasing a version, with one line for each group of
 * theirs that has the app but will not move to it. The groups come from findAdminGroups, and
 * whyLeftBehind tests each against the release. Its checks run from what keeps the release out of
 * the group to what keeps the group from selecting it, and the first that applies gives the
 * reason.
 */
import type { DataContext } from '../../sdk/context/data-context';
import { storeNameOf } from '../../sdk/data/groups/store-name';
import { verifyPackageAuthorSignature } from '../../sdk/data/packages/author';
import { getEffectivePackagePrefs } from '../../sdk/data/packages/preferences';
import { isFollowedBy, releasedVersionWithNumber } from '../../sdk/data/packages/version-rules';
import { type PackageVersion, PackageVersions } from '../../sdk/data/packages/versions';
import { readApprovedPackage } from './follow-rules';
import { findAdminGroups, isPropagatable } from './propagation';

/** Tells the author which of their groups have the package but do not take the release, why, and what helps. */
export async function groupsLeftBehindWarning(
  source: DataContext,
  release: PackageVersion,
): Promise<string | undefined> {
  // A version that is not passed on to other groups can leave none behind.
  if (!isPropagatable(release)) return undefined;
  const { userContext } = source;
  const warnings: string[] = [];
  for (const group of await findAdminGroups(userContext)) {
    // The store that the release was made in has it already.
    const reason = group === source ? undefined : await whyLeftBehind(group, release);
    if (reason) warnings.push(`${await storeNameOf(userContext, group.dataContextId)} ${reason}`);
  }
  // With no reasons the joined text is empty, and the caller gets undefined instead.
  return warnings.join('\n') || undefined;
}

async function whyLeftBehind(
  group: DataContext,
  release: PackageVersion,
): Promise<string | undefined> {
  const { packageId, packageVersionId, version } = release;
  const inGroup = `-c ${group.dataContextId}`;
  const row = await readApprovedPackage(group, packageId);
  // A group without the app, or where it is disabled or not approved, takes no updates at all, so
  // there is nothing to tell.
  if (!row) return undefined;
  const versions = await PackageVersions(group).list({ packageId });
  const find = (id = '') => versions.find((each) => each.packageVersionId === id);

  // The key matters only while the group lacks this version. One that it already holds goes on to
  // the checks below.
  if (!find(packageVersionId) && !verifyPackageAuthorSignature(release, row.publishPublicKey).valid)
    return `goes by another signing key, so this release does not reach it. To release it there, run: orvel packages reload ${packageId} ${inGroup}, and then promote the dev version that it stores, with ${inGroup} too.`;
  if (releasedVersionWithNumber(versions, release))
    return `already had another v${version}, and keeps it. To update it there, bump the version in package.json, rebuild, reload, and release again.`;
  const selected = find(row.activePackageVersionId);
  // The group's rules as they would be without the pin. A pinned group is mentioned only if the
  // release would have been followed otherwise.
  const unpinned = getEffectivePackagePrefs({ ...row, versionFollowRange: 'latest' });
  if (row.versionFollowRange === 'pinned' && selected && isFollowedBy(selected, release, unpinned))
    return `is pinned to v${selected.version}, and stays on it. To update it, run: orvel packages activate ${packageId} --group ${inGroup}`;
  const rules = getEffectivePackagePrefs(row);
  // Asks whether the tag alone is in the way: the release passes with any tag allowed, but not
  // under the group's own rules.
  const isForAnyTag = selected && isFollowedBy(selected, release, { ...rules, followTags: '*' });
  if (selected?.versionTag === 'beta' && isForAnyTag && !isFollowedBy(selected, release, rules))
    return `runs v${selected.version} (beta), and takes only betas by itself. To update it, run: orvel packages activate ${packageId} ${packageVersionId} --group ${inGroup}`;
  // Either the group follows the release by itself, or its range leaves it out, which needs no
  // warning.
  return undefined;
}
