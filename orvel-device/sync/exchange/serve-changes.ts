import { HELD } from '../../store/change-log';
import { unsyncedTableNames } from '../../store/tracked-tables';
import type { SyncContext } from '../context';
import { type OfferedChange, sizeOf } from './offered-change';
import { changesToBytes, type ListAnswer, type ListRequest, MAX_ANSWER_BYTES } from './protocol';

/** The longest value that is read with its change. Longer ones are read one by one, as far as they fit. */
const INLINE_BYTES = 4096;

const ACTIVE = 'FROM ChangeTrackingV2 WHERE supersededAt IS NULL';
const OFFER = `SELECT changeId, tableName, recordId, op, path, createdAt,
  iif(octet_length(value) <= ${INLINE_BYTES}, value, NULL) AS value,
  iif(octet_length(value) > ${INLINE_BYTES}, octet_length(value), NULL) AS valueBytes ${ACTIVE}`;
// The plus counts: SQLite compiles a statement anew each time a bare "LIMIT ?" is bound.
const IN_LOG_ORDER = 'AND appliedAt > ? ORDER BY appliedAt LIMIT +?';
// All ids come in one row: the driver takes longer over each row than SQLite takes to find it.
const IDS = `SELECT max(appliedAt) AS through, count(*) AS count,
  json_group_array(changeId) FILTER (WHERE tableName NOT IN (SELECT value FROM json_each(?))) AS ids
  FROM (SELECT changeId, tableName, appliedAt ${ACTIVE} ${IN_LOG_ORDER})`;
const WAITING_DELETES = `SELECT changeId, tableName FROM ChangeTrackingV2 AS held
  WHERE changeId IN (SELECT value FROM json_each(?)) AND op = 'delete' AND +supersededAt = ${HELD}
    AND NOT EXISTS (SELECT 1 ${ACTIVE} AND tableName = held.tableName AND recordId = held.recordId
      AND path = '/' AND op = 'set')`;

export type ServedPage = Omit<ListAnswer, 'changes'> & { changes?: Uint8Array };

/** The active changes that were applied here after `after`, in that order. */
export function listChanges(
  context: SyncContext,
  { after, limit, idsOnly }: ListRequest,
): ServedPage {
  const { db } = context.store;
  // A position that this store never gave is from before it was rebuilt, restored or copied.
  const isKnown = db.getSync('SELECT 1 FROM ChangeTrackingV2 WHERE appliedAt = ?', [after]);
  const start = isKnown ? after : 0;
  if (idsOnly) return listIds(context, start, limit);
  const listed = db.allSync<OfferedChange>(`${OFFER} ${IN_LOG_ORDER}`, [start, limit]);
  const page = listed.slice(0, countFitting(listed));
  const isLast = page.length === listed.length && listed.length < limit;
  const last = db.getSync<{ appliedAt: number }>(
    'SELECT appliedAt FROM ChangeTrackingV2 WHERE changeId = ?',
    [page.at(-1)?.changeId],
  );
  return { changes: offerBytes(context, page), through: last?.appliedAt ?? start, isLast };
}

/** The changes that are still active. Any other has a successor further on in the log. */
export function getChanges(context: SyncContext, ids: readonly string[]) {
  const found = ids.map((id) =>
    context.store.db.getSync<OfferedChange>(`${OFFER} AND changeId = ?`, [id]),
  );
  const looked = countFitting(found);
  const page = found.slice(0, looked).filter((change) => change !== undefined);
  const waiting = context.store.db.allSync<Pick<OfferedChange, 'changeId' | 'tableName'>>(
    WAITING_DELETES,
    [JSON.stringify(ids.filter((_, place) => !found[place]))],
  );
  const waitingDeleteIds = served(context, waiting).map(({ changeId }) => changeId);
  return { changes: offerBytes(context, page), looked, waitingDeleteIds };
}

export function getValue(context: SyncContext, id: string): Uint8Array | null {
  const found = context.store.db.allSync<{ tableName: string; bytes: Uint8Array | null }>(
    `SELECT tableName, CAST(value AS BLOB) AS bytes ${ACTIVE} AND changeId = ?`,
    [id],
  );
  return served(context, found)[0]?.bytes ?? null;
}

export function getRecordChanges(context: SyncContext, tableName: string, recordId: string) {
  const sql = `${OFFER} AND tableName = ? AND recordId = ?`;
  const changes = context.store.db.allSync<OfferedChange>(sql, [tableName, recordId]);
  return { changes: offerBytes(context, changes) };
}

function listIds({ dataContext, store }: SyncContext, start: number, limit: number) {
  const unsynced = JSON.stringify([...unsyncedTableNames(dataContext, store)]);
  const params = [unsynced, start, limit];
  const page = store.db.getSync<{ ids: string; through: number | null; count: number }>(
    IDS,
    params,
  );
  const ids: string[] = JSON.parse(page?.ids ?? '[]');
  return { ids, through: page?.through ?? start, isLast: (page?.count ?? 0) < limit };
}

/** How many of the changes go into one answer: at least one, so that every answer makes headway. */
export function countFitting(changes: readonly (OfferedChange | undefined)[]): number {
  let bytes = 0;
  const firstOver = changes.findIndex((change) => {
    if (change) bytes += sizeOf(change);
    return bytes > MAX_ANSWER_BYTES;
  });
  return firstOver < 0 ? changes.length : Math.max(firstOver, 1);
}

function offerBytes(context: SyncContext, changes: OfferedChange[]): Uint8Array {
  return changesToBytes(withValues(context, served(context, changes)));
}

/** Puts in the long values for which the answer has room. */
function withValues(context: SyncContext, changes: OfferedChange[]): OfferedChange[] {
  let room = MAX_ANSWER_BYTES;
  return changes.map((change) => {
    if (!change.valueBytes || change.valueBytes > room) return change;
    room -= change.valueBytes;
    const sql = 'SELECT value FROM ChangeTrackingV2 WHERE changeId = ?';
    return { ...change, ...context.store.db.getSync(sql, [change.changeId]), valueBytes: null };
  });
}

function served<Item extends { tableName: string }>(context: SyncContext, items: Item[]): Item[] {
  if (items.length === 0) return items;
  const unsynced = unsyncedTableNames(context.dataContext, context.store);
  return items.filter(({ tableName }) => !unsynced.has(tableName));
}
