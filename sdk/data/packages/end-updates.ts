// Whoever has an app's key decides what all members of a group run next, for as long as it follows their releases.
import type { DataContext } from '../../context/data-context';
import { isObjectSignatureValid, signedByKey } from '../../crypto/signatures';
import type { SaveOptions } from '../../orm/types';
import { orvelCorePackageId } from '../../system/ids';
import { GroupMemberRole } from '../../system/levels';
import { pausingEvery } from '../../util/timers';
import { followerOf } from '../authority/followers';
import { isSignedByMember } from '../authority/queries';
import type { GroupAuthority } from '../authority/types';
import { pastVersionsOf, versionsOf } from '../groups/versions-source';
import { isRenewalOf, timeOfChangeTo } from '../signing/signed-after';
import { verifyPackageAuthorSignature } from './author';
import { isFirstSignedBy } from './first-signer';
import { type Package, Packages } from './packages';
import { releaseIdOf } from './version-rules';
import { type PackageVersion, PackageVersions } from './versions';

interface EndOfUpdates {
  /** Then an app that they have chosen counts as theirs too, unless another Admin has released it. */
  readonly isForChosen?: boolean;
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
  { isForChosen, decision }: EndOfUpdates = {},
): Promise<void> {
  const packages = Packages(group);
  const authority = await followerOf(group).current();
  const adminKeys = keysOfOtherAdmins(authority, userIds);
  const isByAdmin = (row: Package) => [...adminKeys.values()].includes(signedByKey(row) ?? '');
  const isApproved = (row: Package) => row.signedContextId === group.groupId && isByAdmin(row);
  const isTheirWord = (row: Package) =>
    !isByAdmin(row) && userIds.some((userId) => isSignedByMember(authority, userId, row));
  const isFromThem = ({ packageVersionId }: PackageVersion) =>
    isFirstSignedBy(userIds, packageVersionId, group).catch((error) => {
      // Nobody stays because the store of another group is damaged.
      console.warn(`Could not read who has released ${packageVersionId}:`, error);
      return false;
    });
  const pause = pausingEvery(ROWS_IN_A_TURN);
  for (const row of await packages.list({ packageId: { $ne: orvelCorePackageId } })) {
    await pause();
    const { packageId, name, description } = row;
    const said = (await versionsOf(packages, row)).toSorted(byLatest);
    const approved = said.find(isApproved);
    if (!approved) continue; // it goes with them, or nobody has chosen it
    const { activePackageVersionId, publishPublicKey, updateUrl, versionFollowRange } = approved;
    const versions = await PackageVersions(group).list({ packageId });
    const selected = versions.find((each) => each.packageVersionId === activePackageVersionId);
    // No other device runs it, so whatever is released next would take its place.
    const isDraft = selected?.versionTag === 'dev';
    if (versionFollowRange === 'pinned' && !isDraft) continue;

    // Nothing tells whose key it is, and its owner can name anybody as the maker. So a name speaks against them only.
    const releases = versions.filter(
      (version) => verifyPackageAuthorSignature(version, publishPublicKey).valid,
    );
    const decisions = decisionsAmong(await pastVersionsOf(packages, packageId));
    const first = decisions.toSorted(byLatest).at(-1);
    // Whoever adds an app from its source has its key. Only then does the row select nothing.
    const isAddition = (said: Package) =>
      said === first && !said.activePackageVersionId && said.publishPublicKey === publishPublicKey;
    const isTheirs =
      releases.some((release) => names(release, userIds)) ||
      (!releases.some((release) => isReleasedBy(adminKeys, release)) &&
        decisions.some((said) => (isForChosen || isAddition(said)) && isTheirWord(said))) ||
      // From a feed, it comes to whoever asks first.
      (!!selected && !updateUrl && (await isFromThem(selected)));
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

type KeysByUserId = ReadonlyMap<string, string>;

function keysOfOtherAdmins(
  { keys, roles }: GroupAuthority,
  userIds: readonly string[],
): KeysByUserId {
  const isOtherAdmin = ([userId]: [string, string]) =>
    !userIds.includes(userId) && (roles.get(userId) ?? 0) >= GroupMemberRole.Admin;
  return new Map([...keys].filter(isOtherAdmin));
}

/** Whether the release says that it is by one of them. */
function names({ createdBy, history = [] }: PackageVersion, userIds: readonly string[]): boolean {
  return [createdBy, ...history.map(({ by }) => by)].some((id) => userIds.includes(id));
}

/** Whether one of them has released this very build: its id follows from that. */
function isReleasedBy(keysByUserId: KeysByUserId, release: PackageVersion): boolean {
  const { packageVersionId, history = [] } = release;
  const isSigned = ({ signature, ...event }: (typeof history)[number]) => {
    const key = keysByUserId.get(event.by);
    const signed = { packageVersionId, ...event, signature: `${key}:${signature}` };
    return key !== undefined && isObjectSignatureValid(signed);
  };
  return packageVersionId === releaseIdOf(release) && history.some(isSigned);
}

/** Without what a device has signed by itself, as it followed an update. */
export function decisionsAmong<Signed extends Pick<Package, 'signedAt'>>(
  versions: readonly Signed[],
): readonly Signed[] {
  return versions.filter((later) => !versions.some((earlier) => isRenewalOf(earlier, later)));
}

function byLatest(a: Package, b: Package): number {
  return (b.signedAt ?? 0) - (a.signedAt ?? 0);
}
