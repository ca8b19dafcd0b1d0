import type { UserContext } from '../../sdk/context/user-context';
import { getGroupAuthority, newerRecordOf } from '../../sdk/data/authority/authority';
import type { User } from '../../sdk/data/users/users';
import { GroupMemberRole } from '../../sdk/system/levels';

export interface Member {
  readonly userId: string;
  /** The present key, of which the group may not have heard yet. */
  readonly publicKey?: string;
  /** Absent until their signed profile has arrived. */
  readonly publicBoxKey?: string;
  readonly name?: string;
  /** The hand-overs that led to the present key, where the profile tells. */
  readonly keySuccession?: User['keySuccession'];
}

/** A member of one of this user's groups. A group's public role makes nobody a member. */
export async function findMember(
  userContext: UserContext,
  groupId: string,
  userId: string,
): Promise<Member | undefined> {
  // Asking about any other group would create a store for it.
  if (!userContext.groupIds().includes(groupId)) return undefined;
  const authority = await getGroupAuthority(userContext, groupId);
  const { roles, keys, users } = authority;
  if ((roles.get(userId) ?? GroupMemberRole.None) < GroupMemberRole.Reader) return undefined;
  const profile = users.get(userId);
  const isPresent = profile?.publicKey === keys.get(userId);
  const known = newerRecordOf(authority, userId) ?? (isPresent ? profile : undefined);
  const { publicKey = keys.get(userId), publicBoxKey, name, keySuccession } = known ?? {};
  return { userId, publicKey, publicBoxKey, name: name || undefined, keySuccession };
}
