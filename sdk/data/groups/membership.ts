import { signedByKey } from '../../crypto/signatures';
import type { DataFilter } from '../../orm/types';
import { GroupMemberRole } from '../../system/levels';
import type { GroupMember } from './signed-membership';

// Who is in a group follows from the signed versions of its memberships. An Admin signs one for each decision:
//
// - An invite gives the member's key a role. Only this brings back whoever was removed.
// - Another role changes what an invite has given, and is dated like that. So a removal stands over it, whoever had heard of
//   what, and it ends with its invite.
// - A removal ends all that was given before it.
// - The end of an invite ends what was given by that invite, and nothing else.
// - An open link decides on nobody: whatever an Admin signs about its guest stands over it.
//
// Each signer's next version on an invite, its role or a removal replaces only that one. The latest valid version stands, and
// one is valid as long as its signer has the role for it. So whoever takes that role from an Admin first signs again, as it
// was decided, what rests on it. For an Admin who leaves, the device of another does so, and until then the role counts on.

type Given = Pick<GroupMember, 'deleted' | 'role'>;
type Decided = Given & Pick<GroupMember, 'decision'>;

/** Finds the rows of which `isOver` is true. */
export const ENDED_MEMBERSHIPS: DataFilter = {
  $or: [{ deleted: true }, { role: GroupMemberRole.None }],
};

export function isOver({ deleted, role }: Given): boolean {
  return deleted === true || role <= GroupMemberRole.None;
}

export function isEndOfInvite(version: Decided): boolean {
  return isOver(version) && version.decision?.inviteId !== undefined;
}

export function isRemoval(version: Decided): boolean {
  return isOver(version) && !isEndOfInvite(version);
}

export function roleGivenBy(version: Given | undefined): GroupMemberRole {
  return version && !isOver(version) ? version.role : GroupMemberRole.None;
}

/** Whether the member has ended their membership themself, and no other Admin has signed that since. */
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
