import { recordIdOf } from '../../../sdk/orm/record-id';
import { quoteIdentifier } from '../../../sdk/orm/sql/quoting';
import { columnValue } from '../../../sdk/orm/sql/values';
import type { Row, UniqueConflictResolution } from '../../../sdk/orm/types';
import type { Commit } from '../../store/commit';
import { deleteRecord, saveRecord } from '../../store/local-writes';
import { tryRowWrite } from '../../store/row-failure';
import { staysOnDevice } from '../../store/table-kinds';
import type { RecordState, TrackedRows } from '../../store/tracked-rows';
import type { TrackedTable } from '../../store/tracked-tables';
import type { Verdict } from './check-changes';
import { acceptedRowOf, queueForRecovery } from './write-verdict';

/** A record whose held changes are acceptable, but make a row that breaks a unique index. */
interface Collision {
  readonly verdict: Verdict;
  readonly row: Row;
}

/** Settles the collisions that need no person's choice. Call it straight after the commit that found them. */
export function settleCollisions(tracked: TrackedTable, verdicts: readonly Verdict[]): void {
  const { rows } = tracked.source;
  const collisions = verdicts.map((verdict) => ({
    verdict,
    row: rows.declaredPartOf(acceptedRowOf(verdict) ?? {}),
  }));
  const exchanged = exchangeValues(rows, collisions);
  const rewrittenIds = new Set<string>();
  for (const collision of collisions) {
    const { recordId } = collision.verdict.record;
    // The verdict on a record that was written as another's rival is out of date.
    if (exchanged.includes(collision) || rewrittenIds.has(recordId)) continue;
    const [rival, ...others] = rivalsOf(rows, collision.row);
    if (!rival || others.length > 0) continue;
    if (resolve(tracked, collision, rival))
      rewrittenIds.add(recordIdOf(rival, rows.primaryKeyName));
  }
}

/** The other stored rows that hold one of `row`'s unique values. */
export function rivalsOf(rows: TrackedRows, row: Row): Row[] {
  const { metaData, columns, primaryKeyName, tableName, store } = rows;
  const key = quoteIdentifier(primaryKeyName);
  const ids = new Set<string>();
  for (const index of metaData.indexes?.filter(({ unique }) => unique) ?? []) {
    const names = index.fields.map((field) => (typeof field === 'string' ? field : field.name));
    const fields = columns.filter(({ name }) => names.includes(name));
    const tests = fields.map(({ name }) => `${quoteIdentifier(name)} = ?`).join(' AND ');
    const found = store.db.allSync(
      `SELECT ${key} FROM ${quoteIdentifier(tableName)} WHERE ${tests}`,
      fields.map((field) => columnValue(field, row[field.name])),
    );
    for (const rival of found) ids.add(recordIdOf(rival, primaryKeyName));
  }
  ids.delete(recordIdOf(row, primaryKeyName));
  return [...ids].map((id) => rows.getSync(id)).filter((rival) => rival !== undefined);
}

/** Rows that swapped their values block each other one at a time, and fit when written together. */
function exchangeValues(rows: TrackedRows, collisions: readonly Collision[]): readonly Collision[] {
  let moving = collisions;
  for (let count = Number.POSITIVE_INFINITY; moving.length < count; ) {
    count = moving.length;
    const ids = new Set(moving.map(({ verdict }) => verdict.record.recordId));
    const isMoving = (rival: Row) => ids.has(recordIdOf(rival, rows.primaryKeyName));
    moving = moving.filter(({ row }) => rivalsOf(rows, row).every(isMoving));
  }
  if (moving.length === 0) return moving;
  const failure = tryRowWrite(() =>
    rows.store.commit((commit) => {
      for (const { verdict } of moving) rows.deleteSync(verdict.record.recordId);
      for (const { verdict, row } of moving) {
        commit.reportRow(verdict.record, rows.insertSync(row));
        accept(commit, verdict);
      }
    }),
  );
  return failure ? [] : moving;
}

/** Answers whether anything was written. */
function resolve({ table, source }: TrackedTable, collision: Collision, rival: Row): boolean {
  const { rows } = source;
  const { verdict, row } = collision;
  if (staysOnDevice(rows.tableName, rival)) {
    // Passed on like a setting that shares the id of one of this device; ours stays.
    rows.store.commit((commit) => accept(commit, verdict));
    return true;
  }
  const other = rows.readRecord(recordIdOf(rival, rows.primaryKeyName));
  const resolution = table.resolveUniqueConflict(rival, row);
  if (!resolution) return false;
  const failure = tryRowWrite(() =>
    rows.store.commit((commit) => writeResolution(commit, collision, other, resolution)),
  );
  const { tableName, recordId } = verdict.record;
  const parkedReason = rows.store.recoveryQueue.findRecordSync(tableName, recordId)?.parkedReason;
  if (failure && parkedReason !== 'unresolvable') {
    const applyFailure = { error: failure.error, reason: 'unresolvable' } as const;
    rows.store.commit((commit) => queueForRecovery(commit, verdict.record, applyFailure));
  }
  return !failure;
}

/**
 * The winner gets a change of its own only when it was merged. Nobody has decided any of this, so it is dated
 * just after all that is known of the two: what somebody has chosen on another device since must stand.
 */
function writeResolution(
  commit: Commit,
  { verdict, row }: Collision,
  other: RecordState,
  { winner, loserId }: UniqueConflictResolution,
): void {
  const { record } = verdict;
  const { rows } = record;
  const [kept, lost] = loserId === other.recordId ? [record, other] : [other, record];
  if (loserId !== lost.recordId || recordIdOf(winner, rows.primaryKeyName) !== kept.recordId) {
    throw new Error(`The rule of ${rows.tableName} names neither of the two records`);
  }
  const known = [...record.active, ...verdict.accepted, ...other.active];
  const writtenAt = Math.max(...known.map(({ createdAt }) => createdAt)) + 1;
  deleteRecord(commit, lost, { writtenAt });
  const isMerged = rows.differingFields(winner, kept === record ? row : other.stored!).length > 0;
  const options = { writtenAt, saveAsSnapshot: true, restoreIfDeleted: true };
  if (isMerged) saveRecord(commit, kept, winner, options);
  else if (kept === record) {
    commit.writeFoldedRow(record, row);
    commit.activate(record, verdict.accepted);
  }
  commit.clearRecoveryEntry(record);
}

function accept(commit: Commit, { record, accepted }: Verdict): void {
  commit.activate(record, accepted);
  commit.clearRecoveryEntry(record);
}
