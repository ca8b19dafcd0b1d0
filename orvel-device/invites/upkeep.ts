import { INVITE_HISTORY_RETENTION_MS } from '../../sdk/data/invites';
import { type InviteContext, partiesOf } from './invite-context';
import { isOverdue } from './invite-rows';
import { admit, roleOf, withdrawGrant } from './membership';

/** Ends the invites whose time is over, renews those under an earlier key, and forgets old history. */
export async function tidyInvites(context: InviteContext): Promise<void> {
  const { rows } = context;
  const due = await rows.table.list({ status: 'pending', expiresAt: { $lte: new Date() } });
  for (const { inviteId } of due) {
    await rows
      .inTurn(() => expire(context, inviteId))
      .catch((error) => console.error(`[invites] could not end invite ${inviteId}`, error));
  }
  const offers = await rows.table.list({ direction: 'out', mode: 'direct', status: 'pending' });
  for (const { inviteId, payload } of offers) {
    if (!payload || payload.fromPublicKey === context.localDevice.publicBoxKey) continue;
    await rows
      .inTurn(() => renew(context, inviteId))
      .catch((error) => console.error(`[invites] could not renew invite ${inviteId}`, error));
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

/** Whoever has heard of our new key takes nothing that comes under the earlier one. */
async function renew(context: InviteContext, inviteId: string): Promise<void> {
  const { userContext, rows } = context;
  const row = await rows.table.get(inviteId);
  if (row?.status !== 'pending' || !row.groupId || row.role === undefined) return;
  const { groupId, role } = row;
  const { counterpart: joiner, nonce: inviteNonce } = partiesOf(row);
  const isStillInvited = await roleOf(userContext, groupId, joiner);
  if (isStillInvited) {
    await rows.change(row, await admit(context, { groupId, role, joiner, inviteNonce }));
  }
}
