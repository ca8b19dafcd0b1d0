// Whoever has an app's key decides what all members of a group run next, for as long as it follows their releases.
import type { DataContext } from '../../context/data-context';
import { signedByKey } from '../../crypto/signatures';
import type { SaveOptions } from '../../orm/types';
import { orvelCorePackageId } from '../../system/ids';
import { GroupMemberRole } from '../../system/levels';
import { pausingEvery } from '../../util/timers';
import { followerOf } from '../authority/followers';
import { isSignedByMember } from '../authority/queries';
import type { GroupAuthority } from '../authority/types';
import { versionsOf } from '../groups/versions-source';
import { timeOfChangeTo } from '../signing/signed-after';
import { verifyPackageAuthorSignature } from './author';
import { type Package, Packages } from './packages';
import { PackageVersions } from './versions';

interface EndOfUpdates {
  /** Then an app that names nobody counts as theirs, if they have ever approved it. */
  readonly isForUnnamed?: boolean;
  /** Without the user's, it yields to whatever others have chosen since. */
  readonly decision?: SaveOptions;
}

/** Any Writer can have added thousands. */
const ROWS_IN_A_TURN = 10;

/**
 * Leaves the apps of these people at the release that the group runs, until an Admin chooses to update them again. Call it
 * just before they are removed, or lose the role of an Admin.
 */
export async function endUpdatesBy(
  group: DataContext,
  userIds: readonly string[],
  { isForUnnamed, decision }: EndOfUpdates = {},
): Promise<void> {
  const packages = Packages(group);
  const authority = await followerOf(group).current();
  const adminKeys = keysOfOtherAdmins(authority, userIds);
  const isByAdmin = (row: Package) => adminKeys.has(signedByKey(row));
  const isApproved = (row: Package) => row.signedContextId === group.groupId && isByAdmin(row);
  const isTheirWord = (row: Package) =>
    !isByAdmin(row) && userIds.some((userId) => isSignedByMember(authority, userId, row));
  const pause = pausingEvery(ROWS_IN_A_TURN);
  for (const row of await packages.list({ packageId: { $ne: orvelCorePackageId } })) {
    await pause();
    const { packageId, name, description } = row;
    const said = (await versionsOf(packages, row)).toSorted(byLatest);
    const approved = said.find(isApproved);
    if (!approved) continue; // it goes with them, or nobody has chosen it
    const { activePackageVersionId, publishPublicKey, versionFollowRange } = approved;
    const versions = await PackageVersions(group).list({ packageId });
    const selected = versions.find((each) => each.packageVersionId === activePackageVersionId);
    // No other device runs it, so whatever is released next would take its place.
    const isDraft = selected?.versionTag === 'dev';
    if (versionFollowRange === 'pinned' && !isDraft) continue;

    // Nothing tells whose key it is. So this goes by whom the releases name, and else by who has ever approved the app: the
    // last signature may be that of a device which has only followed an update.
    const makers = versions
      .filter((version) => verifyPackageAuthorSignature(version, publishPublicKey).valid)
      .flatMap(({ createdBy, history = [] }) => [createdBy, ...history.map(({ by }) => by)])
      .filter((id) => id !== packageId);
    const isTheirs =
      makers.some((id) => userIds.includes(id ?? '')) ||
      (isForUnnamed && makers.length === 0 && said.some(isTheirWord));
    if (!isTheirs) continue;
    const kept: Package = {
      ...approved,
      name, // any Writer may have changed these two since
      description,
      versionFollowRange: 'pinned',
      activePackageVersionId: isDraft ? undefined : activePackageVersionId,
    };
    const options = decision ?? { writtenAt: timeOfChangeTo(row) };
    await packages.signAndSave(kept, options).catch((error) => {
      // Or somebody could make themselves irremovable by a row that nobody can sign.
      console.warn(`Could not end the updates of ${name}:`, error);
    });
  }
}

function keysOfOtherAdmins(
  { keys, roles }: GroupAuthority,
  userIds: readonly string[],
): ReadonlySet<string | undefined> {
  const isOtherAdmin = ([userId]: [string, string]) =>
    !userIds.includes(userId) && (roles.get(userId) ?? 0) >= GroupMemberRole.Admin;
  return new Set([...keys].filter(isOtherAdmin).map(([, key]) => key));
}

function byLatest(a: Package, b: Package): number {
  return (b.signedAt ?? 0) - (a.signedAt ?? 0);
}
