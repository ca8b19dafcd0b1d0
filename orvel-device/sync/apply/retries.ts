import { nextTurn, pausingEvery } from '../../../sdk/util/timers';
import { HELD } from '../../store/change-log';
import type { CommitSummary } from '../../store/commit';
import { isRanked, MEMBERS_TABLE, USERS_TABLE } from '../../store/table-kinds';
import { type SyncContext, writeCheckOf } from '../context';
import { firstInOrder, openForSync, retryRecords, TABLES_IN_A_TURN } from './apply-changes';
import { type GroupLeader, leadersOfGroup } from './memberships';
import { recordsToRank } from './ranking';
import { recheckUnsignedEra } from './unsigned-era';

const RECORDS_AT_ONCE = 200;

const ANY_UNSETTLED = `SELECT 1 FROM ChangeTrackingV2 WHERE supersededAt = ${HELD}
  UNION ALL SELECT 1 FROM SyncRecoveryQueue LIMIT 1`;

/** What is to be tried again in one table. */
interface Due {
  /** "checked": the held changes, if the table has a write check. "all": those and the queue. */
  scope?: 'checked' | 'all';
  readonly recordIds: Set<string>;
}

/** Keeps track of the held changes and unwritten rows whose circumstances have changed. */
export class Retries {
  readonly #context: SyncContext;
  readonly #dueByTableName = new Map<string, Due>();
  /** The leaders under whom a ranked table's rows were last judged, by the table's name. */
  readonly #rankedUnder = new Map<string, string>();
  /** What is due in every table that turns out to have something unsettled. */
  #scopeOfAll: Due['scope'];

  constructor(context: SyncContext) {
    this.#context = context;
  }

  get isDue(): boolean {
    return this.#scopeOfAll !== undefined || this.#dueByTableName.size > 0;
  }

  /** A start counts as a change of definitions: the program may have been upgraded. */
  noteChangeOf(changed: 'authority' | 'definitions'): void {
    this.#scopeOfAll = changed === 'definitions' ? 'all' : (this.#scopeOfAll ?? 'checked');
  }

  noteCommit({ recordIdsByTableName, isLocal }: CommitSummary): void {
    // An Admin's next profile waits for what its key has signed.
    if (recordIdsByTableName.has(MEMBERS_TABLE) && this.#isUnsettled(USERS_TABLE)) {
      this.#dueOf(USERS_TABLE).scope ??= 'checked';
    }
    for (const [tableName, recordIds] of recordIdsByTableName) {
      if (!this.#isUnsettled(tableName)) continue;
      // Changes from afar have met the held ones of their record already. Any write may free a value.
      for (const id of [...(isLocal ? recordIds : []), ...this.#collidingIds(tableName)]) {
        this.#dueOf(tableName).recordIds.add(id);
      }
    }
  }

  /** Tries all that is due again, and what becomes due by that, until nothing moves. */
  async run(pause = nextTurn): Promise<void> {
    const pauseBetweenTables = pausingEvery(TABLES_IN_A_TURN, pause);
    while (this.isDue) {
      if (this.#scopeOfAll) {
        // In turn: a page that was judged before the change may not have held its refusals yet.
        await this.#context.exclusively(async () => this.#markUnsettledTables());
        continue;
      }
      const tableName = firstInOrder(this.#dueByTableName);
      const due = this.#dueOf(tableName);
      this.#dueByTableName.delete(tableName);
      await pauseBetweenTables(); // a member can name any number of tables that this device doesn't know
      try {
        await this.#retryTable(tableName, due, pause);
      } catch (error) {
        this.#dueOf(tableName).scope = 'all';
        throw error;
      }
    }
  }

  #markUnsettledTables(): void {
    const { dataContext, store } = this.#context;
    const { tableDefinitions } = dataContext.tableContainer;
    // At a start each package is a change of definitions, and mostly nothing waits in any table.
    const isAnyUnsettled = store.db.getSync(ANY_UNSETTLED) !== undefined;
    for (const tableName of store.log.tableNames()) {
      const isSettled =
        !isRanked(tableName, store.groupId !== undefined) &&
        !tableDefinitions.get(tableName)?.metaData.signedBy &&
        !(isAnyUnsettled && this.#isUnsettled(tableName));
      if (isSettled) continue;
      const due = this.#dueOf(tableName);
      if (due.scope !== 'all') due.scope = this.#scopeOfAll;
    }
    this.#scopeOfAll = undefined;
  }

  async #retryTable(tableName: string, due: Due, pause: typeof nextTurn): Promise<void> {
    const context = this.#context;
    const opened = await openForSync(context, tableName);
    if (typeof opened === 'string') return;
    if (due.scope === 'all') await recheckUnsignedEra(context, opened);
    const { rows } = opened.source;
    const leaders = due.scope && rows.isRanked ? await this.#newLeaders(tableName) : undefined;
    for (const id of leaders ? recordsToRank(rows, leaders) : []) due.recordIds.add(id);
    const retry = async (recordIds: readonly string[]) => {
      await context.exclusively(async () => {
        const tracked = await openForSync(context, tableName);
        if (typeof tracked !== 'string') await retryRecords(context, tracked, recordIds, { pause });
      });
      await pause();
    };
    const hasCheck = !!writeCheckOf(context, opened.table);
    for (const recordIds of this.#pagesOf(tableName, due, hasCheck)) await retry(recordIds);
    if (leaders) this.#rankedUnder.set(tableName, JSON.stringify(leaders));
  }

  /** The leaders under whom to rank the table again, or nothing if it was ranked under the same ones already. */
  async #newLeaders(tableName: string): Promise<GroupLeader[] | undefined> {
    const { userContext, dataContextId } = this.#context.dataContext;
    // To ask for its authority would open a group again that the user has just removed.
    const isOpen = userContext.groupDataContexts.get(dataContextId) === this.#context.dataContext;
    const leaders = isOpen ? await leadersOfGroup(this.#context) : [];
    const isKnown = !isOpen || this.#rankedUnder.get(tableName) === JSON.stringify(leaders);
    return isKnown ? undefined : leaders;
  }

  *#pagesOf(tableName: string, { scope, recordIds }: Due, hasCheck: boolean): Generator<string[]> {
    const { db, log } = this.#context.store;
    if (scope === 'all' || (scope && hasCheck)) {
      yield* log.heldRecordIdPages(tableName, RECORDS_AT_ONCE);
    }
    if (scope === 'all') {
      const sql = 'SELECT recordId FROM SyncRecoveryQueue WHERE tableName = ?';
      for (const row of db.allSync(sql, [tableName])) recordIds.add(String(row.recordId));
    }
    const ids = [...recordIds];
    while (ids.length > 0) yield ids.splice(0, RECORDS_AT_ONCE);
  }

  #dueOf(tableName: string): Due {
    const due = this.#dueByTableName.get(tableName) ?? { recordIds: new Set() };
    this.#dueByTableName.set(tableName, due);
    return due;
  }

  #isUnsettled(tableName: string): boolean {
    const sql = `SELECT 1 FROM ChangeTrackingV2 WHERE tableName = ? AND supersededAt = ${HELD}
      UNION ALL SELECT 1 FROM SyncRecoveryQueue WHERE tableName = ? LIMIT 1`;
    return this.#context.store.db.getSync(sql, [tableName, tableName]) !== undefined;
  }

  #collidingIds(tableName: string): string[] {
    const rows = this.#context.store.db.allSync<{ recordId: string }>(
      `SELECT recordId FROM SyncRecoveryQueue
      WHERE tableName = ? AND parkedReason IN ('unique-conflict', 'unresolvable')`,
      [tableName],
    );
    return rows.map(({ recordId }) => recordId);
  }
}
