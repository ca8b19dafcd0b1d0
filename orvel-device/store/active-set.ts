import type { Row } from '../../sdk/orm/types';
import { isPlainObject } from '../../sdk/util/plain-object';
import { type Change, compareChanges, isWholeRow, pathToField, textToValue } from './change';

/**
 * Of a record's changes: the latest for the whole row, and for each field the latest after that.
 * Neither their order nor repeats matter, which is why devices converge.
 */
export function activeOf(changes: readonly Change[]): Change[] {
  if (changes.length < 2) return [...changes];
  const latestByPath = new Map<string, Change>();
  for (const change of changes) {
    const rival = latestByPath.get(change.path);
    if (!rival || compareChanges(change, rival) > 0) latestByPath.set(change.path, change);
  }
  const latest = [...latestByPath.values()];
  const whole = wholeRowOf(latest);
  return whole ? latest.filter((change) => compareChanges(change, whole) >= 0) : latest;
}

export function wholeRowOf(active: readonly Change[]): Change | undefined {
  return active.find(isWholeRow);
}

/** Whether `change` adds nothing to `active`: it is among them, or one of them overrules it. */
export function isDominated(change: Change, active: readonly Change[]): boolean {
  return active.some(
    (other) =>
      (isWholeRow(other) || other.path === change.path) && compareChanges(other, change) >= 0,
  );
}

/** The row that a record's active changes make: none without a whole row, or after a delete. */
export function fold(active: readonly Change[]): Row | undefined {
  const whole = wholeRowOf(active);
  if (whole?.op !== 'set') return undefined;
  const row = textToValue(whole.value);
  if (!isPlainObject(row)) throw new Error(`Change ${whole.changeId} holds no row`);
  for (const { op, path, value } of active) {
    if (path === whole.path) continue;
    if (op !== 'set') throw new Error(`This version cannot apply "${op}" to ${path}`);
    if (value === null) delete row[pathToField(path)];
    else row[pathToField(path)] = textToValue(value);
  }
  return row;
}

/** For work on many records, which one that waits in the recovery queue must not stop. */
export function foldIfPossible(active: readonly Change[]): Row | undefined {
  try {
    return fold(active);
  } catch {
    return undefined;
  }
}
