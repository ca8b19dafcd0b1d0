import { nextTurn } from '../../sdk/util/timers';
import { HELD } from './change-log';
import { MEMBERS_TABLE, USERS_TABLE } from './table-kinds';
import type { TrackedStore } from './tracked-store';

const KEPT_HISTORY_MS = 14 * 24 * 3_600_000;
const DELETES_AT_ONCE = 150;

const publicKeyIn = (value: string) =>
  `iif(json_valid(${value}), ${value} ->> '$.publicKey', NULL)`;

/**
 * A removed package is put back from the last version of its row, which nothing else holds. What was said of a member
 * tells for how long others had let them in, also when we hear of those years later. The profile of a lost key names the
 * anchors that know whether a later one is the same person's.
 */
const IS_KEPT = `tableName = '${MEMBERS_TABLE}' OR tableName = 'Packages' AND recordId IN
  (SELECT recordId FROM ChangeTrackingV2
    WHERE tableName = 'Packages' AND supersededAt IS NULL AND op = 'delete')
  OR tableName = '${USERS_TABLE}' AND value IS NOT NULL AND ${publicKeyIn('value')} IS NOT
    (SELECT ${publicKeyIn('present.value')} FROM ChangeTrackingV2 AS present
      WHERE present.tableName = '${USERS_TABLE}' AND present.recordId = ChangeTrackingV2.recordId
        AND present.path = '/' AND present.supersededAt IS NULL)`;

/**
 * Finds superseded changes that other devices still have active, since what replaced them has not left this device. The
 * plus makes SQLite look among the record's changes, and not each time among all that are new.
 */
const STANDS_ELSEWHERE = `appliedAt <= ? AND EXISTS (SELECT 1 FROM ChangeTrackingV2 AS later
  WHERE later.tableName = ChangeTrackingV2.tableName AND later.recordId = ChangeTrackingV2.recordId
    AND later.supersededAt IS NULL AND +later.appliedAt > ?)`;

/** Runs one piece of the work, when it is its turn to write. */
type InTurn = <Result>(piece: () => Promise<Result>) => Promise<Result>;
const atOnce: InTurn = (piece) => piece();

/** Active changes and deletes stay whatever the cut-off: without them the store could not sync. */
export async function compactDatabase(
  store: TrackedStore,
  beforeTimestamp = store.now() - KEPT_HISTORY_MS,
): Promise<void> {
  await deleteSupersededChanges(store, { before: beforeTimestamp });
  await releaseFreeSpace(store);
}

/**
 * Deletes superseded changes after a while; the file keeps their space, and fills it again. What other devices still go
 * by stays too: its date may turn out to be far ahead, and then that of its successor here must lie above it.
 */
export async function deleteOldHistory(store: TrackedStore, inTurn: InTurn): Promise<void> {
  const before = store.now() - KEPT_HISTORY_MS;
  await deleteSupersededChanges(store, { before, inTurn, sharedUpTo: store.sharedUpTo });
}

export async function deleteSupersededChanges(
  store: TrackedStore,
  { before = HELD, inTurn = atOnce, sharedUpTo = Number.POSITIVE_INFINITY } = {},
): Promise<void> {
  // Devices that have read to the end of the log stand there. Without it they would begin anew.
  const end = store.log.latestAppliedAt();
  const condition = `tableName = ? AND supersededAt < ? AND appliedAt <> ? AND NOT (${IS_KEPT})
    AND NOT (${STANDS_ELSEWHERE})`;
  for (const tableName of store.log.tableNames()) {
    const params = [tableName, Math.min(before, HELD), end, sharedUpTo, sharedUpTo];
    await deleteChangesWhere(store, condition, params, inTurn);
  }
}

/** Deletes the changes in pieces, so that the host stays responsive however many there are. */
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
