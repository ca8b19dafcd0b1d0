import type { DataContext } from '../../context/data-context';
import { followerOf } from '../authority/followers';
import { isSignedByMember } from '../authority/queries';
import { pastVersionsOf } from '../groups/versions-source';
import { PackageVersions } from './versions';

/**
 * Whether a release has come to the user's groups from one of these people. Its maker can name anybody in it, and every
 * device signs for what it passes on. But it dates the copy after what it copies. So a release is from whoever has signed it
 * first.
 */
export async function isFirstSignedBy(
  userIds: readonly string[],
  packageVersionId: string,
  group: DataContext,
): Promise<boolean> {
  const signings: { isTheirs: boolean; signedAt: number }[] = [];
  for (const store of group.userContext.groupDataContexts.values()) {
    const authority = await followerOf(store).current();
    // Also what they have deleted since, to have the next one come from somebody whom they have made up.
    for (const version of await pastVersionsOf(PackageVersions(store), packageVersionId)) {
      const isTheirs = userIds.some((userId) => isSignedByMember(authority, userId, version));
      // Into this group, they may have passed it on from where the user is not.
      if (isTheirs && store === group) continue;
      signings.push({ isTheirs, signedAt: version.signedAt ?? 0 });
    }
  }
  const [first] = signings.sort((a, b) => a.signedAt - b.signedAt);
  // Of several with one date, nobody was first.
  return !!first && signings.every((each) => each.isTheirs || each.signedAt > first.signedAt);
}
