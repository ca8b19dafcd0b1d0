import { type GroupAuthority, getGroupAuthority } from '../../sdk/data/authority/authority';
import { hasCome } from '../../sdk/data/groups/has-come';
import { type GroupMember, membershipOf } from '../../sdk/data/groups/members';
import { hasLeft, isOver, isRemoval } from '../../sdk/data/groups/membership';
import { INVITE_HISTORY_RETENTION_MS, type Invite } from '../../sdk/data/invites';
import { isSignedByUser } from '../../sdk/data/users/signing';
import { ORVEL_INVITE_VERSION } from '../../sdk/invites/shapes';
import { UNASKED } from '../../sdk/orm/unasked';
import { GroupMemberRole } from '../../sdk/system/levels';
import { groupBy } from '../../sdk/util/group-by';
import { isRevoked } from './answering';
import { hasLostKey } from './contacts';
import { declineOf, type InviteContext } from './invite-context';
import { inviteIdOf, isDirectByUser, isOverdue } from './invite-rows';
import { revokeAndTell } from './issuing';
import { wasReadFromSince } from './known-membership';
import { timeOfSigning } from './lost-roles';
import { ASK_ANOTHER_ADMIN, findOwnGroup, isFormerAdmin, roleOf } from './membership';
import {
  applyMessage,
  approveIfOpen,
  isUnanswered,
  openMessage,
  recogniseSender,
  UNANSWERED,
} from './receiving';
import { settleEndedInvites, withdrawGrant } from './taking-back';

const DAY_MS = 86_400_000;
const KEY_IS_LOST =
  'This person has recovered their account with a new key since. It takes a new invite.';

/** Where it fails, the other invites are still looked after. */
export async function attempt(
  { rows }: InviteContext,
  what: string,
  act: () => Promise<void>,
): Promise<void> {
  await rows.inTurn(act).catch((error) => console.error(`[invites] could not ${what}`, error));
}

/** Ends the invites whose time is over, and those that nobody can answer, and forgets old history. */
export async function tidyInvites(context: InviteContext): Promise<void> {
  const { heard, userContext, rows } = context;
  const end = (inviteId: string, note?: string) =>
    attempt(context, `end invite ${inviteId}`, () => expire(context, inviteId, note));
  // A day before, so that the user's other devices, which may not have read from that person, hear of it in time.
  const expiresAt = { $lte: new Date(Date.now() + DAY_MS) };
  const given = { direction: 'out', mode: 'direct', status: 'pending', expiresAt } as const;
  for (const { inviteId } of await rows.table.list(given)) {
    await attempt(context, `keep the guest of ${inviteId}`, () => acceptIfHere(context, inviteId));
  }
  const due = await rows.table.list({ status: 'pending', expiresAt: { $lte: new Date() } });
  for (const { inviteId } of due) await end(inviteId);
  for (const { inviteId, counterpart } of await rows.table.list({ status: 'pending' })) {
    const isForLostKey =
      counterpart && (await hasLostKey(userContext.userDataContext, counterpart));
    if (isForLostKey) await end(inviteId, KEY_IS_LOST);
  }
  await revokeInvitesOfRemoved(context);
  await settleEndedInvites(context);
  await judgeGuestsAgain(context);
  const cutOff = new Date(Date.now() - INVITE_HISTORY_RETENTION_MS);
  const old = await rows.table.list({ resolvedAt: { $lt: cutOff } });
  // Another device of the user may have yet to hear how they ended, and would go by what it knew.
  const areKnownElsewhere =
    old.length > 0 && (await heard.has([userContext.userId], INVITE_HISTORY_RETENTION_MS));
  // What is left once an invite ends follows from the earlier ones of that person.
  const isRecent = { $or: [{ resolvedAt: { $exists: false } }, { resolvedAt: { $gte: cutOff } }] };
  const recent = areKnownElsewhere ? await rows.table.list(isRecent) : [];
  const stillTold = new Set(recent.map(membershipIn));
  for (const row of old) {
    const membership = membershipIn(row);
    if (await hasYetToCome(context, row)) await approveAgain(context, row);
    else if (areKnownElsewhere && !(membership && stillTold.has(membership)))
      await rows.table.delete(row, UNASKED);
  }
}

/** Whose membership of which group the invite is about, if of any. */
function membershipIn({ counterpart, groupId }: Invite): string | undefined {
  return groupId && counterpart && `${groupId}:${counterpart.userId}`;
}

/**
 * Whether the user has let the person in, who may have been away ever since. Until they come, only the row tells that
 * they have said yes.
 */
async function hasYetToCome(
  { userContext }: InviteContext,
  { status, groupId, counterpart }: Invite,
): Promise<boolean> {
  if (status !== 'accepted' || !groupId || !counterpart) return false;
  if (!(await roleOf(userContext, groupId, counterpart))) return false;
  return !(await hasCome(userContext.getDataContext(groupId), counterpart.userId));
}

/** The service has kept the approval for as long as a letter may wait. `expiresAt` tells for how long the next one may. */
async function approveAgain({ heard, rows, userContext }: InviteContext, row: Invite) {
  if (!row.payload || !isOverdue(row)) return;
  if (!(await heard.has([userContext.userId, row.groupId ?? '']))) return;
  const expiresAt = new Date(Date.now() + INVITE_HISTORY_RETENTION_MS);
  await rows.change(row, { deliveryState: 'queued', expiresAt }, UNASKED);
}

/**
 * Whoever was removed and invited again has the group back at once on their devices, and may never think of an answer. So
 * it counts as a yes if this device has read the group from one of these since, until they say no.
 */
async function acceptIfHere({ rows, userContext }: InviteContext, inviteId: string): Promise<void> {
  const row = await rows.get(inviteId);
  if (row?.status !== 'pending' || !row.groupId || !row.counterpart) return;
  const { counterpart, createdAt, groupId } = row;
  if (!(await roleOf(userContext, groupId, counterpart))) return;
  const isHere = await wasReadFromSince(userContext, groupId, counterpart.userId, createdAt);
  if (isHere) await rows.resolve(row, 'accepted', {}, UNASKED);
}

/** With a note that tells why, before its time. */
async function expire(context: InviteContext, inviteId: string, note?: string): Promise<void> {
  const { heard, rows, userContext } = context;
  const row = await rows.get(inviteId);
  if (row?.status !== 'pending' || !(note || isOverdue(row))) return;
  const hasGranted = isDirectByUser(row);
  if (hasGranted && !note) {
    // They may have joined by way of another device.
    const storeIds = [userContext.userId, row.groupId ?? ''];
    if (!(await heard.has(storeIds, Date.now() - row.expiresAt.getTime()))) return;
  }
  try {
    if (hasGranted) await withdrawGrant(context, row, 'expired');
  } finally {
    // Another of the user's devices may have answered it in time.
    await rows.resolve(row, 'expired', { note }, UNASKED);
  }
}

/**
 * Revokes the invites of people whom the user has removed before they have answered, or they would say yes only to read
 * that they are out. With a membership, it looks only at those of that person to that group. Those whom another Admin has
 * removed may be back once others are heard, and could not get their invite back.
 *
 * The same goes for whomever the user alone had let in, once they leave.
 */
export async function revokeInvitesOfRemoved(
  context: InviteContext,
  member?: Pick<GroupMember, 'groupId' | 'userId'>,
): Promise<void> {
  const { rows, userContext } = context;
  const waiting = { direction: 'out', mode: 'direct', status: 'pending' } as const;
  const invites = await rows.table.list({ ...waiting, ...(member && { groupId: member.groupId }) });
  for (const { inviteId, counterpart } of invites) {
    if (member && ![counterpart?.userId, userContext.userId].includes(member.userId)) continue;
    await attempt(context, `revoke invite ${inviteId}`, () => revokeIfRemoved(context, inviteId));
  }
}

async function revokeIfRemoved(context: InviteContext, inviteId: string): Promise<void> {
  const { rows, userContext } = context;
  const row = await rows.get(inviteId);
  if (row?.status !== 'pending' || !row.groupId || !row.counterpart) return;
  const { groupId, counterpart, createdAt } = row;
  if (!(await findOwnGroup(userContext, groupId))) return;
  if (await roleOf(userContext, groupId, counterpart)) return;
  const group = userContext.getDataContext(groupId);
  const own = await membershipOf(group, userContext.userId);
  if (own && hasLeft(own)) {
    await revokeAndTell(context, row, UNASKED);
    return;
  }
  const removal = await membershipOf(group, counterpart.userId);
  // Whoever is only blocked may be given a role before they answer.
  if (!removal?.deleted || !isRemoval(removal)) return;
  // The invite may have come from another device of the user before the role that it gave.
  if ((removal.signedAt ?? 0) <= createdAt.getTime()) return;
  if (isSignedByUser(removal, await userContext.getMe())) {
    await revokeAndTell(context, row, UNASKED);
  }
}

/** Those by an open link that a kill has kept from being decided as they came. */
export function decideOpenRequests(context: InviteContext): Promise<void> {
  return attemptRequests(context, 'decide', { mode: 'open' }, (request, link) =>
    approveIfOpen(context, request, link),
  );
}

/** What was judged again since anything was last written about the group's members. We look each minute. */
const judgedIds = new WeakMap<GroupAuthority, Set<string>>();

/**
 * An open link decides on nobody. So if this device has heard only since that somebody had been removed when they came by one,
 * or had a lower role, their request is judged again, as if it had known.
 */
async function judgeGuestsAgain(context: InviteContext): Promise<void> {
  const { rows, userContext } = context;
  const admitted = await rows.table.list({
    ...{ direction: 'in', mode: 'open', status: 'accepted' },
    grantedAt: { $exists: true },
  });
  for (const [groupId = '', requests] of groupBy(admitted, (request) => request.groupId)) {
    if (!(await findOwnGroup(userContext, groupId))) continue;
    const authority = await getGroupAuthority(userContext, groupId);
    const judged = judgedIds.get(authority) ?? new Set();
    judgedIds.set(authority, judged);
    const roleOfUser = (userId = '') => authority.roles.get(userId) ?? GroupMemberRole.None;
    if (roleOfUser(userContext.userId) < GroupMemberRole.Admin) continue;
    for (const { counterpart, inviteId, role = GroupMemberRole.None } of requests) {
      if (roleOfUser(counterpart?.userId) >= role || judged.has(inviteId)) continue;
      await attempt(context, `judge request ${inviteId}`, async () => {
        await judgeAgain(context, inviteId);
        judged.add(inviteId);
      });
    }
  }
}

async function judgeAgain(context: InviteContext, inviteId: string): Promise<void> {
  const { rows, userContext } = context;
  const request = await rows.get(inviteId);
  const link = request?.parentInviteId && (await rows.get(request.parentInviteId));
  if (!link || request.status !== 'accepted' || isOverdue(request)) return;
  if (await isRevoked(context, link)) return;
  const { counterpart, groupId = '', resolvedAt } = request;
  const group = userContext.getDataContext(groupId);
  const member = counterpart && (await membershipOf(group, counterpart.userId));
  if (!member) return;
  // A removal that was signed again since bears the date of the first. Another role bears that of the grant that it changes.
  const saidAt = isOver(member) ? (member.signedAt ?? 0) : await timeOfSigning(group, member);
  if (saidAt > Number(resolvedAt)) return;
  await approveIfOpen(context, await rows.change(request, UNANSWERED, UNASKED), link);
}

/** Whoever asks by a link of the user would wait for somebody who can let nobody in any more. */
export function declineForFormerAdmin(context: InviteContext): Promise<void> {
  return attemptRequests(context, 'decline', { type: 'group' }, async (request, link) => {
    if (!(await isFormerAdmin(context, link))) return;
    const answer = await declineOf(context, request, ASK_ANOTHER_ADMIN);
    const note = 'You are no Admin of this group any more. They are told to ask another one.';
    await context.rows.resolve(request, 'declined', { ...answer, note }, UNASKED);
  });
}

/** Those that wait by a link of the user. */
async function attemptRequests(
  context: InviteContext,
  what: string,
  terms: Partial<Pick<Invite, 'mode' | 'type'>>,
  act: (request: Invite, link: Invite) => Promise<unknown>,
): Promise<void> {
  const { rows } = context;
  const waiting = { ...terms, direction: 'in', status: 'pending' } as const;
  for (const { inviteId, parentInviteId } of await rows.table.list(waiting)) {
    if (!parentInviteId) continue; // a request of the user's own
    await attempt(context, `${what} request ${inviteId}`, async () => {
      const [request, link] = [await rows.get(inviteId), await rows.get(parentInviteId)];
      if (request?.status === 'pending' && link) await act(request, link);
    });
  }
}

/**
 * Joins by approvals that came before this device had heard of the request, which the user had made on another.
 * Each has looked like one more invite until then.
 */
export async function takeEarlyApprovals(context: InviteContext): Promise<void> {
  const { localDevice, rows } = context;
  const offers = await rows.table.list({ direction: 'in', mode: 'direct', status: 'pending' });
  for (const { inviteId, nonce, counterpart, payload } of offers) {
    if (!nonce || !counterpart || !payload) continue;
    const requestId = inviteIdOf.received(nonce, counterpart);
    const request = requestId === inviteId ? undefined : await rows.get(requestId);
    if (!request || !isUnanswered(request)) continue;
    const envelope = { v: ORVEL_INVITE_VERSION, to: localDevice.userId, box: payload };
    const approval = await openMessage(context, envelope)
      .then((received) => recogniseSender(context, received))
      .catch((error) => console.error(`[invites] could not read invite ${inviteId}`, error));
    if (!approval) continue;
    await attempt(context, `join by invite ${inviteId}`, async () => {
      await applyMessage(context, approval);
      await rows.table.delete(inviteId, UNASKED);
    });
  }
}
