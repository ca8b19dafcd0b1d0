import { signedByKey } from '../../crypto/signatures';
import { GroupMemberRole, mayGrant } from '../../system/levels';
import { groupSigner } from '../authority/queries';
import type { GroupAuthority } from '../authority/types';
import { isSignedUnaskedAfter, isTimeOfChangeTo } from '../signing/signed-after';
import type { GroupMember } from './members';

// Somebody is in a group on the word of its Admins. Each version of their membership is such a word, and the last
// one whose signer has the right to it stands:
//
// - To let somebody in gives their key a role. It is dated now, and only this brings back whoever was removed.
// - A new role changes the grant that its signer saw, and is dated soon after that.
// - A removal ends all of it, by whomever they were let in. It is dated now.
// - Taking back an invite takes back what that invite gave, and nothing that was given beside it.
// - What the program signs by itself is `UNASKED`.
//
// A word counts while its signer has the right to it. Whoever takes that right from an Admin signs first for those
// whom he let in and who shall stay.

type Grant = Pick<GroupMember, 'deleted' | 'publicKey' | 'role' | 'signature' | 'signedAt'>;

export function isOver({ deleted, role }: Pick<Grant, 'deleted' | 'role'>): boolean {
  return deleted === true || role <= GroupMemberRole.None;
}

/** By their own word, which no other Admin has followed with one of theirs. */
export function hasLeft(member: GroupMember): boolean {
  return isOver(member) && !!member.publicKey && signedByKey(member) === member.publicKey;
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
 * When a person last removed the member before the version that stands, or 0. Only what was said since then counts.
 * Nothing if the log has let go of that removal.
 */
export function removedBefore(standing: Grant, versions: readonly Grant[]): number | undefined {
  const removals = versions.filter((it) => isOver(it) && !grantTakenBackBy(it, versions));
  if (removals.length > 0) return Math.max(...removals.map(({ signedAt = 0 }) => signedAt));
  return standing.deleted === false ? undefined : 0;
}

/** What people have given since `removedAt`, and neither taken back since nor lost the right to. The latest is first. */
export function grantsInForce(
  authority: GroupAuthority,
  versions: readonly GroupMember[],
  removedAt: number,
): GroupMember[] {
  const latestBySigner = new Map<string, GroupMember>();
  for (const version of versions.toSorted((a, b) => (a.signedAt ?? 0) - (b.signedAt ?? 0))) {
    const { signer, signerRole } = groupSigner(authority, version) ?? {};
    if (!signer || !mayGrant(signerRole ?? 0, version.role)) continue;
    latestBySigner.delete(signer); // moves it to the end
    latestBySigner.set(signer, version);
  }
  return [...latestBySigner.values()]
    .filter((version) => (version.signedAt ?? 0) > removedAt && !isOver(version))
    .reverse();
}

/**
 * The user's grant that the program has ended with an invite. That removes nobody who was let in beside it. Anybody who
 * was an Admin can date a version of theirs just before a removal.
 */
export function grantTakenBackBy<Version extends Grant>(
  end: Version,
  versions: readonly Version[],
): Version | undefined {
  const earlier = versions.filter((version) => isSignedUnaskedAfter(version, end));
  const endBefore = earlier.find(isOver);
  if (endBefore) return grantTakenBackBy(endBefore, versions);
  return earlier.find((version) => signedByKey(version) === signedByKey(end));
}
