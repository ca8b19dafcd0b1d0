import { nextTurn } from '../../sdk/util/timers';
import { HELD } from './change-log';
import { MEMBERS_TABLE } from './table-kinds';
import type { TrackedStore } from './tracked-store';

const KEPT_HISTORY_MS = 14 * 24 * 3_600_000;
const DELETES_AT_ONCE = 150;

/**
 * A removed package is put back from the last version of its row, which nothing else holds. What was said of a member
 * tells for how long others had let them in, also when we hear of those years later.
 */
const IS_KEPT = `tableName = '${MEMBERS_TABLE}' OR tableName = 'Packages' AND recordId IN
  (SELECT recordId FROM ChangeTrackingV2
    WHERE tableName = 'Packages' AND supersededAt IS NULL AND op = 'delete')`;

/** Runs one piece of the work, when it is its turn to write. */
type InTurn = <Result>(piece: () => Promise<Result>) => Promise<Result>;
const atOnce: InTurn = (piece) => piece();

/** Active changes and deletes stay whatever the cut-off: without them the store could not sync. */
export async function compactDatabase(
  store: TrackedStore,
  beforeTimestamp = store.now() - KEPT_HISTORY_MS,
): Promise<void> {
  await deleteSupersededChanges(store, beforeTimestamp);
  await releaseFreeSpace(store);
}

/** The space stays with the file, which fills it again. */
export async function deleteOldHistory(store: TrackedStore, inTurn: InTurn): Promise<void> {
  await deleteSupersededChanges(store, store.now() - KEPT_HISTORY_MS, inTurn);
}

export async function deleteSupersededChanges(
  store: TrackedStore,
  before = HELD,
  inTurn = atOnce,
): Promise<void> {
  // Devices that have read to the end of the log stand there. Without it they would begin anew.
  const end = store.log.latestAppliedAt();
  const condition = `tableName = ? AND supersededAt < ? AND appliedAt <> ? AND NOT (${IS_KEPT})`;
  for (const tableName of store.log.tableNames()) {
    const params = [tableName, Math.min(before, HELD), end];
    await deleteChangesWhere(store, condition, params, inTurn);
  }
}

/** In pieces, so that the host stays responsive however many there are. */
export async function deleteChangesWhere(
  { db }: TrackedStore,
  condition: string,
  params: unknown[],
  inTurn = atOnce,
): Promise<void> {
  const sql = `DELETE FROM ChangeTrackingV2 WHERE changeId IN
    (SELECT changeId FROM ChangeTrackingV2 WHERE ${condition} LIMIT ${DELETES_AT_ONCE})`;
  const deletePiece = () => db.exec(sql, params);
  while ((await inTurn(deletePiece)).changes === DELETES_AT_ONCE) await nextTurn();
}

export async function releaseFreeSpace({ db }: Pick<TrackedStore, 'db'>): Promise<void> {
  await db.vacuum?.();
}
