import { getPublicKeyFromObjectSignature } from '../../sdk/crypto/signatures';
import type { Row } from '../../sdk/orm/types';
import { isPlainObject } from '../../sdk/util/plain-object';
import { type Change, compareChanges, isWholeRow, pathToField, textToValue } from './change';

/**
 * Of a record's changes: the latest for the whole row, and for each field the latest after that.
 * Neither their order nor repeats matter, which is why devices converge.
 *
 * In a ranked table it is the latest of each signer: which of those stands changes with their roles.
 */
export function activeOf(changes: readonly Change[], isRanked = false): Change[] {
  if (changes.length < 2) return [...changes];
  const latestByKey = new Map<string, Change>();
  for (const change of changes) {
    const key = isRanked ? signerAndTagOf(change) : change.path;
    const rival = latestByKey.get(key);
    if (!rival || compareChanges(change, rival) > 0) latestByKey.set(key, change);
  }
  const latest = [...latestByKey.values()];
  const whole = isRanked ? undefined : wholeRowOf(latest);
  return whole ? latest.filter((change) => compareChanges(change, whole) >= 0) : latest;
}

/** A release counts only while its signer is an Admin, and the dev version before it counts longer. */
function signerAndTagOf(change: Change): string {
  const row = foldIfPossible([change]) ?? {};
  return `${getPublicKeyFromObjectSignature(row)} ${row.versionTag === 'dev'}`;
}

export function wholeRowOf(active: readonly Change[]): Change | undefined {
  return active.find(isWholeRow);
}

/** Whether `change` adds nothing to `active`: it is among them, or one of them overrules it. */
export function isDominated(change: Change, active: readonly Change[], isRanked = false): boolean {
  if (isRanked) {
    return active.includes(change) || !activeOf([...active, change], true).includes(change);
  }
  return active.some(
    (other) =>
      (isWholeRow(other) || other.path === change.path) && compareChanges(other, change) >= 0,
  );
}

/** Puts the version first that the stored row is: `wholeRowOf` and `fold` go by it. */
export function standingFirst(active: readonly Change[], stored: Row | undefined): Change[] {
  const stands = (change: Change) =>
    stored ? foldIfPossible([change])?.signature === stored.signature : change.op === 'delete';
  return active.length < 2 ? [...active] : [...active].sort((a, b) => +stands(b) - +stands(a));
}

/** The row that a record's active changes make: none without a whole row, or after a delete. */
export function fold(active: readonly Change[]): Row | undefined {
  const whole = wholeRowOf(active);
  if (whole?.op !== 'set') return undefined;
  const row = textToValue(whole.value);
  if (!isPlainObject(row)) throw new Error(`Change ${whole.changeId} holds no row`);
  for (const { path, value } of active) {
    if (path === whole.path) continue;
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
