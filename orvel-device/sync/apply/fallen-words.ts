import { countedVersions } from '../../../sdk/data/authority/counted-memberships';
import { FAR_MS } from '../../../sdk/data/changes/change-tracking-table';
import { membershipOf } from '../../../sdk/data/groups/members';
import { isEndOfInvite, isOver } from '../../../sdk/data/groups/membership';
import {
  isRenewalOf,
  isSignedByProgramAfter,
  timeOfTakingBack,
} from '../../../sdk/data/signing/signed-after';
import { GroupMemberRole, mayGrant } from '../../../sdk/system/levels';
import { judgesOf, LONGEST_ABSENCE_MS } from './heard-since';
import type { SignedVersion } from './membership-versions';
import { historyAmong } from './memberships';
import type { Renewer } from './renewed-removals';

const { None } = GroupMemberRole;

/**
 * Whoever takes an Admin's role signs first for what that Admin has decided, as far as they have heard of it. What an
 * Admin had taken from others before, of which they had yet to hear, would fall: whoever was removed would be back. A
 * device that had it by then signs for it. Answers whether that is all, and nothing has to wait.
 *
 * That Admin may have been removed even earlier, so it waits for everybody who may know of that.
 */
export async function renewFallenWords(renewer: Renewer): Promise<boolean> {
  const { context, members, ownRole } = renewer;
  const words = findFallenWords(renewer);
  if (words.length === 0) return true;
  const judges = await judgesOf(context, words);
  let isWhole = true;
  for (const word of words) {
    const { role, userId } = word;
    if (!judges.areAllHeardSince(word, hasAnswered(word, renewer) ? word.grantedKey : undefined)) {
      isWhole = false;
      continue;
    }
    await context.exclusively(async () => {
      const member = await membershipOf(context.dataContext, userId);
      if (!member || isOver(member) || member.role <= role || member.role > ownRole) return;
      // After what the word of a leaver is replaced with for the time being.
      const writtenAt = timeOfTakingBack({ signedAt: timeOfTakingBack(word) });
      await members.renewWord(member, { role, deleted: word.deleted }, writtenAt);
    });
  }
  return isWhole;
}

function findFallenWords(renewer: Renewer): SignedVersion[] {
  const { known, leaders } = renewer;
  const isByFormer = ({ signingKey }: SignedVersion) =>
    !mayGrant(leaders.get(signingKey) ?? None, None) &&
    signersOf(signingKey, renewer).some((id) => known.userIdsOfFormerAdmins.has(id));
  return [...known.byUserId].flatMap(([userId, versions]) => {
    const isDecision = (word: SignedVersion) =>
      !isEndOfInvite(word) && !versions.some((earlier) => isSignedByProgramAfter(earlier, word));
    const words = versions.filter((word) => isByFormer(word) && isDecision(word));
    if (words.length === 0) return [];
    const standing = countedOf(userId, renewer).at(-1);
    if (!standing || isOver(standing)) return [];
    const isFallen = (word: SignedVersion) =>
      (word.signedAt > standing.signedAt || isRenewalOf(word, standing)) &&
      word.role < standing.role &&
      mayGrant(roleThen(word, renewer), standing.role);
    return words.filter(isFallen).slice(-1);
  });
}

/** The role of its signer when it came here, whatever has been said of them since. */
function roleThen(word: SignedVersion, renewer: Renewer): number {
  const { log } = renewer.context.store;
  const cameAt = log.appliedAtOf(word.changeId);
  // Whoever was removed by it could date their answer as they like.
  const isAnswerInTime = ({ changeId, signingKey }: SignedVersion) =>
    signingKey !== word.grantedKey || log.appliedAtOf(changeId) <= cameAt + LONGEST_ABSENCE_MS;
  const roles = signersOf(word.signingKey, renewer).map((signerId) => {
    const held = countedOf(signerId, renewer).findLast(
      (said) => said.signedAt <= cameAt + FAR_MS && isAnswerInTime(said),
    );
    return held?.key === word.signingKey ? held.role : None;
  });
  return Math.max(None, ...roles);
}

/** Whether the member whom it removes has removed its signer since. */
function hasAnswered(word: SignedVersion, renewer: Renewer): boolean {
  const isAnswer = (said: SignedVersion) => said.signingKey === word.grantedKey && isOver(said);
  return signersOf(word.signingKey, renewer).some((id) =>
    renewer.known.historyOf(id).some(isAnswer),
  );
}

function signersOf(signingKey: string, { known }: Renewer): string[] {
  return [...(known.userIdsByKey.get(signingKey) ?? [])];
}

function countedOf(userId: string, { authority, known, leaders }: Renewer) {
  return countedVersions(historyAmong(known.historyOf(userId), authority), leaders);
}
