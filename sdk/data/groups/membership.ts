import { GroupMemberRole } from '../../system/levels';
import { isTimeOfChangeTo, timeOfChangeTo } from '../signing/signing-stamp';
import type { GroupMember } from './members';

// Somebody is in a group on the word of its Admins. Each version of their membership is such a word, and the last
// one whose signer has the right to it stands:
//
// - To let somebody in gives their key a role. It is dated now, and only this brings back whoever was removed.
// - A new role changes the grant that its signer saw, and is dated soon after that: see `dateOfNewRole`.
// - A removal ends all of it, by whomever they were let in. It is dated now.
// - Taking back an invite takes back what that invite gave, and nothing that was given beside it.
// - What the program signs by itself is `UNASKED`.
//
// A word counts while its signer has the right to it. Whoever takes that right from an Admin signs first for those
// whom he let in and who shall stay.

type Grant = Pick<GroupMember, 'deleted' | 'publicKey' | 'role' | 'signedAt'>;

export function isOver({ deleted, role }: Pick<Grant, 'deleted' | 'role'>): boolean {
  return deleted === true || role <= GroupMemberRole.None;
}

/**
 * Says of a version that lets somebody in, and of all that follow it, that they had been removed before. `known` is
 * what its signer has heard of them.
 */
export function markedAsReturn<Version extends Pick<Grant, 'deleted' | 'role'>>(
  version: Version,
  known: readonly Pick<Grant, 'deleted' | 'role'>[],
): Version {
  const isReturn = !isOver(version) && known.some((it) => isOver(it) || it.deleted === false);
  return isReturn ? { ...version, deleted: false } : version;
}

/**
 * When a new role is dated: soon after the grant that it changes, or it would bring back somebody whose removal
 * its signer has not heard of. Of two that change the same grant, the one that was made later counts, as their ids
 * begin with that time.
 *
 * Of Admins who remove each other the one who has led for longest stays. So a new one comes after the others, which
 * may be after such a removal. That is then signed again: see `isBackUnheard`.
 */
export function dateOfNewRole(changed: Grant, adminsBefore: readonly Grant[]): number {
  return timeOfChangeTo(changed, ...adminsBefore);
}

/**
 * No removal by a person is dated just after what it ends, as the end of an invite is, or what others had given would
 * be given back.
 */
const REMOVED_AFTER_MS = 500;

/** When a removal is dated that is signed again: before any change of what it ends. */
export function dateOfRenewal({ signedAt = 0 }: Grant): number {
  return signedAt + REMOVED_AFTER_MS;
}

/** When a removal is dated: now, or at once after what others have signed whose clocks are ahead. */
export function dateOfRemoval(known: readonly Grant[]): number | undefined {
  const earliest = Math.max(...known.map(dateOfRenewal));
  return earliest > Date.now() ? earliest : undefined;
}

/**
 * Whether a member is in the group only because somebody who had not heard of their removal gave them another role.
 * Takes the versions that count, earliest first, and when others were made Admins.
 */
export function isBackUnheard(
  counted: readonly Pick<Grant, 'deleted' | 'role' | 'signedAt'>[],
  adminsSince: readonly number[],
): boolean {
  const isPlacedAfterAdmins = ({ signedAt = 0 }: Pick<Grant, 'signedAt'>) =>
    adminsSince.some((since) => isTimeOfChangeTo(since, signedAt));
  const decision = counted.findLast(
    (version) => isOver(version) || version.deleted === false || !isPlacedAfterAdmins(version),
  );
  return decision !== undefined && isOver(decision) && decision !== counted.at(-1);
}

/**
 * When the member was last removed before the version that stands, or 0. Only what was said since then counts.
 * Nothing if the log has let go of that removal.
 */
export function removedBefore(standing: Grant, versions: readonly Grant[]): number | undefined {
  const removals = versions.filter(isOver).map(({ signedAt = 0 }) => signedAt);
  if (removals.length > 0) return Math.max(...removals);
  return standing.deleted === false ? undefined : 0;
}
