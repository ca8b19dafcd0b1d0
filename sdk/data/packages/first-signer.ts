import type { DataContext } from '../../context/data-context';
import { GroupMemberRole } from '../../system/levels';
import { followerOf } from '../authority/followers';
import { isSignedByMember } from '../authority/queries';
import { pastVersionsOf } from '../groups/versions-source';
import { type PackageVersion, PackageVersions } from './versions';

/**
 * Whether a release has come to the user's groups from one of these people. Its maker can name anybody in it, and every
 * device signs for what it passes on. But it dates the copy after what it copies. So a release is from whoever has signed it
 * first. Of others, only the group's members count: these people could make up somebody who dates it before they did.
 */
export async function isFirstSignedBy(
  userIds: readonly string[],
  packageVersionId: string,
  group: DataContext,
): Promise<boolean> {
  const target = await followerOf(group).current();
  const isOtherMember = ([userId, role]: [string, GroupMemberRole]) =>
    role > GroupMemberRole.None && !userIds.includes(userId);
  const otherIds = [...target.roles].filter(isOtherMember).map(([userId]) => userId);
  const isByOthers = (version: PackageVersion) =>
    otherIds.some((userId) => isSignedByMember(target, userId, version));

  let theirsAt = Number.POSITIVE_INFINITY;
  let othersAt = Number.POSITIVE_INFINITY;
  for (const store of group.userContext.groupDataContexts.values()) {
    const authority = await followerOf(store).current();
    // Also what they have deleted since, to have the next one come from somebody whom they have made up.
    for (const version of await pastVersionsOf(PackageVersions(store), packageVersionId)) {
      const { signedAt = 0 } = version;
      const isTheirs = userIds.some((userId) => isSignedByMember(authority, userId, version));
      // Into this group, they may have passed it on from where the user is not.
      if (isTheirs && store !== group) theirsAt = Math.min(theirsAt, signedAt);
      if (!isTheirs && isByOthers(version)) othersAt = Math.min(othersAt, signedAt);
    }
  }
  return theirsAt < othersAt; // of two with one date, nobody was first
}
