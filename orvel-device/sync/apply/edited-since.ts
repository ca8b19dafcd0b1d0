import { valueToText } from '../../../sdk/orm/sql/values';
import { idTime } from '../../../sdk/util/ids';
import { activeOf, foldIfPossible, wholeRowOf } from '../../store/active-set';
import { type Change, compareChanges, makeChange } from '../../store/change';
import { isWithinLimits } from '../../store/change-limits';
import type { Commit } from '../../store/commit';
import { isForWritersOnly, isWrittenWhole, type NamedTable } from '../../store/table-kinds';
import type { Verdict } from './check-changes';

/** Whether later edits bring back a deleted row. Not in tables that devices write to by themselves. */
export function keepsLaterEdits(table: NamedTable): boolean {
  return isForWritersOnly(table) && !isWrittenWhole(table);
}

/**
 * Somebody has gone on writing in a row that another had deleted before, without having heard of that. Answers
 * the change that keeps the row. It takes the delete's date, so that each later edit still counts above it, and
 * every device that has the row makes the same one.
 */
export function changeKeepingEdits(
  commit: Commit,
  { record, accepted }: Verdict,
): Change | undefined {
  const active = activeOf([...record.active, ...accepted]);
  const deletion = wholeRowOf(active);
  if (deletion?.op !== 'delete' || !accepted.includes(deletion)) return undefined;
  if (!active.some(({ createdAt }) => createdAt > deletion.createdAt)) return undefined;
  const row = foldIfPossible(
    record.active.filter((change) => compareChanges(change, deletion) < 0),
  );
  if (!row) return undefined;
  const content = { ...deletion, op: 'set', value: valueToText(row) } as const;
  if (!isWithinLimits(content, { isShared: record.rows.store.groupId !== undefined })) return;
  return makeChange(content, idTime(deletion.changeId) + 1, commit.transactionId);
}
