import { signedByKey } from '../../crypto/signatures';
import type { DataFilter } from '../../orm/types';
import { GroupMemberRole } from '../../system/levels';
import { isByLink, isSignedUnaskedAfter, isTimeOfChangeTo } from '../signing/signed-after';
import type { GroupMember } from './members';

// Somebody is in a group on the word of its Admins. Each version of their membership is such a word, and the last
// one whose signer has the right to it stands:
//
// - To let somebody in gives their key a role. It is dated now, and only this brings back whoever was removed.
// - An open link decides on nobody. What it gives is dated before all that was decided.
// - A new role changes the grant that its signer saw, and is dated soon after that, or after what any link gives.
// - A removal ends all of it, by whomever they were let in. It is dated now.
// - Taking back an invite takes back what that invite gave, and nothing that was given beside it.
// - What the program signs by itself is `UNASKED`.
//
// A word counts while its signer has the right to it. Whoever takes that right from an Admin signs first for those
// whom he let in and who shall stay, and whoever gives it to somebody for those whom his earlier words would change.

type Grant = Pick<GroupMember, 'deleted' | 'publicKey' | 'role' | 'signature' | 'signedAt'>;

interface CountedVersion extends Pick<Grant, 'deleted' | 'role' | 'signedAt'> {
  readonly signingKey: string;
}

/** For the table, what `isOver` tells of a row. */
export const ENDED_MEMBERSHIPS: DataFilter = {
  $or: [{ deleted: true }, { role: GroupMemberRole.None }],
};

export function isOver({ deleted, role }: Pick<Grant, 'deleted' | 'role'>): boolean {
  return deleted === true || role <= GroupMemberRole.None;
}

/**
 * What ends only what one invite had given. It keeps a role, as a removal does not: the version that it ends is soon
 * gone, and whoever signs the end again may never have seen that. A higher one than the lowest says that its signer had
 * removed the person before, for the end takes the place of that removal too.
 */
export function endOfInvite(hadRemoved: boolean): Pick<GroupMember, 'deleted' | 'role'> {
  const { Reader, Writer } = GroupMemberRole;
  return { deleted: true, role: hadRemoved ? Writer : Reader };
}

export function isEndOfInvite({ deleted, role }: Pick<Grant, 'deleted' | 'role'>): boolean {
  return deleted === true && role > GroupMemberRole.None;
}

/** Whether it ends an invite, and its signer had not removed the person before. So it ends nothing that others have given. */
export function endsInviteAlone(version: Pick<Grant, 'deleted' | 'role'>): boolean {
  return isEndOfInvite(version) && !isAfterRemoval(version);
}

/**
 * Whether what an open link gives takes the place of the row, though it is dated long before: all that the row says is
 * that an invite has come to nothing.
 */
export function isReplacedByLink(
  stored: Pick<Grant, 'deleted' | 'role'>,
  given: Pick<Grant, 'signedAt'>,
): boolean {
  return isByLink(given) && endsInviteAlone(stored);
}

/** Whether it says that the person had been removed before. */
export function isAfterRemoval(version: Pick<Grant, 'deleted' | 'role'>): boolean {
  return isEndOfInvite(version) ? version.role > GroupMemberRole.Reader : version.deleted === false;
}

export function isRemoval(version: Pick<Grant, 'deleted' | 'role'>): boolean {
  return isOver(version) && !isEndOfInvite(version);
}

export function tellsOfRemoval(version: Pick<Grant, 'deleted' | 'role'>): boolean {
  return isRemoval(version) || isAfterRemoval(version);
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

/**
 * Says of a version that lets somebody in, and of all that follow it, that they had been removed before. `known` is
 * what its signer has heard of them.
 */
export function markedAsReturn<Version extends Pick<Grant, 'deleted' | 'role'>>(
  version: Version,
  known: readonly Pick<Grant, 'deleted' | 'role'>[],
): Version {
  const isReturn = !isOver(version) && known.some(tellsOfRemoval);
  return isReturn ? { ...version, deleted: false } : version;
}

/**
 * Whether a member is in the group only because somebody who had not heard of their removal gave them another role.
 * Takes the versions that count, earliest first, and when others were made Admins.
 */
export function isBackUnheard(
  counted: readonly CountedVersion[],
  adminsSince: readonly number[],
): boolean {
  const isPlacedAfterAdmins = ({ signedAt = 0 }: Pick<Grant, 'signedAt'>) =>
    adminsSince.some((since) => isTimeOfChangeTo(since, signedAt));
  const isReturn = (version: CountedVersion) => {
    const wasInVain = (later: CountedVersion) =>
      isEndOfInvite(later) && isSignedUnaskedAfter(version, later);
    return !isOver(version) && isAfterRemoval(version) && !counted.some(wasInVain);
  };
  const decision = counted.findLast((version, at) => {
    if (isKept(counted[at - 1], version) || isKept(version, counted[at + 1])) return false;
    if (isOver(version)) return tellsOfRemoval(version);
    // Its signer had let them in again, by a version that this one has replaced before it came here.
    const isFirstReturn = isReturn(version) && !counted.slice(0, at).some(isReturn);
    return isFirstReturn || !isPlacedAfterAdmins(version);
  });
  // Whoever has declined another invite meanwhile would be back as soon as its signer says what that has left.
  const present = counted.findLast((version) => !endsInviteAlone(version));
  return decision !== undefined && isOver(decision) && decision !== present;
}

/**
 * Whether the later version is that of somebody who has made the signer of the removal an Admin, and so kept the member.
 * Neither says anything of what others had decided before.
 */
function isKept(removal?: CountedVersion, later?: CountedVersion): boolean {
  if (!removal || !later || !isOver(removal) || isOver(later)) return false;
  return removal.signingKey !== later.signingKey && isSignedUnaskedAfter(removal, later);
}
