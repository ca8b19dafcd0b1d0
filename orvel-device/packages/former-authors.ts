import type { DataContext } from '../../sdk/context/data-context';
import { followerOf } from '../../sdk/data/authority/followers';
import { isSignedByMember } from '../../sdk/data/authority/queries';
import { type GroupMember, GroupMembers } from '../../sdk/data/groups/members';
import { isOver, tellsOfRemoval } from '../../sdk/data/groups/membership';
import { pastVersionsOf } from '../../sdk/data/groups/versions-source';
import { isAdminSigned } from '../../sdk/data/packages/approval';
import { decisionsAmong, isReleasedBy } from '../../sdk/data/packages/end-updates';
import { Packages } from '../../sdk/data/packages/packages';
import { type PackageVersion, PackageVersions } from '../../sdk/data/packages/versions';
import { orvelCorePackageId } from '../../sdk/system/ids';

/**
 * Whether a release has come to the user's groups by the hand of somebody whom the target has removed. It goes by
 * signatures, since the maker of a release can name anybody in it.
 *
 * All groups are asked: in those to which this device has passed it on, the signature is the user's. And somebody removed
 * may only have passed on what another has made, whose own signature on the build tells so.
 */
export async function isByFormerMember(
  { packageId, packageVersionId }: PackageVersion,
  target: DataContext,
): Promise<boolean> {
  if (packageId === orvelCorePackageId) return false;
  const formerIds = await findRemovedSinceChoice(target, packageId);
  if (formerIds.length === 0) return false;
  const { keys } = await followerOf(target).current();
  const { activePackageVersionId } = (await Packages(target).get(packageId)) ?? {};
  const present = activePackageVersionId
    ? await PackageVersions(target).get(activePackageVersionId)
    : undefined;
  // In a group of their own, they can have anybody sign. So it takes a member of the target, or who has signed what it runs.
  const isKnown = ([userId, key]: [string, string]) =>
    !formerIds.includes(userId) &&
    (keys.get(userId) === key || (!!present && isReleasedBy(new Map([[userId, key]]), present)));
  let isTheirs = false;
  for (const group of target.userContext.groupDataContexts.values()) {
    if (group === target) continue;
    const versions = PackageVersions(group);
    const said = await pastVersionsOf(versions, packageVersionId);
    const authority = await followerOf(group).current();
    const known = [...authority.keys].filter(isKnown);
    if (said.some((version) => isReleasedBy(new Map(known), version))) return false;
    // Or an earlier release: the next can come by the hand of somebody whom they have made up.
    const releases = [...decisionsAmong(said), ...(await versions.list({ packageId }))];
    isTheirs ||= releases.some((version) =>
      formerIds.some((userId) => isSignedByMember(authority, userId, version)),
    );
  }
  return isTheirs;
}

/** An Admin who has chosen since then what runs of the app has known whom the group had removed. */
async function findRemovedSinceChoice(target: DataContext, packageId: string): Promise<string[]> {
  let chosenAt = 0;
  for (const row of decisionsAmong(await pastVersionsOf(Packages(target), packageId))) {
    if (await isAdminSigned(row, target)) chosenAt = Math.max(chosenAt, row.signedAt ?? 0);
  }
  const members = await GroupMembers(target).list();
  const hasEndedSince = (member: GroupMember) =>
    isOver(member) && tellsOfRemoval(member) && (member.signedAt ?? 0) >= chosenAt;
  const ended = members.filter(hasEndedSince);
  // With them, those whom they had let in.
  const { roles } = await followerOf(target).current();
  const isFallen = (member: GroupMember) => !isOver(member) && !roles.get(member.userId);
  const fallen = ended.length > 0 ? members.filter(isFallen) : [];
  return [...ended, ...fallen].map(({ userId }) => userId);
}
