import { addSignatureToObject } from '../../sdk/crypto/signatures';
import { type GroupMember, GroupMembers } from '../../sdk/data/groups/members';
import { isOver } from '../../sdk/data/groups/membership';
import type { Word } from '../../sdk/data/groups/membership-history';
import type { Invite } from '../../sdk/data/invites';
import {
  isByLink,
  timeOfCorrecting,
  timeOfKeepingGuest,
  timeOfLettingInAgain,
  timeOfLettingInForNow,
  timeOfTakingBack,
} from '../../sdk/data/signing/signed-after';
import { stampSignAndSave } from '../../sdk/data/signing/signed-save';
import { UNASKED } from '../../sdk/orm/unasked';
import { GroupMemberRole, mayGrant } from '../../sdk/system/levels';
import type { InviteContext } from './invite-context';
import { isDirectByUser } from './invite-rows';
import type { KnownMembership } from './known-membership';

// All devices of a user speak with one voice, so the end of an invite also covers what another of them had said before
// of the same person. Whichever device knows that says it again. A removal is dated after a grant, and so it stands.

/** Earlier versions have dated an invite when its row was written, so long after the grant at most. */
const SIGNED_BEFORE_MS = 350;
/** What is signed again comes at once after it. */
const SIGNED_AGAIN_MS = 20;

/**
 * Lets somebody in again who has accepted an invite of the user, though another device that had yet to hear of that has
 * ended it, or has invited them too, in vain.
 */
export async function letInAgain(
  context: InviteContext,
  known: KnownMembership,
  invites: readonly Invite[],
): Promise<boolean> {
  const { authority, givenBefore, history, isHere, own, standing } = known;
  if (!own || !isOver(own.version)) return false;
  const ownRole = authority.roles.get(own.signer) ?? GroupMemberRole.None;
  // Otherwise they may have come by what another Admin had given. And without any row nothing tells an invite that was
  // accepted from the others: this was judged while they were here.
  const isByUserAlone =
    isHere &&
    invites.length > 0 &&
    history.words.every(
      (word) =>
        word.signer === own.signer || word.meaning === 'change' || timeOf(word) < history.removedAt,
    );
  // Under a clock that was ahead. What they had given was dated anew, and they were not.
  const invitesAhead = invites.filter(({ createdAt }) => createdAt.getTime() > Date.now());
  const isAccepted = (grant: Word) => {
    if (grant.signer !== own.signer) return false;
    const ofGrant = invites.filter((invite) => isGrantOf(invite, grant));
    const answers = (ofGrant.length > 0 ? ofGrant : invitesAhead).map(({ status }) => status);
    if (answers.includes('accepted')) return true;
    // What another device has said at its end may never come here, so the grant would seem to be in force.
    const isRefused = answers.includes('revoked') || answers.includes('declined');
    // What an open link gives outlasts the invite, whose end has taken the place of the row on this device.
    const hasCome = isByUserAlone || isByLink(grant.version);
    return hasCome && history.isInForce(grant) && !isRefused;
  };
  const given = history.words.findLast(
    (word) =>
      timeOf(word) > history.removedAt &&
      word.grants.some(isAccepted) &&
      mayGrant(ownRole, word.version.role),
  );
  // What others have given since, or changed, is what the invite in vain has left.
  if (!given || (givenBefore && timeOf(givenBefore) >= timeOf(given))) return false;
  // With what its signer knew then: see `markedAsReturn`.
  const { deleted, publicKey, role } = given.version;
  const said = { publicKey, role, ...(deleted === false && { deleted }) };
  // What a link gives stands beside the end, and yields to what others have decided, also if this device has yet to hear it.
  if (!isByLink(given.version))
    await sayInstead(context, known, said, timeOfLettingInAgain(own.version));
  else if (own === standing)
    await sayInstead(context, known, said, timeOfTakingBack(given.version));
  return true;
}

/**
 * The same where only the rows of the invites tell of it, as the grant is on a device that may be off for long. Once that
 * is heard, it corrects the role, or removes the person again.
 */
export async function letInForNow(
  context: InviteContext,
  known: KnownMembership,
  others: readonly Invite[],
): Promise<void> {
  const { history, own } = known;
  const arrival = lastArrival(known, others);
  if (!arrival?.role || !own || !isOver(own.version)) return;
  const isReturn = history.removedAt > 0;
  await sayRole(context, known, arrival.role, isReturn, timeOfLettingInForNow(own.version));
}

/** Whether `letInForNow` has signed what the user has said last. */
export function isForNow({ version }: Word, invites: readonly Invite[]): boolean {
  if (isOver(version)) return false;
  return invites.some(({ createdAt }) => {
    const letInAt = timeOfLettingInForNow({ signedAt: createdAt.getTime() });
    return Math.abs((version.signedAt ?? 0) - letInAt) < SIGNED_AGAIN_MS;
  });
}

/** Says the role that the person has had since, if this device knows what they were given then. */
export async function correctRole(
  context: InviteContext,
  known: KnownMembership,
  { createdAt }: Invite,
  invites: readonly Invite[],
): Promise<void> {
  const { history, own } = known;
  if (!own) return;
  const inVain = invites.filter((invite) => invite.status !== 'accepted');
  const isOfArrival = (grant: Word) =>
    grant.signer === own.signer &&
    timeOf(grant) > createdAt.getTime() - SIGNED_BEFORE_MS &&
    !inVain.some((invite) => isGrantOf(invite, grant));
  const earlier = history.words.slice(0, history.words.indexOf(own));
  const given = earlier.findLast((word) => word.grants.some(isOfArrival));
  if (!given || given.version.role === own.version.role) return;
  const isReturn = own.version.deleted === false;
  await sayRole(context, known, given.version.role, isReturn, timeOfCorrecting(own.version));
}

/**
 * The last invite of the user that the person has accepted since any removal, as the rows tell. One that was made under a
 * clock that was ahead doesn't.
 */
export function lastArrival(
  { history, member: { publicKey } }: KnownMembership,
  invites: readonly Invite[],
): Invite | undefined {
  const isSinceRemoval = (time: number) => time > history.removedAt && time <= Date.now();
  return invites
    .filter(({ createdAt, status }) => status === 'accepted' && isSinceRemoval(+createdAt))
    .filter(({ counterpart }) => counterpart?.publicKey === publicKey)
    .sort((a, b) => +a.createdAt - +b.createdAt)
    .at(-1);
}

async function sayRole(
  context: InviteContext,
  known: KnownMembership,
  role: GroupMemberRole,
  isReturn: boolean,
  writtenAt: number,
): Promise<void> {
  const { authority, own } = known;
  if (!own || !mayGrant(authority.roles.get(own.signer) ?? GroupMemberRole.None, role)) return;
  const { publicKey } = own.version;
  const said = { publicKey, role, ...(isReturn && { deleted: false }) };
  await sayInstead(context, known, said, writtenAt);
}

/** In place of the user's last word. */
async function sayInstead(
  context: InviteContext,
  { group, history, member, own, standing }: KnownMembership,
  said: Pick<GroupMember, 'deleted' | 'publicKey' | 'role'>,
  writtenAt: number,
): Promise<void> {
  const members = GroupMembers(group);
  // What a link had given before a removal is only back because the end of an invite has taken the place of that.
  const isBackByLink = history.removedAt > 0 && isByLink(member);
  if (own && own !== standing && !isBackByLink) {
    await members.signBeneath(own.version, said, writtenAt);
    return;
  }
  const { deleted: _, ...ended } = member;
  const sign = (row: GroupMember) => addSignatureToObject(row, context.localDevice.keys.secretKey);
  await stampSignAndSave(members, sign, { ...ended, ...said }, { writtenAt }, member);
}

/** Removes somebody again whom another device has let in again without having heard of their removal. */
export async function removeAgain(
  { group, history, member, own, standing }: KnownMembership,
  invites: readonly Invite[],
): Promise<void> {
  const { removedAt, words } = history;
  if (!own || own !== standing || isOver(member) || !removedAt) return;
  const inVain = invites.filter((invite) => invite.status !== 'accepted');
  if (!inVain.some((invite) => isInPlaceOf(invite, own))) return;
  const others = words.filter((word) => word !== own && word.signer === own.signer);
  // Whoever let them in again had heard of a removal: of this one, unless they had been back before it.
  const wasBackBefore = others.some(
    (word) => word.version.deleted === false && timeOf(word) < removedAt,
  );
  if (member.deleted === false && !wasBackBefore) return;
  // What they had given under an earlier key may not count here. An open link decides on nobody.
  const isDecided = ({ mode, status }: Invite) => status === 'accepted' && mode !== 'open';
  const isLetInSince =
    invites.some((it) => isDecided(it) && timeOfLettingIn(it) > removedAt) ||
    others.some(
      (word) =>
        word.meaning === 'grant' &&
        timeOf(word) > removedAt &&
        !inVain.some((invite) => isGrantOf(invite, word)),
    );
  if (!isLetInSince) await GroupMembers(group).renewRemoval(member);
}

/**
 * Writes the user's last removal of a person to their invites, for the user's other devices. These never get it once an
 * invite has replaced it, and would take whoever had accepted an earlier one for a member.
 */
export async function noteRemoval(
  { rows }: InviteContext,
  { history, own }: KnownMembership,
  invites: readonly Invite[],
): Promise<void> {
  const removal = history.words.findLast(
    ({ meaning, signer }) => meaning === 'removal' && signer === own?.signer,
  );
  if (!removal) return;
  const removedAt = new Date(timeOf(removal));
  const isUntold = (invite?: Invite) => Number(invite?.removedAt ?? 0) < removedAt.getTime();
  for (const { inviteId } of invites.filter((it) => isDirectByUser(it) && isUntold(it))) {
    await rows.inTurn(async () => {
      const row = await rows.table.get(inviteId);
      if (row && isUntold(row)) await rows.change(row, { removedAt }, UNASKED);
    });
  }
}

/** A direct invite gives the role at once. Whoever was removed since may say yes to it all the same. */
export function timeOfLettingIn(invite: Invite): number {
  const { createdAt, resolvedAt = createdAt } = invite;
  return (isDirectByUser(invite) ? createdAt : resolvedAt).getTime();
}

/** Whether it is what that invite has given. Where a clock was wrong, nothing shows it. */
export function isGrantOf({ createdAt }: Invite, grant: Word): boolean {
  const signedAfterMs = timeOf(grant) - createdAt.getTime();
  return signedAfterMs > -SIGNED_BEFORE_MS && signedAfterMs < SIGNED_AGAIN_MS;
}

/** Whether the grant was signed by `letInAgain` after the end of that invite. */
export function isInPlaceOf({ createdAt }: Invite, grant: Word): boolean {
  const latest = timeOfLettingInAgain({ signedAt: createdAt.getTime() }) + SIGNED_AGAIN_MS;
  return timeOf(grant) >= createdAt.getTime() + SIGNED_AGAIN_MS && timeOf(grant) < latest;
}

/** Whether it was signed for a guest of another Admin, whom that invite had offered a role as well. */
export function isKeptBesides({ createdAt }: Invite, grant: Word): boolean {
  const keptAt = timeOfKeepingGuest({ signedAt: createdAt.getTime() });
  return Math.abs(timeOf(grant) - keptAt) < SIGNED_AGAIN_MS;
}

function timeOf({ version: { signedAt = 0 } }: Word): number {
  return signedAt;
}
