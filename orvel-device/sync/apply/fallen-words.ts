import { countedVersions } from '../../../sdk/data/authority/counted-memberships';
import { membershipOf } from '../../../sdk/data/groups/members';
import { isAfterRemoval, isEndOfInvite, isOver } from '../../../sdk/data/groups/membership';
import {
  isRenewalOf,
  isSignedByProgramAfter,
  timeOfTakingBack,
} from '../../../sdk/data/signing/signed-after';
import { GroupMemberRole } from '../../../sdk/system/levels';
import { PeerDeviceConsts } from '../../../sdk/util/peer-device-consts';
import { pausingEvery } from '../../../sdk/util/timers';
import { judgesOf } from './heard-since';
import type { SignedVersion } from './membership-versions';
import { historyAmong } from './memberships';
import { type Renewer, SIGNED_IN_A_TURN } from './renewer';

const { Admin, None } = GroupMemberRole;

/** Somebody who was an Admin for some time. */
interface FormerAdmin {
  readonly role: GroupMemberRole;
  readonly since: number;
  /** Whether they had been removed before that time. */
  readonly wasOut: boolean;
  readonly removal: SignedVersion;
}

/**
 * Whoever removes an Admin signs first for what that Admin has decided, as far as they have heard of it. What the Admin
 * had taken from others, of which they had yet to hear, would fall: whoever was removed would be back. A device that had
 * it before that Admin's own removal signs for it. Answers whether that is all, and nothing has to wait.
 *
 * The Admin may have been removed even earlier, so it waits for everybody who may know of that.
 */
export async function renewFallenWords(renewer: Renewer): Promise<boolean> {
  const { context, members, ownRole } = renewer;
  const words = findFallenWords(renewer);
  if (words.length === 0) return true;
  const judges = await judgesOf(context, words);
  const ready = words.filter((word) => judges.areAllHeardSince(word));
  const pause = pausingEvery(SIGNED_IN_A_TURN);
  for (const word of ready) {
    const { deleted, role, userId } = word;
    await pause();
    await context.exclusively(async () => {
      const member = await membershipOf(context.dataContext, userId);
      if (!member || isOver(member) || member.role <= role || member.role > ownRole) return;
      // After what the word of a leaver is replaced with for the time being.
      const writtenAt = timeOfTakingBack({ signedAt: timeOfTakingBack(word) });
      await members.renewWord(member, { role, deleted }, writtenAt);
    });
  }
  return ready.length === words.length;
}

function findFallenWords(renewer: Renewer): SignedVersion[] {
  const { authority, context, known, leaders } = renewer;
  const { log } = context.store;
  const formerAdmins = findFormerAdmins(renewer);
  if (formerAdmins.size === 0) return [];
  return [...known.byUserId].flatMap(([userId, versions]) => {
    const words = versions.filter(({ signingKey }) => formerAdmins.has(signingKey));
    if (words.length === 0) return [];
    const history = historyAmong(known.historyOf(userId), authority);
    const standing = countedVersions(history, leaders).at(-1);
    if (!standing || isOver(standing)) return [];
    const isFallen = (word: SignedVersion) => {
      const { role, since, removal, wasOut } = formerAdmins.get(word.signingKey)!;
      const cameAt = log.appliedAtOf(word.changeId);
      // Another role is dated like the grant that it changes, so it may be from when they were out themselves.
      const isSaidSince = isOver(word) ? word.signedAt > since : !wasOut;
      const isLater = word.signedAt > standing.signedAt || isRenewalOf(word, standing);
      const isSeenSince = log.appliedAtOf(standing.changeId) > log.appliedAtOf(removal.changeId);
      return (
        isLater &&
        !isSeenSince &&
        word.role < standing.role &&
        role >= standing.role &&
        isSaidSince &&
        cameAt + PeerDeviceConsts.CHANGE_TIMESTAMP_TOLERANCE_MS < removal.signedAt
      );
    };
    const isDecision = (word: SignedVersion) =>
      !isEndOfInvite(word) && !versions.some((earlier) => isSignedByProgramAfter(earlier, word));
    return words.filter((word) => isDecision(word) && isFallen(word)).slice(-1);
  });
}

/** By the key for which they had the role. */
function findFormerAdmins({ authority, known, leaders }: Renewer): Map<string, FormerAdmin> {
  const formerAdmins = new Map<string, FormerAdmin>();
  for (const userId of known.userIdsOfFormerAdmins) {
    const counted = countedVersions(historyAmong(known.historyOf(userId), authority), leaders);
    const heldAt = counted.findLastIndex(
      (said, at) => !isOver(said) && isOver(counted[at + 1] ?? said),
    );
    const [held, removal] = counted.slice(heldAt);
    // Whoever has let them in again may have replaced the removal, so that nothing tells when it was.
    if (!held?.key || !removal || held.role < Admin) continue;
    if ((leaders.get(held.key) ?? None) >= Admin) continue;
    // Several can have one key.
    const other = formerAdmins.get(held.key);
    if (other && other.removal.signedAt < removal.signedAt) continue;
    const wasOut = isAfterRemoval(held);
    formerAdmins.set(held.key, { role: held.role, since: held.signedAt, wasOut, removal });
  }
  return formerAdmins;
}
