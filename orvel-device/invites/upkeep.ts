import { derivePublicBoxKey } from '../../sdk/crypto/keys';
import { INVITE_HISTORY_RETENTION_MS } from '../../sdk/data/invites';
import { type InviteContext, partiesOf } from './invite-context';
import { isOverdue } from './invite-rows';
import { admit, roleOf, withdrawGrant } from './membership';

/** Ends the invites whose time is over, and forgets old history. */
export async function tidyInvites(context: InviteContext): Promise<void> {
  const { rows } = context;
  const due = await rows.table.list({ status: 'pending', expiresAt: { $lte: new Date() } });
  for (const { inviteId } of due) {
    await rows
      .inTurn(() => expire(context, inviteId))
      .catch((error) => console.error(`[invites] could not end invite ${inviteId}`, error));
  }
  const cutOff = new Date(Date.now() - INVITE_HISTORY_RETENTION_MS);
  for (const row of await rows.table.list({ resolvedAt: { $lt: cutOff } })) {
    await rows.table.delete(row);
  }
}

async function expire(context: InviteContext, inviteId: string): Promise<void> {
  const { rows } = context;
  const row = await rows.table.get(inviteId);
  if (row?.status !== 'pending' || !isOverdue(row)) return;
  const hasGranted = row.direction === 'out' && row.mode === 'direct';
  try {
    if (hasGranted) await withdrawGrant(context, row, 'expired');
  } finally {
    await rows.resolve(row, 'expired');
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
