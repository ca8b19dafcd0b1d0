import type {
  SyncRecoveryEntry,
  SyncRecoveryParkedReason,
} from '../../../sdk/data/changes/recovery-entry';
import { isWriteRefusal } from '../../../sdk/data/write-check';
import type { Row } from '../../../sdk/orm/types';
import { activeOf, fold, isDominated, wholeRowOf } from '../../store/active-set';
import type { Commit } from '../../store/commit';
import { type RowFailure, tryRowWrite } from '../../store/row-failure';
import { staysOnDevice } from '../../store/table-kinds';
import type { RecordState } from '../../store/tracked-rows';
import type { Verdict } from './check-changes';
import { changeKeepingEdits } from './edited-since';

const FIRST_WAIT_MS = 60_000;
export const LONGEST_WAIT_MS = 3_600_000;

/** Why a record is being looked at. */
export interface ApplyCause {
  readonly sourceDeviceId?: string;
  /** Counts as a try even when nothing new has arrived. */
  readonly isAttempt?: boolean;
  /** Whether a row that was edited after its delete is kept here. */
  readonly keepsEdits?: boolean;
  /** Between steps of the checks. */
  readonly pause?: () => Promise<void>;
}

export interface ApplyFailure {
  readonly error: unknown;
  /** Absent when asking again may help. */
  readonly reason?: SyncRecoveryParkedReason;
}

/** Writes the row, the changes and the recovery entry of one record. Answers why the row failed. */
export function writeVerdict(
  commit: Commit,
  verdict: Verdict,
  entry: SyncRecoveryEntry | undefined,
  cause: ApplyCause,
): RowFailure | undefined {
  const { record, arrivals } = verdict;
  const { isDatedBySigner } = record.rows;
  const kept = cause.keepsEdits && changeKeepingEdits(commit, verdict);
  if (kept) {
    verdict.accepted.push(kept);
    commit.sourceDeviceId = undefined; // the device that has sent the delete needs to hear of it
  }
  const failure = tryRowWrite(() => writeRow(commit, verdict, entry !== undefined));
  // A row that breaks the schema stays active, for devices that can write it. One that collides waits.
  const collides = failure?.kind === 'unique-conflict';
  const accepted = collides ? [] : verdict.accepted;
  const waiting = collides ? [...verdict.accepted, ...verdict.waiting] : verdict.waiting;

  const active = commit.activate(record, accepted);
  for (const change of waiting) {
    if (arrivals.includes(change) && !isDominated(change, active, isDatedBySigner))
      commit.hold(change);
  }
  for (const held of record.held) {
    const isSettled = accepted.length > 0 && isDominated(held, active, isDatedBySigner);
    if (!isSettled && !waiting.some(({ changeId }) => changeId === held.changeId)) {
      commit.discard(held);
    }
  }

  const applyFailure = applyFailureOf(failure, verdict.refusal);
  const isNews = arrivals.length > 0 || cause.isAttempt;
  if (!applyFailure) {
    if (entry) commit.clearRecoveryEntry(record);
  } else if (isNews || !entry || !isParkedFor(entry, applyFailure)) {
    queueForRecovery(commit, record, applyFailure, cause.sourceDeviceId);
  }
  return failure;
}

/** The row that the record has once the verdict's accepted changes are active. */
export function acceptedRowOf({ record, accepted, ...verdict }: Verdict): Row | undefined {
  if (verdict.checkedRow || verdict.hasValid) return verdict.checkedRow;
  return fold(record.rows.withoutMisfits(activeOf([...record.active, ...accepted])));
}

export function queueForRecovery(
  commit: Commit,
  record: RecordState,
  { error, reason }: ApplyFailure,
  sourceDeviceId?: string,
): void {
  const { rows, tableName, recordId } = record;
  const { recoveryQueue, now } = rows.store;
  const entry = recoveryQueue.recordFailureSync({ tableName, recordId, error, sourceDeviceId });
  commit.hasRecoveryNews = true;
  if (reason) {
    recoveryQueue.parkSync(tableName, recordId, reason);
    return;
  }
  const waitMs = Math.min(FIRST_WAIT_MS * 2 ** (entry.attemptCount - 1), LONGEST_WAIT_MS);
  recoveryQueue.unparkSync(tableName, recordId);
  recoveryQueue.setNextAttemptSync(tableName, recordId, now() + waitMs);
}

function writeRow(commit: Commit, verdict: Verdict, isQueued: boolean): void {
  const { record, accepted, hasValid } = verdict;
  const { tableName, stored } = record;
  if (hasValid === false) return;
  if (!hasValid) {
    // A setting of the user that shares its id with one of this device is passed on, not taken.
    if (staysOnDevice(tableName, stored) || (accepted.length === 0 && !isQueued)) return;
    // A row that was put in without changes stands until its first whole row arrives.
    if (!wholeRowOf(accepted) && !wholeRowOf(record.active)) return;
  }
  const row = acceptedRowOf(verdict);
  if (isUpToDate(verdict, row)) return;
  commit.writeFoldedRow(record, row);
  // The row may also have changed without a new change, by somebody's role. Other devices have nothing to fetch then.
  if (hasValid) commit.hasNewChanges = true;
}

/** Whether the stored row needs no write: devices often write the same one, such as that of a built-in tool. */
function isUpToDate({ record, accepted, hasValid }: Verdict, row: Row | undefined): boolean {
  const { rows, stored } = record;
  const isNew = accepted.length > 0 && !hasValid;
  if (!row || !stored) return row === stored && !isNew;
  const differing = isNew ? rows.differingFields(stored, row) : rows.strayFields(stored, row);
  return differing.length === 0;
}

function applyFailureOf(
  failure: RowFailure | undefined,
  refusal: unknown,
): ApplyFailure | undefined {
  if (failure) {
    return { error: failure.error, reason: failure.kind === 'other' ? undefined : failure.kind };
  }
  if (refusal === undefined) return undefined;
  return { error: refusal, reason: isWriteRefusal(refusal) ? 'authorization' : undefined };
}

function isParkedFor({ parkedReason }: SyncRecoveryEntry, { reason }: ApplyFailure): boolean {
  return (
    parkedReason === reason || (parkedReason === 'unresolvable' && reason === 'unique-conflict')
  );
}
