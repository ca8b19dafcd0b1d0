import { signedByKey } from '../../crypto/signatures';
import { GroupMemberRole } from '../../system/levels';
import type { GroupAuthority, GroupSigner } from './types';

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

/** A member who shows another key than the counted one is a stranger; a blocked user stays blocked. */
export function roleInGroupAuthority(
  authority: GroupAuthority,
  userId: string,
  publicKey?: string,
): GroupMemberRole {
  const role = authority.roles.get(userId);
  if (role === undefined) return authority.publicRole;
  const showsOtherKey = publicKey !== undefined && publicKey !== authority.keys.get(userId);
  return role > GroupMemberRole.None && showsOtherKey ? authority.publicRole : role;
}
