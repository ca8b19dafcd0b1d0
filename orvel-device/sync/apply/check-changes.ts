import { isWriteNotProven, isWriteRefusedForGood } from '../../../sdk/data/write-check';
import type { Row, TableWriteCheck, TableWriteCheckOptions } from '../../../sdk/orm/types';
import { nextTurn, pausingEvery } from '../../../sdk/util/timers';
import { activeOf, fold, foldIfPossible, isDominated, wholeRowOf } from '../../store/active-set';
import { type Change, compareChanges, isWholeRow } from '../../store/change';
import { needsRowToJudgeDelete, staysOnDevice } from '../../store/table-kinds';
import type { RecordState } from '../../store/tracked-rows';
import type { SyncContext } from '../context';
import { Memberships } from './memberships';
import { judgeProfile } from './profiles';
import { assertDatedRightly, rankVersions } from './ranking';

/** What becomes of the changes that have arrived for a record, and of those held for it. */
export interface Verdict {
  readonly record: RecordState;
  /** The changes that were not stored here before. */
  arrivals: readonly Change[];
  accepted: Change[];
  /** The changes to be held. What is neither accepted nor waiting is dropped. */
  waiting: Change[];
  /** The row that the check passed, which it may have altered. */
  checkedRow?: Row;
  /** Whether a valid version is among them: only in tables where several sign one row. Without one, the row stays. */
  hasValid?: boolean;
  /**
   * The waiting changes that are held whoever has sent them: the last that each former Admin has signed about another
   * member, and an Admin's next profile. All others are held only if a Writer has sent them.
   */
  heldFromAnybody?: readonly Change[];
  /** Why a waiting change was refused. Absent when it only waits for its row, or for proof. */
  refusal?: unknown;
}

/** A forged signature takes milliseconds to refuse, and a page may have thousands for one record. */
export const CHECKS_IN_A_TURN = 10;

type Batch = Required<Pick<TableWriteCheckOptions, 'retainedRows' | 'deletedRecordIds'>>;

/** A verdict still to be reached: all that an active change does not overrule is waiting. */
export function openVerdict(record: RecordState, candidates: readonly Change[]): Verdict {
  const { isDatedBySigner } = record.rows;
  const waiting = candidates.filter(
    (change) => !isDominated(change, record.active, isDatedBySigner),
  );
  if (waiting.length < 2 && record.held.length === 0) {
    return { record, arrivals: [...waiting], accepted: [], waiting };
  }
  const isHeld = ({ changeId }: Change) => record.held.some((held) => held.changeId === changeId);
  const unique = [...new Map(waiting.map((change) => [change.changeId, change])).values()];
  const arrivals = unique.filter((change) => !isHeld(change));
  return { record, arrivals, accepted: [], waiting: unique.sort(compareChanges) };
}

/** Accepts all changes of a record whose table has no write check. */
export function acceptAll(verdict: Verdict): void {
  verdict.accepted = verdict.waiting;
  verdict.waiting = [];
}

/** Drops the arrivals that were refused, except those held from anybody. Answers whether there were any. */
export function dropRefusedArrivals(verdict: Verdict): boolean {
  const { arrivals, waiting, heldFromAnybody = [] } = verdict;
  const refused = new Set(
    waiting.filter((change) => arrivals.includes(change) && !heldFromAnybody.includes(change)),
  );
  verdict.arrivals = verdict.arrivals.filter((change) => !refused.has(change));
  verdict.waiting = verdict.waiting.filter((change) => !refused.has(change));
  if (verdict.waiting.length === 0) verdict.refusal = undefined;
  return refused.size > 0;
}

/**
 * Puts the records of one table before its check. Deletes come last, and the check is told only
 * of rows that it has accepted: a forged row must not make the delete of a real one look harmless.
 */
export async function judgeAll(
  context: SyncContext,
  check: TableWriteCheck,
  verdicts: readonly Verdict[],
  isFromWriter: boolean,
  pauseAfterSteps = nextTurn,
): Promise<void> {
  const batch: Batch = { retainedRows: [], deletedRecordIds: [] };
  const isDelete = ({ waiting }: Verdict) => Number(waiting.some(({ op }) => op === 'delete'));
  const ordered = verdicts.toSorted((a, b) => isDelete(a) - isDelete(b));
  const pause = pausingEvery(CHECKS_IN_A_TURN, pauseAfterSteps);
  const { areProfiles, isRanked } = verdicts[0]?.record.rows ?? {};
  const memberships = isRanked ? await Memberships.of(context, verdicts) : undefined;
  for (const verdict of ordered) {
    await pause();
    const options = { isVouchedFor: isFromWriter, ...batch };
    if (areProfiles) await judgeProfile(context, check, verdict, pause);
    else if (memberships)
      await rankVersions(context, check, verdict, { memberships, options, pause });
    else await new RecordCheck(context, check, options, verdict).run(pause);
    if (verdict.checkedRow) batch.retainedRows.push(verdict.checkedRow);
    else if (verdict.accepted.length > 0 && verdict.hasValid !== false)
      batch.deletedRecordIds.push(verdict.record.recordId);
  }
}

/** One record before the check, from its stored row on. */
class RecordCheck {
  readonly #context: SyncContext;
  readonly #check: TableWriteCheck;
  readonly #options: Batch & { isVouchedFor: boolean };
  readonly #verdict: Verdict;
  #active: readonly Change[];
  #row: Row | undefined;

  constructor(
    context: SyncContext,
    check: TableWriteCheck,
    options: Batch & { isVouchedFor: boolean },
    verdict: Verdict,
  ) {
    this.#context = context;
    this.#check = check;
    this.#options = options;
    this.#verdict = verdict;
    const { active, stored, tableName } = verdict.record;
    this.#active = active;
    this.#row = staysOnDevice(tableName, stored) ? undefined : stored;
  }

  /** All together, as they may only be valid together; then one by one, so that a bad one blocks none. */
  async run(pause: () => unknown): Promise<void> {
    const verdict = this.#verdict;
    for (let before = -1; verdict.waiting.length > 0 && before < verdict.accepted.length; ) {
      before = verdict.accepted.length;
      verdict.refusal = undefined;
      if (verdict.waiting.length > 1 && (await this.#try(verdict.waiting))) break;
      verdict.refusal = undefined;
      for (const change of verdict.waiting) {
        if (verdict.waiting.length > 1) await pause();
        if (verdict.waiting.includes(change)) await this.#try([change]);
      }
    }
    if (verdict.waiting.length === 0) verdict.refusal = undefined;
  }

  async #try(changes: readonly Change[]): Promise<boolean> {
    const verdict = this.#verdict;
    const active = activeOf([...this.#active, ...changes]);
    const whole = wholeRowOf(active);
    const deletes = whole?.op === 'delete' && changes.includes(whole);
    // A row that was accepted can be deleted even where it could not be written.
    const before = this.#row ?? (deletes ? foldIfPossible(this.#active) : undefined);
    const { tableName, recordId } = verdict.record;
    if (!whole || (deletes && !before && needsRowToJudgeDelete(tableName))) return false;
    try {
      const row = fold(verdict.record.rows.withoutMisfits(active));
      if (row && changes.some(isWholeRow)) assertDatedRightly(verdict.record, whole, row);
      // In the tables that are judged here, changes are held only if a Writer has sent them.
      const isVouchedFor =
        this.#options.isVouchedFor || !changes.some((change) => verdict.arrivals.includes(change));
      const options = { ...this.#options, isVouchedFor, recordId };
      if (row || deletes) {
        await this.#check(before, row, { ...options, dataContext: this.#context.dataContext });
      }
      this.#row = row;
    } catch (error) {
      if (changes.length === 1 && isWriteRefusedForGood(error)) {
        verdict.waiting = verdict.waiting.filter((change) => change !== changes[0]);
      } else if (!isWriteNotProven(error)) verdict.refusal = error;
      return false;
    }
    this.#active = active;
    verdict.checkedRow = this.#row;
    verdict.accepted.push(...changes);
    verdict.waiting = verdict.waiting.filter((change) => !isDominated(change, active));
    return true;
  }
}
