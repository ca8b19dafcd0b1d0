import {
  type ChangeCount,
  COUNT_CHANGES_PAGE_SIZE,
  type CountChangesRequest,
  countedIdRange,
  parseCountChangesRequest,
} from '../../../sdk/data/changes/count-changes';
import { nextTurn } from '../../../sdk/util/timers';
import type { TrackedStore } from '../../store/tracked-store';
import { unsyncedTableNames } from '../../store/tracked-tables';
import type { SyncContext } from '../context';
import type { CountAnswer } from '../exchange/protocol';

/** A digest takes some microseconds a change: this many block the host for a few hundredths of a second. */
const CHANGES_AT_ONCE = 10_000;

/** The count and digest of the changes that this store serves. */
export async function countServedChanges(
  { dataContext, store }: Pick<SyncContext, 'dataContext' | 'store'>,
  unparsed: unknown,
  pause = nextTurn,
): Promise<CountAnswer> {
  const { excludedTableNames: unwanted = [], ...request } = parseCountChangesRequest(unparsed);
  const unsynced = unsyncedTableNames(dataContext, store);
  const counts: ChangeCount[] = [];
  for (const tableName of request.tableName ? [request.tableName] : store.log.tableNames()) {
    if (unsynced.has(tableName) || unwanted.includes(tableName)) continue;
    counts.push(...(await countTable(store, { ...request, tableName }, pause)));
  }
  return { excludedTableNames: [...unsynced], counts };
}

async function countTable(
  store: TrackedStore,
  request: CountChangesRequest,
  pause: () => Promise<void>,
): Promise<ChangeCount[]> {
  const counts: ChangeCount[] = [];
  let { afterPrefix } = request;
  for (;;) {
    const rest = { ...request, afterPrefix };
    const [lastId, nextId] = endOfSlice(store, rest);
    const slice = await store.log.table.countChanges({ ...rest, before: nextId ?? rest.before });
    for (const count of slice) addCount(counts, count);
    if (!nextId || counts.length > COUNT_CHANGES_PAGE_SIZE) break;
    // A slice that fills a page is cut short by it, unless its last group reaches to its end.
    const isCutShort =
      slice.length === COUNT_CHANGES_PAGE_SIZE && !lastId?.startsWith(slice.at(-1)?.prefix ?? '');
    if (isCutShort) break;
    afterPrefix = lastId;
    await pause();
  }
  return counts.slice(0, COUNT_CHANGES_PAGE_SIZE);
}

/** The last id of the first slice of a request's changes, and the one after it. */
function endOfSlice({ db }: TrackedStore, request: CountChangesRequest): string[] {
  const rows = db.allSync<{ changeId: string }>(
    `SELECT changeId FROM ChangeTrackingV2
    WHERE tableName = ? AND supersededAt IS NULL AND changeId >= ? AND changeId < ?
    ORDER BY changeId LIMIT 2 OFFSET ${CHANGES_AT_ONCE - 1}`,
    [request.tableName, ...countedIdRange(request)],
  );
  return rows.map(({ changeId }) => changeId);
}

function addCount(counts: ChangeCount[], next: ChangeCount): void {
  const last = counts.at(-1);
  if (!last || last.prefix !== next.prefix) {
    counts.push(next);
    return;
  }
  const addends = next.sums.split(':').map(BigInt);
  last.count += next.count;
  last.sums = last.sums
    .split(':')
    .map((sum, index) => BigInt(sum) + addends[index]!)
    .join(':');
}
