import { signedByKey } from '../../crypto/signatures';
import { GroupMemberRole } from '../../system/levels';
import { keySucceeds } from '../users/signing';
import type { User } from '../users/users';
import type { GroupAuthority, GroupSigner } from './types';

type MemberKeys = Pick<GroupAuthority, 'keys' | 'userRows'>;

/**
 * The counted member whose key signed the row: `ownerId`, whom the row names as its signer, if the key is
 * theirs. An Admin can give others a role under the same key.
 */
export function groupSigner(
  { keys, roles, signersByKey }: GroupAuthority,
  row: { signature?: string },
  ownerId = '',
): GroupSigner | undefined {
  const key = signedByKey(row);
  if (key === undefined) return undefined;
  if (keys.get(ownerId) !== key) return signersByKey.get(key);
  return { signer: ownerId, signerRole: roles.get(ownerId) ?? GroupMemberRole.None };
}

/** The role on which rests what somebody has signed: the present one, or the one with which they have left. */
export function roleToEnd(
  { roles, signersByKey }: GroupAuthority,
  { userId, publicKey = '' }: { userId: string; publicKey?: string },
): GroupMemberRole {
  const leaver = signersByKey.get(publicKey);
  const { None } = GroupMemberRole;
  return roles.get(userId) ?? (leaver?.signer === userId ? leaver.signerRole : None);
}

/** Whether that user has signed the row, be it under an earlier key, or before they were removed. */
export function isSignedByMember(
  { grantedKeys, userRows }: Pick<GroupAuthority, 'grantedKeys' | 'userRows'>,
  userId: string,
  row: { signature?: string },
): boolean {
  const key = signedByKey(row);
  if (key === undefined) return false;
  const { inGroup, record } = userRows.get(userId) ?? {};
  const isSuccessor = (user: User | undefined) => !!user && keySucceeds(user, key);
  return grantedKeys.get(userId) === key || isSuccessor(inGroup) || isSuccessor(record);
}

/**
 * Whether the founder still has the key that founded the group, or one that follows it. Otherwise the
 * others keep their roles, and the founder has one only if somebody lets them in again.
 */
export function isFounder(
  { founderKey, founderUserId, keys }: GroupAuthority,
  userId: string,
): boolean {
  return userId === founderUserId && keys.get(userId) === founderKey;
}

/**
 * Whether a membership would let the founder in again, under a key that our own record has confirmed and
 * that the lost one did not hand over to. Anything else in the founder's row is for the founder to write.
 */
export function readmitsFounder(
  {
    founderKey,
    founderUserId,
    userRows,
  }: Pick<GroupAuthority, 'founderKey' | 'founderUserId' | 'userRows'>,
  { userId, publicKey }: { userId: string; publicKey?: string },
): boolean {
  if (userId !== founderUserId || !founderKey || !publicKey) return false;
  const record = userRows.get(userId)?.record;
  return !!record && keySucceeds(record, publicKey) && !keySucceeds(record, founderKey);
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

/** Our own record of a member, where it has a newer key than the one that the group has heard of. */
export function newerRecordOf({ keys, userRows }: MemberKeys, userId: string): User | undefined {
  const counted = keys.get(userId);
  const record = userRows.get(userId)?.record;
  if (!counted || !record || record.publicKey === counted) return undefined;
  return keySucceeds(record, counted) ? record : undefined;
}

function isKeyOf(authority: MemberKeys, userId: string, publicKey: string): boolean {
  if (authority.keys.get(userId) === publicKey) return true;
  return newerRecordOf(authority, userId)?.publicKey === publicKey;
}
