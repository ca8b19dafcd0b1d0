import type { DataContext } from '../../sdk/context/data-context';
import { recordIdOf } from '../../sdk/orm/record-id';
import type { Row, TableWriteCheck } from '../../sdk/orm/types';
import { deepEqual } from '../../sdk/util/deep-equal';
import { nextTurn } from '../../sdk/util/timers';
import { foldIfPossible, wholeRowOf } from './active-set';
import type { Commit } from './commit';
import { deleteSupersededChanges } from './compaction';
import { recordFields, recordWholeRow } from './local-writes';
import { tryRowWrite } from './row-failure';
import { authorTimeFromRow, isWrittenWhole, type NamedTable, staysOnDevice } from './table-kinds';
import type { RecordState, TrackedRows } from './tracked-rows';
import { openIfBuildable, openTrackedStore, unsyncedTableNames } from './tracked-tables';

const RECORDS_AT_ONCE = 500;

/**
 * Drops the history, makes rows and changes agree again, and reads every device anew. Changes that
 * match their row are kept: with fresh stamps, this device's stale rows would win everywhere.
 */
export async function resetChangeTracking(
  dataContext: DataContext,
  checkOf: (table: NamedTable) => TableWriteCheck | undefined,
): Promise<void> {
  const store = await openTrackedStore(dataContext);
  const stored = await store.db.all<{ name: string }>(
    "SELECT name FROM sqlite_master WHERE type = 'table'",
  );
  const unsynced = unsyncedTableNames(dataContext, store);
  for (const name of new Set([...stored.map(({ name }) => name), ...store.log.tableNames()])) {
    const tracked = unsynced.has(name) ? undefined : await openIfBuildable(dataContext, name);
    if (!tracked) continue;
    const { rows } = tracked.source;
    for (const recordIds of store.log.recordIdPages(name, RECORDS_AT_ONCE)) {
      const altered = store.commit((commit) =>
        recordIds.map((id) => rows.readRecord(id)).filter((record) => !reconcile(commit, record)),
      );
      for (const record of altered) await settleAlteredRow(record, checkOf(rows), dataContext);
      await nextTurn();
    }
    await recordUntrackedRows(rows);
  }
  await deleteSupersededChanges(store);
  store.checkpoints.clear();
}

/** False for a row that differs from its changes and can only be recorded whole. */
function reconcile(commit: Commit, record: RecordState): boolean {
  const { rows, tableName, recordId, stored, active } = record;
  const isQueued = rows.store.recoveryQueue.findRecordSync(tableName, recordId) !== undefined;
  if (isQueued || staysOnDevice(tableName, stored)) return true;
  if (wholeRowOf(active)?.op === 'delete') commit.deleteRow(record);
  const folded = foldIfPossible(rows.withoutMisfits(active));
  if (!folded) return true;
  if (!stored) {
    // A missing row is brought back, never turned into a delete.
    tryRowWrite(() => commit.writeFoldedRow(record, folded));
    return true;
  }
  const names = rows.strayFields(stored, folded).map(({ name }) => name);
  // Changes that this version cannot write are no reason to overrule them with the old row.
  if (names.length === 0 || !rows.schema.safeParse(folded).success) return true;
  if (isWrittenWhole(rows)) return false;
  recordFields(commit, record, stored, names);
  return true;
}

/** The stored row counts when other devices would take it; otherwise its changes do. */
async function settleAlteredRow(
  record: RecordState,
  check: TableWriteCheck | undefined,
  dataContext: DataContext,
): Promise<void> {
  const { rows, recordId, stored, active } = record;
  const folded = foldIfPossible(rows.withoutMisfits(active));
  if (!stored || !folded) return;
  const timeFromRow = authorTimeFromRow(rows, stored, rows.store.groupId !== undefined);
  const isOutdated =
    timeFromRow !== undefined && timeFromRow < (wholeRowOf(active)?.createdAt ?? 0);
  const passes = (row: Row) =>
    check?.(folded, row, { dataContext, recordId }).then(
      () => true,
      () => false,
    ) ?? true;
  const isKept = !isOutdated && (await passes({ ...stored }));
  rows.store.commit((commit) => {
    const current = rows.readRecord(recordId);
    if (!deepEqual([current.stored, current.active], [stored, active])) return;
    if (isKept) recordWholeRow(commit, current, stored, timeFromRow, {});
    else tryRowWrite(() => commit.writeFoldedRow(current, folded));
  });
}

/** Rows that were put in below the tracking layer, as those of a group share are. */
async function recordUntrackedRows(rows: TrackedRows): Promise<void> {
  const recordIds: string[] = [];
  const flush = () =>
    rows.store.commit((commit) => {
      for (const id of recordIds.splice(0)) recordIfUntracked(commit, rows.readRecord(id));
    });
  for await (const row of rows.cursor()) {
    if (recordIds.push(recordIdOf(row, rows.primaryKeyName)) < RECORDS_AT_ONCE) continue;
    flush();
    await nextTurn();
  }
  flush();
}

function recordIfUntracked(commit: Commit, record: RecordState): void {
  const { rows, tableName, stored, active, held } = record;
  if (!stored || staysOnDevice(tableName, stored) || active.length + held.length > 0) return;
  const timeFromRow = authorTimeFromRow(rows, stored, rows.store.groupId !== undefined);
  recordWholeRow(commit, record, stored, timeFromRow, { weakInsert: true });
}
