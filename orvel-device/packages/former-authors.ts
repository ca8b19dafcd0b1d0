import type { DataContext } from '../../sdk/context/data-context';
import { followerOf } from '../../sdk/data/authority/followers';
import { GroupMembers } from '../../sdk/data/groups/members';
import { ENDED_MEMBERSHIPS, tellsOfRemoval } from '../../sdk/data/groups/membership';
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
  const ended = await GroupMembers(target).list(ENDED_MEMBERSHIPS);
  const removed = ended.filter(tellsOfRemoval);
  if (removed.length === 0) return [];
  let chosenAt = 0;
  for (const row of decisionsAmong(await pastVersionsOf(Packages(target), packageId))) {
    if (await isAdminSigned(row, target)) chosenAt = Math.max(chosenAt, row.signedAt ?? 0);
  }
  const removedSince = removed.filter(({ signedAt = 0 }) => signedAt >= chosenAt);
  if (removedSince.length === 0) return [];
  // With them, those whom they had let in.
  const { grantedKeys, roles } = await followerOf(target).current();
  const endedIds = new Set(ended.map(({ userId }) => userId));
  const fallenIds = [...grantedKeys.keys()].filter((id) => !endedIds.has(id) && !roles.get(id));
  return [...removedSince.map(({ userId }) => userId), ...fallenIds];
}
