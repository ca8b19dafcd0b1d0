import { hasCome } from '../../sdk/data/groups/has-come';
import { GroupMembers, membershipOf } from '../../sdk/data/groups/members';
import { decisionOf } from '../../sdk/data/groups/signed-membership';
import { INVITE_HISTORY_RETENTION_MS, type Invite } from '../../sdk/data/invites';
import { UNASKED } from '../../sdk/orm/unasked';
import { hasLostKey } from './contacts';
import type { InviteContext } from './invite-context';
import { isDirectByUser, isOverdue } from './invite-rows';
import { findOwnGroup } from './membership';
import { takeBack, takeBackApproval } from './taking-back';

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
  const { userContext, rows } = context;
  const end = (inviteId: string, note?: string) =>
    attempt(context, `end invite ${inviteId}`, () => expire(context, inviteId, note));
  const due = await rows.table.list({ status: 'pending', expiresAt: { $lte: new Date() } });
  for (const { inviteId } of due) await end(inviteId);
  for (const { inviteId, counterpart } of await rows.table.list({ status: 'pending' })) {
    const isForLostKey =
      counterpart && (await hasLostKey(userContext.userDataContext, counterpart));
    if (isForLostKey) await end(inviteId, KEY_IS_LOST);
  }
  // Another of the user's devices may have approved a request before it heard that they had denied it since.
  const refused = { direction: 'in', status: { $in: ['declined', 'revoked'] } } as const;
  for (const request of await rows.table.list({ ...refused, parentInviteId: { $exists: true } })) {
    await attempt(context, `refuse ${request.inviteId}`, () => takeBackApproval(context, request));
  }
  const cutOff = new Date(Date.now() - INVITE_HISTORY_RETENTION_MS);
  for (const row of await rows.table.list({ resolvedAt: { $lt: cutOff } })) {
    await rows.table.delete(row, UNASKED);
  }
}

/**
 * Whether the person has come, and by nothing else, or has another role since. Then they stay, though nobody has heard a
 * yes.
 */
async function isInByIt(
  { userContext }: InviteContext,
  { counterpart, groupId = '', nonce = '' }: Invite,
): Promise<boolean> {
  const group = userContext.getDataContext(groupId);
  const { userId = '' } = counterpart ?? {};
  if (!(await hasCome(group, userId))) return false;
  const { change, inviteId } = decisionOf((await membershipOf(group, userId)) ?? {});
  if (inviteId === nonce && change > 0) return true;
  return !(await GroupMembers(group).isInBeside({ groupId, userId }, nonce));
}

/** With a note that tells why, before its time. */
async function expire(context: InviteContext, inviteId: string, note?: string): Promise<void> {
  const { reads, rows, userContext } = context;
  const row = await rows.get(inviteId);
  if (row?.status !== 'pending' || !(note || isOverdue(row))) return;
  const { counterpart, expiresAt, groupId = '' } = row;
  const isGiven = isDirectByUser(row) && counterpart && (await findOwnGroup(userContext, groupId));
  // They may have accepted, and another of the user's devices may know of it, or the group.
  const wereRead = () => reads.wereRead([userContext.userId, groupId], expiresAt.getTime());
  if (isGiven && !note && !(await wereRead())) return;
  try {
    if (isGiven && !(await isInByIt(context, row))) await takeBack(context, row);
  } finally {
    // Another of the user's devices may have answered it in time.
    await rows.resolve(row, 'expired', { note }, UNASKED);
  }
}
