import { INVITE_HISTORY_RETENTION_MS } from '../../sdk/data/invites';
import { UNASKED } from '../../sdk/orm/unasked';
import type { InviteRows } from './invite-rows';

/** How long an answer looks for a way to somebody who is away, perhaps for a summer. */
const UNDELIVERED_RETENTION_MS = 12 * INVITE_HISTORY_RETENTION_MS;

/** Lists the invites whose time is over as expired, and forgets old history. That takes nobody's role away. */
export async function tidyInvites(rows: InviteRows): Promise<void> {
  const now = Date.now();
  const isDue = { status: 'pending', expiresAt: { $lte: new Date(now) } } as const;
  for (const row of await rows.table.list(isDue)) await rows.resolve(row, 'expired', {}, UNASKED);
  const before = (ageMs: number) => ({ $lt: new Date(now - ageMs) });
  const isOver = {
    $or: [
      { resolvedAt: before(INVITE_HISTORY_RETENTION_MS), deliveryState: { $ne: 'queued' } },
      { resolvedAt: before(UNDELIVERED_RETENTION_MS) },
    ],
  } as const;
  for (const row of await rows.table.list(isOver)) await rows.table.delete(row, UNASKED);
}
