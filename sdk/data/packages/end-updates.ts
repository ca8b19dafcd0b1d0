// Whoever has an app's key decides what all members of a group run next, for as long as it follows their releases.
import type { DataContext } from '../../context/data-context';
import { openSignedObject, signedByKey } from '../../crypto/signatures';
import type { SaveOptions } from '../../orm/types';
import { orvelCorePackageId } from '../../system/ids';
import { GroupMemberRole } from '../../system/levels';
import { pausingEvery } from '../../util/timers';
import { followerOf } from '../authority/followers';
import { versionsOf } from '../groups/versions-source';
import { timeOfChangeTo } from '../signing/signed-after';
import { isSignedByUser } from '../users/signing';
import { isAdminSigned } from './approval';
import { verifyPackageAuthorSignature } from './author';
import { type Package, Packages } from './packages';
import { releaseIdOf } from './version-rules';
import { type PackageVersion, PackageVersions } from './versions';

export interface EndOfUpdates {
  /** Then whatever is in the group on their word may be an app of theirs. */
  readonly wereAdmins: boolean;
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
  { wereAdmins, decision }: EndOfUpdates,
): Promise<void> {
  const packages = Packages(group);
  const isTheirWord = wereAdmins ? await wordsOf(group, userIds) : () => false;
  const adminKeys = await keysOfOtherAdmins(group, userIds);
  const pause = pausingEvery(ROWS_IN_A_TURN);
  for (const row of await packages.list({ packageId: { $ne: orvelCorePackageId } })) {
    await pause();
    const { packageId, name, description } = row;
    const said = (await versionsOf(packages, row)).toSorted(byLatest);
    const approved = await findApproved(
      said.filter((version) => !isTheirWord(version)),
      group,
    );
    if (!approved) continue; // it goes with them, or nobody has chosen it
    const { activePackageVersionId, publishPublicKey, versionFollowRange } = approved;
    const versions = await PackageVersions(group).list({ packageId });
    const selected = versions.find((each) => each.packageVersionId === activePackageVersionId);
    // No other device runs it, so whatever is released next would take its place.
    const isDraft = selected?.versionTag === 'dev';
    if (versionFollowRange === 'pinned' && !isDraft) continue;

    // Nothing tells whose key it is. So this goes by who has released the app, and else by who has ever approved it: the
    // last signature may be that of a device which has only followed an update.
    const isRelease = (version: PackageVersion) =>
      verifyPackageAuthorSignature(version, publishPublicKey).valid;
    const isByAdmin = (version: PackageVersion) =>
      adminKeys.some((key) => isReleasedWith(key, version));
    const isTheirs =
      versions.some((version) => names(version, userIds) && isRelease(version)) ||
      (said.some(isTheirWord) &&
        !versions.some((version) => isByAdmin(version) && isRelease(version)));
    if (!isTheirs) continue;
    const kept = {
      ...approved,
      ...{ name, description }, // any Writer may have changed them since
      versionFollowRange: 'pinned' as const,
      activePackageVersionId: isDraft ? undefined : activePackageVersionId,
    };
    const options = decision ?? { writtenAt: timeOfChangeTo(row) };
    await packages.signAndSave(kept, options).catch((error) => {
      // Or somebody could make themselves irremovable by a row that nobody can sign.
      console.warn(`Could not end the updates of ${name}:`, error);
    });
  }
}

type IsTheirWord = (row: Package) => boolean;

/** Also under their earlier keys. */
async function wordsOf(group: DataContext, userIds: readonly string[]): Promise<IsTheirWord> {
  const { grantedKeys, userRows } = await followerOf(group).current();
  const othersKeys = await keysOfOtherAdmins(group, userIds);
  const theirKeys = userIds.map((userId) => grantedKeys.get(userId));
  const users = userIds.flatMap((userId) => {
    const { inGroup, record } = userRows.get(userId) ?? {};
    return [inGroup, record];
  });
  return (row) => {
    const key = signedByKey(row);
    if (!key || othersKeys.includes(key)) return false; // whatever their rows say
    return theirKeys.includes(key) || users.some((user) => isSignedByUser(row, user));
  };
}

async function keysOfOtherAdmins(
  group: DataContext,
  userIds: readonly string[],
): Promise<readonly string[]> {
  const { keys, roles } = await followerOf(group).current();
  const isOtherAdmin = ([userId]: [string, string]) =>
    !userIds.includes(userId) && (roles.get(userId) ?? 0) >= GroupMemberRole.Admin;
  return [...keys].filter(isOtherAdmin).map(([, key]) => key);
}

async function findApproved(
  said: readonly Package[],
  group: DataContext,
): Promise<Package | undefined> {
  for (const version of said) if (await isAdminSigned(version, group)) return version;
  return undefined;
}

/** Whether the release says that it is by one of them. */
function names({ createdBy, history = [] }: PackageVersion, userIds: readonly string[]): boolean {
  return [createdBy, ...history.map(({ by }) => by)].some((id) => userIds.includes(id));
}

/** Whether the owner of that key has released this very build: its id follows from that. */
function isReleasedWith(publicKey: string, release: PackageVersion): boolean {
  const { packageVersionId, history = [] } = release;
  if (packageVersionId !== releaseIdOf(release)) return false;
  return history.some(({ signature, ...event }) => {
    try {
      return !!openSignedObject({ contents: { packageVersionId, ...event }, signature, publicKey });
    } catch {
      return false;
    }
  });
}

function byLatest(a: Package, b: Package): number {
  return (b.signedAt ?? 0) - (a.signedAt ?? 0);
}
