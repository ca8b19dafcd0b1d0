import { INVITE_HISTORY_RETENTION_MS } from '../../sdk/data/invites';
import { UNASKED } from '../../sdk/orm/unasked';
import type { InviteRows } from './invite-rows';

/** Lists the invites whose time is over as expired, and forgets old history. That takes nobody's role away. */
export async function tidyInvites(rows: InviteRows): Promise<void> {
  const now = Date.now();
  const isDue = { status: 'pending', expiresAt: { $lte: new Date(now) } } as const;
  for (const row of await rows.table.list(isDue)) await rows.resolve(row, 'expired', {}, UNASKED);
  const cutOff = new Date(now - INVITE_HISTORY_RETENTION_MS);
  for (const row of await rows.table.list({ resolvedAt: { $lt: cutOff } })) {
    await rows.table.delete(row, UNASKED);
  }
}
