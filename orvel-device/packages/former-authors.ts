import type { DataContext } from '../../sdk/context/data-context';
import { followerOf } from '../../sdk/data/authority/followers';
import { isSignedByMember } from '../../sdk/data/authority/queries';
import { GroupMembers } from '../../sdk/data/groups/members';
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
  let isTheirs = false;
  for (const group of target.userContext.groupDataContexts.values()) {
    if (group === target) continue;
    const said = await pastVersionsOf(PackageVersions(group), packageVersionId);
    if (said.length === 0) continue;
    const authority = await followerOf(group).current();
    const othersKeys = [...authority.keys].filter(([userId]) => !formerIds.includes(userId));
    if (said.some((version) => isReleasedBy(new Map(othersKeys), version))) return false;
    isTheirs ||= decisionsAmong(said).some((version) =>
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
  const members = await GroupMembers(target).list({ signedAt: { $gte: chosenAt } });
  return members
    .filter((member) => isOver(member) && tellsOfRemoval(member))
    .map(({ userId }) => userId);
}
