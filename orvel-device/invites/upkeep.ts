import { INVITE_HISTORY_RETENTION_MS } from '../../sdk/data/invites';
import type { InviteContext } from './invite-context';
import { isOverdue } from './invite-rows';
import { withdrawGrant } from './membership';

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
