import type { DataContext } from '../../sdk/context/data-context';
import { followerOf } from '../../sdk/data/authority/followers';
import { type GroupMember, GroupMembers } from '../../sdk/data/groups/members';
import { isOver, tellsOfRemoval } from '../../sdk/data/groups/membership';
import { pastVersionsOf } from '../../sdk/data/groups/versions-source';
import { isAdminSigned } from '../../sdk/data/packages/approval';
import { decisionsAmong } from '../../sdk/data/packages/end-updates';
import { isFirstSignedBy } from '../../sdk/data/packages/first-signer';
import { Packages } from '../../sdk/data/packages/packages';
import type { PackageVersion } from '../../sdk/data/packages/versions';
import { orvelCorePackageId } from '../../sdk/system/ids';

/**
 * Whether a release is from somebody whom the target has removed, or the one that it runs was. Whoever removes them ends the
 * updates of their apps, but may be in none of the groups from which those come.
 */
export async function isByFormerMember(
  { packageId, packageVersionId }: PackageVersion,
  target: DataContext,
): Promise<boolean> {
  if (packageId === orvelCorePackageId) return false;
  const formerIds = await findRemovedSinceChoice(target, packageId);
  if (formerIds.length === 0) return false;
  if (await isFirstSignedBy(formerIds, packageVersionId, target)) return true;
  const { activePackageVersionId } = (await Packages(target).get(packageId)) ?? {};
  return !!activePackageVersionId && isFirstSignedBy(formerIds, activePackageVersionId, target);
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
