import type { RecoveryEntryView } from '../../../sdk/contracts/system/network-shape';
import type { SyncRecoveryEntry } from '../../../sdk/data/changes/recovery-entry';
import { recordIdOf } from '../../../sdk/orm/record-id';
import type { Row } from '../../../sdk/orm/types';
import { resultOr } from '../../../sdk/util/errors';
import { toJSON } from '../../../sdk/util/serial-json';
import { activeOf, foldIfPossible } from '../../store/active-set';
import { staysOnDevice } from '../../store/table-kinds';
import type { RecordState, TrackedRows } from '../../store/tracked-rows';
import { rivalsOf } from '../apply/unique-conflicts';

const PREVIEW_LENGTH = 4000;
const SUMMARY_LENGTH = 120;

/** The records that an entry is about. */
export interface Dispute {
  readonly queued: RecordState;
  /** The row that the queued record's changes would make. */
  readonly queuedRow?: Row;
  /** The other record that holds the same unique value. */
  readonly rival?: RecordState;
  readonly kept?: RecordState;
  readonly lost?: RecordState;
}

export function disputeOf(rows: TrackedRows, entry: SyncRecoveryEntry): Dispute {
  const queued = rows.readRecord(entry.recordId);
  const queuedRow = foldIfPossible(activeOf([...queued.active, ...queued.held]));
  const collides =
    entry.parkedReason === 'unique-conflict' || entry.parkedReason === 'unresolvable';
  const [rivalRow] = collides && queuedRow ? rivalsOf(rows, queuedRow) : [];
  const rival = rivalRow && rows.readRecord(recordIdOf(rivalRow, rows.primaryKeyName));
  const [kept, lost] = queued.stored ? [queued, rival] : [rival, queued];
  if (!kept || staysOnDevice(rows.tableName, kept.stored)) return { queued, queuedRow, rival };
  return { queued, queuedRow, rival, kept, lost };
}

/** What the recovery screen shows of an entry. `rows` is left out when this device no longer has the table. */
export function viewOf(entry: SyncRecoveryEntry, rows?: TrackedRows): RecoveryEntryView {
  const dispute: Partial<Dispute> = rows ? disputeOf(rows, entry) : {};
  const { queued, queuedRow, rival, kept, lost } = dispute;
  const changes = queued ? [...queued.active, ...queued.held] : [];
  const label = [queuedRow?.name, queuedRow?.title, kept?.stored?.name, kept?.stored?.title];
  return {
    ...entry,
    status: entry.parkedAt === undefined ? 'retrying' : 'parked',
    latestError: entry.failures.at(-1)?.error ?? '',
    localRowExists: kept !== undefined,
    recordSummary: label.find((text) => typeof text === 'string')?.slice(0, SUMMARY_LENGTH),
    changeCreatedAt: changes.map(({ createdAt }) => createdAt).sort((a, b) => b - a)[0],
    conflictingRecordId: rival?.recordId,
    tombstoneRecordId: lost?.recordId,
    keptRecordPreview: previewOf(kept?.stored),
    queuedRecordPreview: previewOf(queuedRow),
  };
}

function previewOf(row: Row | undefined): string | undefined {
  // An invalid date cannot be written, and may be just why the row is here.
  return resultOr(
    undefined,
    () => row && JSON.stringify(toJSON(row), null, 2).slice(0, PREVIEW_LENGTH),
  );
}
