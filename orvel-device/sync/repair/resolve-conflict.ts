import type { DataContext } from '../../../sdk/context/data-context';
import type { SyncRecoveryEntry } from '../../../sdk/data/changes/recovery-entry';
import { keepApprovedUpdates } from '../../../sdk/data/packages/approval';
import { noteAuthor } from '../../../sdk/data/packages/dev-build';
import { type Package, Packages } from '../../../sdk/data/packages/packages';
import type { PackageVersion } from '../../../sdk/data/packages/versions';
import type { Row } from '../../../sdk/orm/types';
import { deepEqual } from '../../../sdk/util/deep-equal';
import type { Commit } from '../../store/commit';
import {
  deleteRecord,
  nextWriteTime,
  recordWholeRow,
  withUnshownValues,
} from '../../store/local-writes';
import { authorTimeFromRow, isSignedRow } from '../../store/table-kinds';
import type { RecordState } from '../../store/tracked-rows';
import type { TrackedTable } from '../../store/tracked-tables';
import { type SyncContext, writeCheckOf } from '../context';
import { disputeOf } from './recovery-view';

export type Resolution = 'keepLocal' | 'deleteEverywhere' | 'ignoreLocal';

/** Makes this device's row the one that every device adopts. Of two that collide, the other goes. */
export async function keepLocal(
  context: SyncContext,
  { source }: TrackedTable,
  entry: SyncRecoveryEntry,
): Promise<void> {
  const { queued, kept, lost } = disputeOf(source.rows, entry);
  if (!kept?.stored) throw new Error('This device has no row to keep');
  const row = await asNewVersion(context, kept, kept.stored);
  await passCheck(context, kept, row, []);
  if (lost?.stored) await passCheck(context, lost, undefined, [row]);
  await source.write((commit) => {
    assertUnchanged(kept, lost);
    if (lost) deleteRecord(commit, lost);
    commit.writeRow(kept, row);
    const timeFromRow = authorTimeFromRow(source.rows, row, context.store.groupId !== undefined);
    recordWholeRow(commit, kept, withUnshownValues(kept, row), timeFromRow, {});
    closeEntry(commit, queued, entry);
  });
}

export async function deleteEverywhere(
  context: SyncContext,
  { source }: TrackedTable,
  entry: SyncRecoveryEntry,
): Promise<void> {
  const { queued: record, queuedRow } = disputeOf(source.rows, entry);
  // Other devices may have the row that waits here. Its time may be forged, and a check would keep it.
  const stored = record.stored ?? (queuedRow && { ...queuedRow, signedAt: undefined });
  await passCheck(context, { ...record, stored }, undefined, []);
  await source.write((commit) => {
    assertUnchanged(record);
    deleteRecord(commit, record);
    closeEntry(commit, record, entry);
  });
}

/** Other devices keep their own copy of the problem. */
export function ignoreLocal({ store }: SyncContext, entry: SyncRecoveryEntry): void {
  const { held } = store.log.liveChangesOf(entry.tableName, entry.recordId);
  store.commit((commit) => closeEntry(commit, { held }, entry));
}

/**
 * The row as a version that overrules others. In a group a signed row counts from its signing, so it is signed again.
 * A profile has no signing time, and only its owner's signature holds for it.
 */
async function asNewVersion(
  { dataContext, store, rules }: SyncContext,
  record: RecordState,
  stored: Row,
): Promise<Row> {
  const { rows } = record;
  const isDated = rows.metaData.fields.some(({ name }) => name === 'signedAt');
  if (!store.groupId || !isDated || !isSignedRow(rows, stored)) return { ...stored };
  if (!rules.resign) throw new Error('This device cannot sign the row again');
  const row = await withoutApproval(dataContext, rows.tableName, stored);
  const signedAt = Math.ceil(nextWriteTime(record, store.log.table.clock.tick()));
  return rules.resign({ ...row, signedAt }, record.tableName);
}

/** The user's signature must neither approve the updates of a Writer's app, nor pass a Writer's draft off as the user's own. */
async function withoutApproval(
  dataContext: DataContext,
  tableName: string,
  row: Row,
): Promise<Row> {
  if (tableName === 'Packages') {
    const app = row as Package;
    return keepApprovedUpdates(Packages(dataContext), app, app);
  }
  if (tableName !== 'PackageVersions') return row;
  const { userContext } = dataContext;
  const me = await userContext.getMe();
  return noteAuthor(row as PackageVersion, userContext.userId, me?.publicKey);
}

/** What every other device would refuse must not be reported as done here. */
async function passCheck(
  context: SyncContext,
  { rows, recordId, stored }: RecordState,
  row: Row | undefined,
  retainedRows: Row[],
): Promise<void> {
  const options = { dataContext: context.dataContext, recordId, retainedRows };
  await writeCheckOf(context, rows)?.(stored, row, options);
}

function assertUnchanged(...records: (RecordState | undefined)[]): void {
  for (const record of records) {
    if (!record) continue;
    const { stored, active } = record.rows.readRecord(record.recordId);
    if (!deepEqual([stored, active], [record.stored, record.active])) {
      throw new Error('The record has just changed; look at it again');
    }
  }
}

function closeEntry(commit: Commit, { held }: Pick<RecordState, 'held'>, entry: SyncRecoveryEntry) {
  for (const change of held) commit.discard(change);
  commit.clearRecoveryEntry(entry);
}
