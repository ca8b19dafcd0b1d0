import { signedByKey } from '../../crypto/signatures';
import { GroupMemberRole } from '../../system/levels';
import type { GroupAuthority, GroupSigner } from './types';

type MemberKeys = Pick<GroupAuthority, 'keys' | 'newerUsers'>;

/** The counted member whose key signed the row. */
export function groupSigner(
  authority: GroupAuthority,
  row: { signature?: string },
): GroupSigner | undefined {
  return holderOfKey(authority, signedByKey(row));
}

export function holderOfKey(
  { roles, userIdsByKey }: Pick<GroupAuthority, 'roles' | 'userIdsByKey'>,
  key: string | undefined,
): GroupSigner | undefined {
  const signer = key && userIdsByKey.get(key);
  return signer ? { signer, signerRole: roles.get(signer) ?? GroupMemberRole.None } : undefined;
}

/**
 * Whether this very person is in the group: somebody with the right has given their key a role. Neither
 * a row that nobody with the right has signed makes a member, nor that the group is open to everybody.
 */
export function isGroupMember(
  authority: MemberKeys & Pick<GroupAuthority, 'roles'>,
  { userId, publicKey }: { userId: string; publicKey: string },
): boolean {
  const role = authority.roles.get(userId) ?? GroupMemberRole.None;
  return role >= GroupMemberRole.Reader && isKeyOf(authority, userId, publicKey);
}

function isKeyOf({ keys, newerUsers }: MemberKeys, userId: string, publicKey: string): boolean {
  return keys.get(userId) === publicKey || newerUsers.get(userId)?.publicKey === publicKey;
}

/** A member who shows another key than the counted one is a stranger; a blocked user stays blocked. */
export function roleInGroupAuthority(
  authority: GroupAuthority,
  userId: string,
  publicKey?: string,
): GroupMemberRole {
  const role = authority.roles.get(userId);
  if (role === undefined) return authority.publicRole;
  const showsOtherKey = publicKey !== undefined && !isKeyOf(authority, userId, publicKey);
  return role > GroupMemberRole.None && showsOtherKey ? authority.publicRole : role;
}
