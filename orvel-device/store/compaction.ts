import { nextTurn } from '../../sdk/util/timers';
import { HELD } from './change-log';
import type { TrackedStore } from './tracked-store';

const KEPT_HISTORY_MS = 14 * 24 * 3_600_000;
const DELETES_AT_ONCE = 150;

/** Active changes and deletes stay whatever the cut-off: without them the store could not sync. */
export async function compactDatabase(
  store: TrackedStore,
  beforeTimestamp = store.now() - KEPT_HISTORY_MS,
): Promise<void> {
  await deleteSupersededChanges(store, beforeTimestamp);
  await releaseFreeSpace(store);
}

export async function deleteSupersededChanges(store: TrackedStore, before = HELD): Promise<void> {
  for (const tableName of store.log.tableNames()) {
    await deleteChangesWhere(store, 'tableName = ? AND supersededAt < ?', [
      tableName,
      Math.min(before, HELD),
    ]);
  }
}

/** In pieces, so that the host stays responsive however many there are. */
export async function deleteChangesWhere(
  { db }: TrackedStore,
  condition: string,
  params: unknown[],
): Promise<void> {
  const sql = `DELETE FROM ChangeTrackingV2 WHERE changeId IN
    (SELECT changeId FROM ChangeTrackingV2 WHERE ${condition} LIMIT ${DELETES_AT_ONCE})`;
  while ((await db.exec(sql, params)).changes === DELETES_AT_ONCE) await nextTurn();
}

export async function releaseFreeSpace({ db }: Pick<TrackedStore, 'db'>): Promise<void> {
  await db.vacuum?.();
}
