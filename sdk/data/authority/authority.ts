import { peekUserContext } from '../../context/current';
import type { DataContext } from '../../context/data-context';
import type { UserContext } from '../../context/user-context';
import {
  type AccessLevel,
  accessLevelFromGroupRole,
  GroupMemberRole,
  TrustLevel,
} from '../../system/levels';
import { AuthorityFollower } from './follower';
import { followerOf, followersOf } from './followers';
import { roleInGroupAuthority } from './queries';
import { authorityTables } from './tables';
import type { GroupAuthority } from './types';
// Registers the tables that the authority finds by name.
import '../groups/groups';
import { getUserTrustLevel } from '../users/trust-levels';

export { computeGroupAuthority } from './compute';
export {
  groupSigner,
  isFounder,
  isGroupMember,
  newerRecordOf,
  readmitsFounder,
  roleInGroupAuthority,
} from './queries';
export type { GroupAuthority, GroupAuthorityInput, GroupSigner } from './types';

/** The group's members now, with their roles and keys: the same object until one of the rows behind it is written. */
export async function getGroupAuthority(
  userContext: UserContext,
  groupId: string,
): Promise<GroupAuthority> {
  return authorityOf(userContext.getDataContext(groupId));
}

/**
 * The authority of a group whose context is at hand. If the group has been removed since then, asking for it by its id
 * would bring it back.
 */
export async function authorityOf(group: DataContext): Promise<GroupAuthority> {
  return followerOf(group).current();
}

/** The authority of a store that the personal one does not know, by the founder's first key, which its rows may lack. */
export async function authorityOfUnlisted(
  group: DataContext,
  founderKey?: string,
): Promise<GroupAuthority> {
  const { groups, ...tables } = authorityTables(group);
  const follower = new AuthorityFollower(group, {
    ...tables,
    groups,
    pinnedGroups: {
      dataChanged: groups.dataChanged,
      async get(groupId) {
        const row = await groups.get(groupId);
        return row && { ...row, founderKey };
      },
    },
  });
  return follower.current().finally(() => follower.dispose());
}

/** Needed only after a write that the tables did not report. */
export function invalidateGroupAuthority(userContext: UserContext, groupId?: string): void {
  for (const [id, follower] of followersOf(userContext)) {
    if (!groupId || id === groupId) follower.invalidate();
  }
}

/** `contextId` is a group's id, or the signed-in user's for the personal store. */
export async function getUserRole(
  contextId: string,
  userId: string,
  userContext: UserContext | undefined = peekUserContext(),
  publicKey?: string,
): Promise<GroupMemberRole> {
  if (!userContext) throw new Error('User context is not available');
  await userContext.loadingPromise;
  return roleIn(userContext.getDataContext(contextId), userId, publicKey);
}

export async function getUserAccessLevel(
  dataContext: DataContext,
  userId: string,
  publicKey?: string,
): Promise<AccessLevel> {
  await dataContext.userContext.loadingPromise;
  return accessLevelFromGroupRole(await roleIn(dataContext, userId, publicKey));
}

async function roleIn(
  dataContext: DataContext,
  userId: string,
  publicKey?: string,
): Promise<GroupMemberRole> {
  if (dataContext.groupId) {
    return roleInGroupAuthority(await authorityOf(dataContext), userId, publicKey);
  }
  const trustLevel = await getUserTrustLevel(dataContext, userId);
  return trustLevel === TrustLevel.Self ? GroupMemberRole.Founder : GroupMemberRole.None;
}

export function getCurrentUserAccessLevel(dataContext: DataContext): Promise<AccessLevel> {
  return getUserAccessLevel(dataContext, dataContext.userContext.userId);
}
