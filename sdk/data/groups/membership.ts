import { signedByKey } from '../../crypto/signatures';
import type { DataFilter } from '../../orm/types';
import { GroupMemberRole } from '../../system/levels';
import type { GroupMember } from './signed-membership';

// Somebody is in a group on the word of its Admins. Each of them has one word on each thing, which their next on the same
// replaces, and the last rightful one stands:
//
// - An invite gives the member's key a role. Only this brings back whoever was removed.
// - Another role says what an invite has come to, and is dated like that. So a removal stands over it, whoever had heard of
//   what, and it falls with the invite.
// - A removal ends all that was given before it.
// - The end of an invite ends what was said on that invite, and nothing else.
// - An open link decides on nobody: whatever an Admin says of its guest stands over it.
//
// A word counts while its signer has the right to it. Whoever takes that from an Admin signs first for those who shall
// stay as they are, and repeats each decision as it is. Whoever leaves takes along only those whom they alone had let in.

type Said = Pick<GroupMember, 'deleted' | 'role'>;
type Decided = Said & Pick<GroupMember, 'decision'>;

/** For the table, what `isOver` tells of a row. */
export const ENDED_MEMBERSHIPS: DataFilter = {
  $or: [{ deleted: true }, { role: GroupMemberRole.None }],
};

export function isOver({ deleted, role }: Said): boolean {
  return deleted === true || role <= GroupMemberRole.None;
}

export function isEndOfInvite(word: Decided): boolean {
  return isOver(word) && word.decision?.inviteId !== undefined;
}

export function isRemoval(word: Decided): boolean {
  return isOver(word) && !isEndOfInvite(word);
}

export function roleGivenBy(word: Said | undefined): GroupMemberRole {
  return word && !isOver(word) ? word.role : GroupMemberRole.None;
}

/** By their own word, which no other Admin has followed with one of theirs. */
export function hasLeft(member: GroupMember): boolean {
  return isOver(member) && isForSignersKey(member);
}

/**
 * Nobody vouches for themselves: an Admin could give another member's role to their own key, and go on under that name
 * once they are removed.
 */
export function isForSignersKey(member: GroupMember): boolean {
  return !!member.publicKey && signedByKey(member) === member.publicKey;
}
