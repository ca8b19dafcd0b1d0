import { FAR_MS } from '../../../sdk/data/changes/change-tracking-table';
import type { GroupMember } from '../../../sdk/data/groups/members';
import { quoteIdentifier } from '../../../sdk/orm/sql/quoting';
import { valueToText } from '../../../sdk/orm/sql/values';
import type { Row } from '../../../sdk/orm/types';
import { groupBy } from '../../../sdk/util/group-by';
import { idTime, MIN_ID } from '../../../sdk/util/ids';
import { nextTurn } from '../../../sdk/util/timers';
import { foldIfPossible } from '../../store/active-set';
import {
  type Change,
  compareChanges,
  isWholeRow,
  makeChange,
  timeToIdPrefix,
} from '../../store/change';
import { HELD } from '../../store/change-log';
import type { Commit } from '../../store/commit';
import { type FarChange, findFarChanges } from '../../store/far-changes';
import { tryRowWrite } from '../../store/row-failure';
import { DEFINITIONS_TABLE } from '../../store/table-kinds';
import type { TrackedRows } from '../../store/tracked-rows';
import type { TrackedStore } from '../../store/tracked-store';
import { openForSync } from '../apply/apply-changes';
import type { SyncContext } from '../context';
import type { RemoteStore } from '../exchange/remote-store';

const RECORDS_AT_ONCE = 500;

/** All changes of a record, and of its signed rows what was signed by whom. */
const HISTORY = `SELECT changeId, createdAt, appliedAt,
  iif(json_valid(value), json_extract(value, '$.signature'), NULL) AS signature,
  iif(json_valid(value), json_remove(value, '$.signature', '$.signedAt'), NULL) AS content
  FROM ChangeTrackingV2 WHERE tableName = ? AND recordId = ? AND supersededAt IS NOT ${HELD}`;

interface Version extends Pick<FarChange, 'changeId' | 'createdAt' | 'appliedAt'> {
  readonly signature: string | null;
  readonly content: string | null;
}

/**
 * Whether the other device has any of these changes. If so, their dates are right and both clocks are behind. Only what
 * is active on both devices tells, or one of the two could date its changes anew and the other not.
 */
export async function hasAnyOf(remote: RemoteStore, far: readonly FarChange[]): Promise<boolean> {
  const ids = new Set(far.filter(({ isActive }) => isActive).map(({ changeId }) => changeId));
  for await (const found of remote.get([...ids])) {
    if (found.some(({ changeId }) => ids.has(changeId))) return true;
  }
  return false;
}

/** Writes the changes again in the same order, with new ids and stamps: all, or those after a place in the log. */
export async function rewriteFarChanges(context: SyncContext, place = () => 0): Promise<void> {
  const { store } = context;
  const allFar = findFarChanges(store).filter(({ appliedAt }) => appliedAt > place());
  const timeOf = writingTimes(store, allFar);
  for (const [tableName, far] of groupBy(allFar, (change) => change.tableName)) {
    const tracked = await openForSync(context, tableName);
    const rows = typeof tracked === 'string' ? undefined : tracked.source.rows;
    const recordIds = [...new Set(far.map(({ recordId }) => recordId))];
    while (recordIds.length > 0) {
      const after = place(); // others may have read on meanwhile
      store.commit((commit) => {
        for (const recordId of recordIds.splice(0, RECORDS_AT_ONCE)) {
          rewriteRecord(context, commit, { tableName, recordId }, rows, { after, timeOf });
        }
      });
      await nextTurn();
    }
  }
}

/** Answers a function that turns the system time at which a far change was written into when that really was. */
function writingTimes(
  { checkpoints, db, now, setBackMs }: TrackedStore,
  far: readonly FarChange[],
): (time: number) => number {
  const present = now();
  const firstApplied = far.reduce((first, { appliedAt }) => Math.min(first, appliedAt), Infinity);
  const before = db.getSync<{ changeId: string | null }>(
    'SELECT max(changeId) AS changeId FROM ChangeTrackingV2 WHERE changeId < ? AND appliedAt < ?',
    [timeToIdPrefix(present), firstApplied],
  );
  // Old history may be gone, and with it what this device wrote last under the right time.
  const lastRightTime = Math.max(
    idTime(before?.changeId ?? MIN_ID),
    checkpoints.latestBefore(present),
  );
  return (time) => {
    // A change from after the correction is dated far ahead only because the version that it replaced was.
    const written = time > present + FAR_MS ? time - setBackMs : time;
    // A change whose time nobody can tell any more must overrule nothing that others have written since.
    if (written > present + FAR_MS) return lastRightTime || present;
    return Math.max(lastRightTime, Math.min(written, present));
  };
}

function rewriteRecord(
  context: SyncContext,
  commit: Commit,
  { tableName, recordId }: Pick<Change, 'tableName' | 'recordId'>,
  rows: TrackedRows | undefined,
  { after, timeOf }: { after: number; timeOf(time: number): number },
): void {
  const { db, log, now } = context.store;
  const bound = now() + FAR_MS;
  const isTimed = tableName !== DEFINITIONS_TABLE;
  const isDatedFar = ({ createdAt }: Pick<Change, 'createdAt'>) => isTimed && createdAt > bound;
  const history = db.allSync<Version>(HISTORY, [tableName, recordId]);
  const isWrong = (change: Version) =>
    change.appliedAt > after && (isDatedFar(change) || idTime(change.changeId) > bound);
  const wrongIds = new Set(history.filter(isWrong).map(({ changeId }) => changeId));
  const { active } = log.liveChangesOf(tableName, recordId);
  log.table.deleteChangesSync([...wrongIds]);

  // Above all that stays, superseded or not: other devices may still have those active.
  let time = history
    .filter((change) => !wrongIds.has(change.changeId) || !isDatedFar(change))
    .reduce((least, { createdAt }) => Math.max(least, createdAt + 1), 0);
  const wrong = active.filter(({ changeId }) => wrongIds.has(changeId));
  for (const change of wrong.sort(compareChanges)) {
    let content = change;
    const writtenAt = idTime(change.changeId);
    if (isDatedFar(change)) {
      // A change that was dated earlier than it was written yields to others, and still does.
      const firstWrittenAt = idTime(firstSigned(change, history).changeId);
      time = Math.ceil(Math.max(time, timeOf(Math.min(firstWrittenAt, change.createdAt))));
      const value = signAgain(context, commit, rows, change, time);
      content = { ...change, createdAt: time++, value: value ?? change.value };
    }
    // Between equal dates the later id wins, and others may have written since.
    const rewritten = makeChange(content, timeOf(writtenAt), commit.transactionId);
    // Two devices that sign for one new key may write the same, and this one's has yielded to that of the wrong clock.
    log.table.deleteChangesSync([rewritten.changeId]);
    log.append(rewritten, 'active');
  }
  commit.touch({ tableName, recordId });
  commit.hasNewChanges = true;
}

/** The first version with this content: what was signed again for a new key is as old as the row that it repeats. */
function firstSigned({ changeId }: Change, history: readonly Version[]): Version {
  const version = history.find((one) => one.changeId === changeId)!;
  const isRepeated = (one: Version) =>
    !!one.signature &&
    !!version.signature &&
    signerOf(one) !== signerOf(version) &&
    one.content === version.content;
  const earlier = history.filter(isRepeated);
  return earlier.reduce((first, one) => (one.createdAt < first.createdAt ? one : first), version);
}

/** The change's new value, when it is a row that this user signed. */
function signAgain(
  { rules, store }: SyncContext,
  commit: Commit,
  rows: TrackedRows | undefined,
  change: Change,
  signedAt: number,
): string | null {
  const { tableName, recordId, createdAt } = change;
  const row = isWholeRow(change) ? foldIfPossible([change]) : undefined;
  if (!row?.signature || row.signedAt !== createdAt) return null;
  const signed = rules.resign?.({ ...datedBy(row, signedAt), signedAt }, tableName);
  if (!signed || signerOf(signed) !== signerOf(row)) return null;
  tryRowWrite(() => {
    if (rows) {
      const record = rows.readRecord(recordId);
      const stands = !rows.isRanked || record.stored?.signature === row.signature;
      if (stands) commit.writeFoldedRow(record, signed);
      return;
    }
    // The row's package has not been loaded yet, and the row cannot wait: readers would stop before it.
    if (!store.hasTable(tableName)) return;
    store.db.execSync(
      `UPDATE ${quoteIdentifier(tableName)} SET signedAt = ?, signature = ? WHERE signature = ?`,
      [signedAt, signed.signature, row.signature],
    );
  });
  return valueToText(signed);
}

/** Moves the time at which a membership was decided, which may not be after its signature. */
function datedBy(row: Row, signedAt: number): Row {
  const { decision } = row as Partial<GroupMember>;
  if (!decision) return row;
  const { at, leaderSince } = decision;
  const since = leaderSince !== undefined && { leaderSince: Math.min(leaderSince, signedAt) };
  return { ...row, decision: { ...decision, at: Math.min(at, signedAt), ...since } };
}

/** An inline signature begins with the key that made it. */
function signerOf({ signature }: { signature?: unknown }): string | undefined {
  return String(signature).split(':')[0];
}
