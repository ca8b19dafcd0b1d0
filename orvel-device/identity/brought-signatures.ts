import type { DataContext } from '../../sdk/context/data-context';
import { GroupMembers } from '../../sdk/data/groups/members';
import { isPlainObject } from '../../sdk/util/plain-object';
import { nextTurn } from '../../sdk/util/timers';
import { textToValue } from '../store/change';
import { trackedStoreOf } from '../store/past-versions';

const CHANGES_AT_ONCE = 500;

const NEXT_CHANGES = `SELECT appliedAt, iif(
    transactionId IS NULL AND path = '/' AND instr(value, $publicKey) > 0, value, NULL) AS value
  FROM ChangeTrackingV2 WHERE appliedAt > $appliedAt ORDER BY appliedAt LIMIT ${CHANGES_AT_ONCE}`;

/**
 * Of the rows that a key has signed, those that others have brought here since it was replaced. A thief who has that
 * key can give them to whoever has not heard of the new one, so nobody signs them anew but the device of the user on
 * which they were written.
 */
export async function signaturesBroughtSince(
  group: DataContext,
  publicKey: string,
  replacedAt: number,
): Promise<Set<string>> {
  const signatures = new Set<string>();
  const store = await trackedStoreOf(GroupMembers(group));
  let appliedAt = replacedAt;
  while (store && appliedAt < Number.POSITIVE_INFINITY) {
    const changes = store.db.allSync<{ appliedAt: number; value: string | null }>(NEXT_CHANGES, {
      appliedAt,
      publicKey,
    });
    for (const { value } of changes) {
      const row = textToValue(value);
      if (isPlainObject(row) && typeof row.signature === 'string') signatures.add(row.signature);
    }
    appliedAt = changes.at(-1)?.appliedAt ?? Number.POSITIVE_INFINITY;
    await nextTurn();
  }
  return signatures;
}
