import type { DataContext } from '../../sdk/context/data-context';
import { GroupMembers, groupMembersTableName } from '../../sdk/data/groups/members';
import { Invites } from '../../sdk/data/invites';
import { isPlainObject } from '../../sdk/util/plain-object';
import { nextTurn } from '../../sdk/util/timers';
import { textToValue } from '../store/change';
import { trackedRowsOf } from '../store/past-versions';

const CHANGES_AT_ONCE = 500;

const NEXT_CHANGES = `SELECT appliedAt, tableName, transactionId IS NOT NULL AS isOwn, iif(
    path = '/' AND (tableName = '${groupMembersTableName}'
      OR (transactionId IS NULL AND instr(value, $publicKey) > 0)), value, NULL) AS value
  FROM ChangeTrackingV2 WHERE appliedAt > $appliedAt ORDER BY appliedAt LIMIT ${CHANGES_AT_ONCE}`;

const INVITES_BROUGHT = `SELECT DISTINCT recordId FROM ChangeTrackingV2
  WHERE tableName = 'Invites' AND transactionId IS NULL AND appliedAt > ?`;

interface AppliedChange {
  readonly appliedAt: number;
  readonly tableName: string;
  readonly isOwn: number;
  readonly value: string | null;
}

/**
 * The signatures of a replaced key that others have brought here since. They may be a thief's, so only the device on which
 * such a row was written signs it anew.
 */
export async function signaturesBroughtSince(
  group: DataContext,
  publicKey: string,
  replacedAt: number,
): Promise<Set<string>> {
  const signatures = new Set<string>();
  const store = (await trackedRowsOf(GroupMembers(group)))?.store;
  const guests = await guestsByBroughtLinks(group, replacedAt);
  let appliedAt = replacedAt;
  while (store && appliedAt < Number.POSITIVE_INFINITY) {
    const changes = store.db.allSync<AppliedChange>(NEXT_CHANGES, { appliedAt, publicKey });
    for (const { isOwn, tableName, value } of changes) {
      const row = textToValue(value);
      if (!isPlainObject(row) || typeof row.signature !== 'string') continue;
      const isByLink = tableName === groupMembersTableName && guests.has(String(row.userId));
      if (!isOwn || isByLink) signatures.add(row.signature);
    }
    appliedAt = changes.at(-1)?.appliedAt ?? Number.POSITIVE_INFINITY;
    await nextTurn();
  }
  return signatures;
}

/** Whom this device has let in without asking, by a link that the thief may have made. */
async function guestsByBroughtLinks(group: DataContext, since: number): Promise<Set<string>> {
  const personal = group.userContext.userDataContext;
  const broughtIds = await invitesBroughtSince(personal, since);
  const terms = { groupId: group.dataContextId, direction: 'in', mode: 'open' } as const;
  const guests = await Invites(personal).list({ ...terms, status: 'accepted' });
  return new Set(
    guests
      .filter(({ parentInviteId = '' }) => broughtIds.has(parentInviteId))
      .flatMap(({ counterpart }) => counterpart?.userId ?? []),
  );
}

/** The ids of the invites that others have written, or changed, on this device. */
export async function invitesBroughtSince(
  personal: DataContext,
  since: number,
): Promise<Set<string>> {
  const store = (await trackedRowsOf(Invites(personal)))?.store;
  const brought = store?.db.allSync<{ recordId: string }>(INVITES_BROUGHT, [since]) ?? [];
  return new Set(brought.map(({ recordId }) => recordId));
}
