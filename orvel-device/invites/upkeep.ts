import { derivePublicBoxKey } from '../../sdk/crypto/keys';
import { INVITE_HISTORY_RETENTION_MS } from '../../sdk/data/invites';
import { hasLostKey } from './contacts';
import { type InviteContext, partiesOf } from './invite-context';
import { isOverdue } from './invite-rows';
import { admit, roleOf, withdrawGrant } from './membership';

const KEY_IS_LOST =
  'This person has recovered their account with a new key since. It takes a new invite.';

/** Ends the invites whose time is over, and those that nobody can answer, and forgets old history. */
export async function tidyInvites(context: InviteContext): Promise<void> {
  const { userContext, rows } = context;
  const end = (inviteId: string, note?: string) =>
    rows
      .inTurn(() => expire(context, inviteId, note))
      .catch((error) => console.error(`[invites] could not end invite ${inviteId}`, error));
  const due = await rows.table.list({ status: 'pending', expiresAt: { $lte: new Date() } });
  for (const { inviteId } of due) await end(inviteId);
  for (const { inviteId, counterpart } of await rows.table.list({ status: 'pending' })) {
    const isForLostKey =
      counterpart && (await hasLostKey(userContext.userDataContext, counterpart));
    if (isForLostKey) await end(inviteId, KEY_IS_LOST);
  }
  const cutOff = new Date(Date.now() - INVITE_HISTORY_RETENTION_MS);
  for (const row of await rows.table.list({ resolvedAt: { $lt: cutOff } })) {
    await rows.table.delete(row);
  }
}

/** With a note that tells why, before its time. */
async function expire(context: InviteContext, inviteId: string, note?: string): Promise<void> {
  const { rows } = context;
  const row = await rows.get(inviteId);
  if (row?.status !== 'pending' || !(note || isOverdue(row))) return;
  const hasGranted = row.direction === 'out' && row.mode === 'direct';
  try {
    if (hasGranted) await withdrawGrant(context, row, 'expired');
  } finally {
    await rows.resolve(row, 'expired', { note });
  }
}

/**
 * Sends the direct invites again that the user's earlier keys have signed: whoever has heard of the present one
 * takes nothing else. Once a start is enough, since every device starts anew under a new key.
 */
export async function renewInvites(context: InviteContext): Promise<void> {
  const { userContext, rows } = context;
  const { keySuccession = [] } = (await userContext.getMe()) ?? {};
  const earlierBoxKeys = keySuccession.map(({ publicKey }) => derivePublicBoxKey(publicKey));
  const offers = await rows.table.list({ direction: 'out', mode: 'direct', status: 'pending' });
  for (const { inviteId, payload } of offers) {
    const sealedBy = payload?.fromPublicKey;
    const isOutdated = sealedBy !== undefined && earlierBoxKeys.includes(sealedBy);
    if (!isOutdated) continue;
    await rows
      .inTurn(() => renew(context, inviteId))
      .catch((error) => console.error(`[invites] could not renew invite ${inviteId}`, error));
  }
}

async function renew(context: InviteContext, inviteId: string): Promise<void> {
  const { userContext, rows } = context;
  const row = await rows.get(inviteId);
  if (row?.status !== 'pending' || !row.groupId || row.role === undefined) return;
  const { groupId, role } = row;
  const { counterpart: joiner, nonce: inviteNonce } = partiesOf(row);
  const isStillInvited = await roleOf(userContext, groupId, joiner);
  if (isStillInvited) {
    await rows.change(row, await admit(context, { groupId, role, joiner, inviteNonce }));
  }
}
