import { groupBy } from '../../../sdk/util/group-by';
import { nextTurn, pausingEvery } from '../../../sdk/util/timers';
import type { Change } from '../../store/change';
import type { Commit } from '../../store/commit';
import {
  DEFINITIONS_TABLE,
  DEVICES_TABLE,
  MEMBERS_TABLE,
  USERS_TABLE,
} from '../../store/table-kinds';
import type { TrackedRows } from '../../store/tracked-rows';
import { openIfBuildable, type TrackedTable, unsyncedTableNames } from '../../store/tracked-tables';
import { type SyncContext, writeCheckOf } from '../context';
import { dropExcessDevices, fitsTable, isEarly, selfVouching } from './admission';
import {
  acceptAll,
  CHECKS_IN_A_TURN,
  dropRefusedArrivals,
  judgeAll,
  openVerdict,
  type Verdict,
} from './check-changes';
import { keepsLaterEdits } from './edited-since';
import { MembershipVersions } from './membership-versions';
import { settleCollisions } from './unique-conflicts';
import { type ApplyCause, writeVerdict } from './write-verdict';

/** Each of these may need rows of those before it. All other tables come after them. */
export const TABLE_ORDER = [
  DEFINITIONS_TABLE,
  USERS_TABLE,
  'Groups',
  'GroupMembers',
  DEVICES_TABLE,
  'Packages',
  'PackageVersions',
];

/** How often a record is judged anew because it was written meanwhile. After that it waits for the next pull. */
const MAX_CHECK_ROUNDS = 20;

/** A page may name a thousand tables, and each is looked for and has a transaction of its own. */
export const TABLES_IN_A_TURN = 20;

export interface Sender {
  readonly deviceId: string;
  /** Whether the device is a Writer's or one of the user's own. No other vouches for changes that bear no signature. */
  readonly isWriter: boolean;
  /** Lets others run between two steps of the work that this causes. */
  readonly pause?: () => Promise<void>;
}

type ChangesByRecordId = ReadonlyMap<string, readonly Change[]>;
type Finish = (commit: Commit) => void;

export interface ApplyOptions {
  /** Runs in the last transaction, so a checkpoint never covers what is not committed. */
  finish?: Finish;
  /** The log's `appendCount` when all of the changes were found missing: it spares a second look. */
  missingAsOf?: number;
}

interface WriteOptions {
  finish?: Finish;
  /** Refused changes are held only if a Writer has sent them: anybody else could fill the store with forgeries. */
  isFromWriter?: boolean;
  onCollisions?: (verdicts: Verdict[]) => void;
}

/**
 * Applies changes from another device, one transaction for each table. Answers whether changes were
 * passed by that may count once more is known here. One at a time for a store, like `retryRecords`.
 * A power cut can undo it until the caller flushes the store.
 */
export async function applyChanges(
  context: SyncContext,
  offered: readonly Change[],
  sender: Sender,
  { finish, missingAsOf }: ApplyOptions = {},
): Promise<boolean> {
  const { store } = context;
  const ids = offered.map(({ changeId }) => changeId);
  const areMissing = missingAsOf === store.log.appendCount;
  const newIds = new Set(areMissing ? ids : await store.log.table.filterToMissingChangeIds(ids));
  const changes = offered.filter(
    (change) => newIds.delete(change.changeId) && !isEarly(change, store),
  );
  const parts = [...groupBy(changes, ({ tableName }) => tableName)].sort(
    ([one], [other]) => rankOf(one) - rankOf(other),
  );
  if (parts.length === 0 && finish) store.commit(finish, { sourceDeviceId: sender.deviceId });
  let hasDeferred = false;
  for (const [place, part] of parts.entries()) {
    if (place > 0 && place % TABLES_IN_A_TURN === 0) {
      await (sender.pause ?? nextTurn)();
      await store.db.whenWritable?.(); // a vacuum may have begun meanwhile
    }
    const last = part === parts.at(-1) ? finish : undefined;
    if (await applyPart(context, ...part, sender, last)) hasDeferred = true;
  }
  return hasDeferred;
}

/** Tries the held changes of records again, and rows that could not be written. */
export async function retryRecords(
  context: SyncContext,
  tracked: TrackedTable,
  recordIds: readonly string[],
  cause: ApplyCause = {},
): Promise<void> {
  const records = new Map(recordIds.map((id) => [id, []]));
  await writeRecords(context, tracked, records, cause, {
    onCollisions: (verdicts) => settleCollisions(tracked, verdicts),
  });
}

/** Opens a table. "unknown" may count later, once its definition or check is here; "unsynced" never does. */
export async function openForSync(
  context: SyncContext,
  tableName: string,
): Promise<TrackedTable | 'unknown' | 'unsynced'> {
  const { dataContext, store } = context;
  const isUnsynced = () => unsyncedTableNames(dataContext, store).has(tableName);
  if (isUnsynced()) return 'unsynced';
  const tracked = await openIfBuildable(dataContext, tableName);
  if (!tracked) return isUnsynced() ? 'unsynced' : 'unknown';
  const needsCheck = store.groupId && tracked.table.metaData.signedBy;
  return needsCheck && !writeCheckOf(context, tracked.table) ? 'unknown' : tracked;
}

export function rankOf(tableName: string): number {
  const rank = TABLE_ORDER.indexOf(tableName);
  return rank < 0 ? TABLE_ORDER.length : rank;
}

/** The name of the table to begin with. */
export function firstInOrder(byTableName: ReadonlyMap<string, unknown>): string {
  const [anyName = ''] = byTableName.keys();
  return TABLE_ORDER.find((name) => byTableName.has(name)) ?? anyName;
}

async function applyPart(
  context: SyncContext,
  tableName: string,
  changes: readonly Change[],
  { deviceId, isWriter, pause: pauseAfterSteps }: Sender,
  finish: Finish | undefined,
): Promise<boolean> {
  const tracked = await openForSync(context, tableName);
  if (typeof tracked === 'string') {
    context.store.commit(
      (commit) => {
        // A Reader's change is never held: held ones count as a Writer's.
        if (tracked === 'unknown' && isWriter) for (const change of changes) commit.hold(change);
        finish?.(commit);
      },
      { sourceDeviceId: deviceId },
    );
    return tracked === 'unknown' && !isWriter;
  }
  const { rows } = tracked.source;
  const fitting = changes.filter((change) => fitsTable(rows, change));
  const records = groupBy(fitting, ({ recordId }) => recordId);
  let hasDeferred = false;
  // A device's or user's row can come before the one that makes that user a member.
  const mayComeToCount = tableName === DEVICES_TABLE || tableName === USERS_TABLE;
  const pause = pausingEvery(CHECKS_IN_A_TURN, pauseAfterSteps);
  for (const [recordId, ofRecord] of isWriter ? [] : records) {
    if (mayComeToCount) await pause();
    const vouched = await selfVouching(context, rows, recordId, ofRecord);
    if (vouched.length > 0) records.set(recordId, vouched);
    else records.delete(recordId);
    hasDeferred ||= vouched.length === 0 && mayComeToCount;
  }
  if (tableName === DEVICES_TABLE && context.store.groupId) {
    await dropExcessDevices(context, rows, records);
  }
  const options = { finish, isFromWriter: isWriter };
  const cause = { sourceDeviceId: deviceId, pause: pauseAfterSteps };
  const hasDropped = await writeRecords(context, tracked, records, cause, options);
  return hasDeferred || hasDropped;
}

/** Answers whether refused changes were dropped, not held. */
async function writeRecords(
  context: SyncContext,
  { source: { rows } }: TrackedTable,
  records: ChangesByRecordId,
  cause: ApplyCause,
  { finish, isFromWriter = true, onCollisions }: WriteOptions,
): Promise<boolean> {
  const { store } = context;
  const check = writeCheckOf(context, rows);
  const keepsEdits = await mayKeepEdits(context, rows, records);
  let recordIds = [...records.keys()];
  let hasDropped = false;
  for (let round = 1; ; round++) {
    if (store.groupId && rows.tableName === MEMBERS_TABLE) {
      const known = await MembershipVersions.of(store);
      recordIds = known.withOtherRecords(recordIds, [...records.values()].flat());
    }
    const verdicts = rows.readRecords(recordIds).map((record) => {
      const held = record.held.filter((change) => fitsTable(rows, change));
      return openVerdict(record, [...(records.get(record.recordId) ?? []), ...held]);
    });
    const judged = verdicts.filter(({ record }) => !rows.mayBeLocalOnly(record)); // the rest are held
    const writtenMeanwhile = new Set<string>();
    if (check) {
      const stopWatching = store.onCommit(({ recordIdsByTableName }) => {
        for (const id of recordIdsByTableName.get(rows.tableName) ?? []) writtenMeanwhile.add(id);
      });
      try {
        await judgeAll(context, check, judged, isFromWriter, cause.pause);
        await store.db.whenWritable?.(); // a vacuum may have begun meanwhile
      } finally {
        stopWatching();
      }
    } else judged.forEach(acceptAll);
    for (const verdict of isFromWriter ? [] : verdicts) {
      if (dropRefusedArrivals(verdict)) hasDropped = true;
    }

    // From here to the commit there is no wait, so the other verdicts still hold.
    recordIds = recordIds.filter((id) => writtenMeanwhile.has(id));
    const current = verdicts.filter(({ record }) => !writtenMeanwhile.has(record.recordId));
    // Read before the transaction: inside, a read goes by a connection whose cache each commit empties.
    const hasEntries = store.db.getSync('SELECT 1 FROM SyncRecoveryQueue LIMIT 1') !== undefined;
    const collisions = store.commit(
      (commit) => {
        const options = { ...cause, keepsEdits, hasEntries };
        const colliding = writeVerdicts(context, commit, current, options);
        if (recordIds.length === 0) finish?.(commit);
        return colliding;
      },
      { sourceDeviceId: cause.sourceDeviceId },
    );
    if (collisions.length > 0) onCollisions?.(collisions);
    if (recordIds.length === 0) break;
    if (round === MAX_CHECK_ROUNDS) throw new Error(`Records of ${rows.tableName} keep changing`);
  }
  return hasDropped;
}

/** Whether this device keeps rows edited since their delete. A Reader's does not: nobody would take them from it. */
async function mayKeepEdits(
  { dataContext, store }: SyncContext,
  rows: TrackedRows,
  records: ChangesByRecordId,
): Promise<boolean> {
  const hasDelete = [...records.values()].some((changes) =>
    changes.some(({ op }) => op === 'delete'),
  );
  if (!hasDelete || !keepsLaterEdits(rows)) return false;
  const { groupId } = store;
  // To ask for one's role in a group that has just been removed would put it back on the list.
  if (groupId && !dataContext.userContext.groupDataContexts.has(groupId)) return false;
  const mayWrite = await store.mayWrite();
  await store.db.whenWritable?.(); // a vacuum may have begun meanwhile
  return mayWrite;
}

/** Answers those whose rows broke a unique index. */
function writeVerdicts(
  { store }: SyncContext,
  commit: Commit,
  verdicts: readonly Verdict[],
  { hasEntries, ...cause }: ApplyCause & { hasEntries: boolean },
): Verdict[] {
  // Deletes first: they free unique values that rows of the same page may need.
  const isDelete = ({ accepted, checkedRow, hasValid }: Verdict) =>
    Number(hasValid ? !checkedRow : accepted.some(({ op }) => op === 'delete'));
  return verdicts
    .toSorted((a, b) => isDelete(b) - isDelete(a))
    .filter((verdict) => {
      const { tableName, recordId } = verdict.record;
      for (const { createdAt } of verdict.arrivals) store.log.table.clock.observe(createdAt);
      const entry = hasEntries
        ? store.recoveryQueue.findRecordSync(tableName, recordId)
        : undefined;
      return writeVerdict(commit, verdict, entry, cause)?.kind === 'unique-conflict';
    });
}
