/*
 * Finds changes that one store has and another may lack without listing all ids: both sides count
 * and digest their changes, and ranges that differ are split further, down to single ids. A
 * comparison runs one way, from a holder to the other side. The remote device is the holder when
 * this store looks for what it is missing, and this store is the holder when it asks whether the
 * remote could replace it. A differing range is only a suspicion, so both functions then examine
 * the changes themselves, and both return false when the comparison ran out of requests.
 */
import {
  type ChangeCount,
  COUNT_CHANGES_PAGE_SIZE,
  type CountChangesRequest,
} from '../../../sdk/data/changes/count-changes';
import { groupBy } from '../../../sdk/util/group-by';
import { ID_LENGTH } from '../../../sdk/util/id-digits';
import { MAX_ID } from '../../../sdk/util/ids';
import { isDominated } from '../../store/active-set';
import { type Change, timeToIdPrefix } from '../../store/change';
import { CHANGE_COLUMNS } from '../../store/change-log';
import { hasSignedRows, isRanked } from '../../store/table-kinds';
import { fitsTable, isEarly, selfVouching } from '../apply/admission';
import { openForSync } from '../apply/apply-changes';
import type { SyncContext } from '../context';
import type { CountAnswer } from '../exchange/protocol';
import type { RemoteStore } from '../exchange/remote-store';
import { countServedChanges } from './count-changes';

/** Younger changes may simply be on their way. */
const SETTLED_AGE_MS = 3_600_000;
/** Ids that share five characters were made within some seventeen hours. */
const FIRST_PREFIX_LENGTH = 5;
/** The other device chooses its answers, and could keep a comparison going for ever. */
const MAX_REQUESTS = 2000;

/**
 * Stands for either side, local or remote, so that the same search works in both directions.
 */
type Counter = (request: CountChangesRequest) => Promise<CountAnswer>;

/** Finds where one side has ids that the other may lack, by counting ever smaller ranges of ids. */
export class Comparison {
  /** Whether it gave up before the end. */
  isTruncated = false;
  readonly #holder: Counter;
  readonly #other: Counter;
  /**
   * Both sides get the same upper bound, without which their counts could not be compared.
   */
  readonly #before: string;
  readonly #maxRequests: number;
  #requestCount = 0;

  constructor(holder: Counter, other: Counter, before: string, maxRequests = MAX_REQUESTS) {
    this.#holder = holder;
    this.#other = other;
    this.#before = before;
    this.#maxRequests = maxRequests;
  }

  /**
   * Goes by the holder's tables: one that only the other side has is left out, and one that the
   * other side lacks differs. These two requests do not count towards the limit.
   */
  async differingTables(): Promise<ChangeCount[]> {
    const request = { before: this.#before };
    const [held, other] = await Promise.all([this.#holder(request), this.#other(request)]);
    const countsByName = new Map(other.counts.map((count) => [count.tableName, count]));
    return held.counts.filter((count) => !isSame(count, countsByName.get(count.tableName)));
  }

  /** The holder's ids in those parts of a range in which the two sides differ. */
  async *suspectIds({ tableName, prefix = '', count }: ChangeCount): AsyncGenerator<string[]> {
    // A large table is first grouped by 5 characters, and a differing group that is still larger
    // than a page by 7, then 9, and so on. A range that fits on one page goes straight to full
    // ids, since further counting would save nothing.
    const longer = Math.max(prefix.length + 2, FIRST_PREFIX_LENGTH);
    const prefixLength = count <= COUNT_CHANGES_PAGE_SIZE ? ID_LENGTH : Math.min(longer, ID_LENGTH);
    if (prefixLength === ID_LENGTH) {
      // The other side is not asked at this depth, so ids that it has come along too; the callers
      // filter them out.
      yield await this.idsOf(tableName, prefix);
      return;
    }
    const request = { before: this.#before, tableName, prefix, prefixLength };
    const held = await this.#groups(this.#holder, request);
    const other = await this.#groups(this.#other, request);
    for (const [longerPrefix, group] of held) {
      if (!isSame(group, other.get(longerPrefix))) yield* this.suspectIds(group);
    }
  }

  /** All that the holder has of a table, or of those ids that begin alike. */
  async idsOf(tableName: string, prefix = ''): Promise<string[]> {
    const request = { before: this.#before, tableName, prefix, prefixLength: ID_LENGTH };
    // At full length each group is a single id, so the keys are the ids.
    return [...(await this.#groups(this.#holder, request)).keys()];
  }

  async #groups(counter: Counter, request: CountChangesRequest): Promise<Map<string, ChangeCount>> {
    const groups = new Map<string, ChangeCount>();
    for (let afterPrefix: string | undefined; ; ) {
      // With the limit at 2000, the request that would be number 2001 is not made. From then on
      // each call returns at once, so a recursion under way ends without more requests, and its
      // results are incomplete.
      this.isTruncated ||= ++this.#requestCount > this.#maxRequests;
      if (this.isTruncated) return groups;
      const { counts } = await counter({ ...request, ...(afterPrefix && { afterPrefix }) });
      for (const group of counts) {
        const { prefix = '', tableName } = group;
        // The remote side chooses what it answers, so groups of another table or length are
        // dropped.
        const isAsked = tableName === request.tableName && prefix.length === request.prefixLength;
        if (isAsked) groups.set(prefix, group);
      }
      // A full page may have more behind it. If it happens to be the last, one more request comes
      // back empty and ends the loop.
      if (counts.length < COUNT_CHANGES_PAGE_SIZE) return groups;
      afterPrefix = counts.at(-1)?.prefix;
    }
  }
}

/** Hands over, in batches, the changes of the other device that this one should have. False when it was cut short. */
export async function findMissingChanges(
  context: SyncContext,
  remote: RemoteStore,
  isWriter: boolean,
  take: (missing: Change[]) => void | Promise<void>,
): Promise<boolean> {
  const { groupId, log, now } = context.store;
  const comparison = new Comparison(
    (request) => remote.count(request),
    (request) => countServedChanges(context, request),
    timeToIdPrefix(now() - SETTLED_AGE_MS),
  );
  for (const table of await comparison.differingTables()) {
    const tracked = await openForSync(context, table.tableName);
    if (tracked === 'unsynced') continue;
    // Changes from a peer that is not a writer must prove themselves by signature, which takes a
    // known table with signed rows.
    if (!isWriter && (tracked === 'unknown' || !hasSignedRows(tracked.table))) continue;
    const rows = tracked === 'unknown' ? undefined : tracked.source.rows;

    const isMissing = async (change: Change) => {
      const { tableName, recordId } = change;
      if (tableName !== table.tableName || isEarly(change, context.store)) return false;
      const { active } = log.liveChangesOf(tableName, recordId);
      // A change that is overruled here would alter nothing, so it is not missing although its id
      // is.
      if (isDominated(change, active, isRanked(tableName, groupId !== undefined))) return false;
      // Only a writer's change to an unknown table gets here, and there are no rows to check it
      // against.
      if (!rows) return true;
      if (!fitsTable(rows, change)) return false;
      return isWriter || (await selfVouching(context, rows, recordId, [change])).length > 0;
    };
    for await (const ids of comparison.suspectIds(table)) {
      // The suspect ranges also contain ids that this store has; they are removed before anything
      // is fetched.
      for await (const offered of remote.get(await log.table.filterToMissingChangeIds(ids))) {
        const missing: Change[] = [];
        for (const change of await remote.complete(offered, { isSigned: !isWriter })) {
          if (await isMissing(change)) missing.push(change);
        }
        // Waiting here holds back the next batch until this one is dealt with.
        if (missing.length > 0) await take(missing);
      }
    }
  }
  return !comparison.isTruncated;
}

/** Whether the other device could give back every active change of this store, or a later one. */
export async function holdsAllOf(
  context: Pick<SyncContext, 'dataContext' | 'store'>,
  remote: RemoteStore,
): Promise<boolean> {
  // Here the bound is the highest id, so that young changes count too.
  const comparison = new Comparison(
    (request) => countServedChanges(context, request),
    (request) => remote.count(request),
    MAX_ID,
  );
  const { db, groupId } = context.store;
  for (const table of await comparison.differingTables()) {
    // The value is loaded only where the ranking by role needs it.
    const isByRole = isRanked(table.tableName, groupId !== undefined);
    for await (const ids of comparison.suspectIds(table)) {
      const lacking = await remote.filterToLacking(ids);
      const ours = db.allSync<Change>(
        `SELECT ${CHANGE_COLUMNS}, ${isByRole ? 'value' : 'NULL AS value'} FROM ChangeTrackingV2
        WHERE changeId IN (SELECT value FROM json_each(?))`,
        [JSON.stringify(lacking)],
      );
      for (const [recordId, changes] of groupBy(ours, (change) => change.recordId)) {
        const theirs = await remote.activeChangesOf(table.tableName, recordId);
        // An id that the other device lacks is no loss if its own active changes overrule it. The
        // first change that is not overruled settles the answer.
        if (!changes.every((change) => isDominated(change, theirs, isByRole))) return false;
      }
    }
  }
  return !comparison.isTruncated;
}

/**
 * The sums are needed besides the count: if each side lacks one change of the other's, the counts
 * are equal. An absent group differs from any present one.
 */
function isSame(one: ChangeCount, other: ChangeCount | undefined): boolean {
  return one.count === other?.count && one.sums === other.sums;
}
