/*
 * Keeps console lines as rows of a system table and deletes them once they are a day old.
 * Constructing the table starts timers that call `deleteOldLogs`, which either empties the whole
 * table or deletes the rows below a cutoff, in one SQL statement where the data source chain has
 * an SQL layer and row by row otherwise. Code that needs the table awaits `ConsoleLogs()`, which
 * looks it up through the user context. A failed scheduled cleanup is reported on `savedConsole`.
 */
import { z } from 'zod';
import { getUserContext } from '../context/current';
import { defineSystemTable } from '../data/system-table';
import { schemaToFields, zodAnyObjectOrArray, zodPeerId } from '../orm/schema/field-schemas';
import { dataSourceChain } from '../orm/sources/data-source-chain';
import { SQLDataSource } from '../orm/sql/sql-data-source';
import { ProxyClientTableMethodCalls } from '../orm/table/remote-table-methods';
import { Table } from '../orm/table/table';
import { FieldType, type ITableMetaData, type TableDependencies } from '../orm/types';
import { savedConsole } from '../util/saved-console';
import { unrefTimer } from '../util/timers';
import { getTimestamp } from '../util/timestamp';

/**
 * These are also method names: the console proxy indexes `console`, `savedConsole` and `Logger`
 * with them, so a new level needs a method on all three.
 */
export const LOG_LEVELS = ['debug', 'info', 'log', 'warn', 'error'] as const;
export type LogLevel = (typeof LOG_LEVELS)[number];

export const consoleLogSchema = z.object({
  logId: zodPeerId,
  timestamp: z
    .number()
    .default(() => getTimestamp())
    .describe('The timestamp the log was created created'),
  level: z.enum(LOG_LEVELS).describe('The log level'),
  process: z.string().describe('The process that generated the log (e.g., main, renderer, worker)'),
  processInstanceId: z.string().describe('Unique ID for this process instance to filter own logs'),
  source: z.string().optional().describe('The source file or module that generated the log'),
  message: z.string().describe('The log message'),
  context: zodAnyObjectOrArray.optional().describe('Additional structured context data'),
  stackTrace: z.string().optional().describe('Stack trace for errors'),
});
export type ConsoleLog = z.infer<typeof consoleLogSchema>;

/**
 * A caller's "now" is already a little old when it is checked. With 5000, a cutoff taken 3 seconds
 * ago still means "clear everything", while one taken 6 seconds ago is an ordinary cutoff.
 */
export const CLEAR_ALL_CUTOFF_SLACK_MS = 5000;
const DAY_MS = 86_400_000;
const FIRST_CLEANUP_WITHIN_MS = 60_000;

export class ConsoleLogsTable extends Table<ConsoleLog> {
  readonly LOG_CLEANUP_INTERVAL = DAY_MS;
  logCleanupInitialized = false;

  constructor(metaData: ITableMetaData, dependencies: TableDependencies<ConsoleLog>) {
    super(metaData, dependencies);
    // A line does not wait for the disk, which would hold up the whole host.
    const store = this.resolveSqlDataSource();
    if (store) store.isFlushedLater = true;
    // Not awaited, as a constructor cannot wait; the catch keeps a failure from becoming an
    // unhandled rejection.
    this.initializeLogCleanup().catch(reportCleanupFailure);
  }

  @ProxyClientTableMethodCalls()
  async initializeLogCleanup(): Promise<void> {
    if (this.logCleanupInitialized) return;
    // Set before the timers are made, so that a second call returns early and does not start a
    // second pair.
    this.logCleanupInitialized = true;
    const cleanUp = () => {
      // Checked on each run, because the timers can outlast the user context. Without a data
      // context the check passes and the cleanup runs.
      if (!this.dataContext?.userContext.disposed) this.deleteOldLogs().catch(reportCleanupFailure);
    };
    // The interval first fires after a full day, so a process that lives for less would not clean
    // up on schedule without this earlier run. A random value of 0.25 puts it at 15 seconds.
    unrefTimer(setTimeout(cleanUp, Math.random() * FIRST_CLEANUP_WITHIN_MS));
    unrefTimer(setInterval(cleanUp, this.LOG_CLEANUP_INTERVAL));
  }

  /**
   * The comparison is strict: a row stamped exactly at the cutoff stays. A cutoff close to now or
   * in the future takes the clear-all path instead.
   */
  @ProxyClientTableMethodCalls()
  async deleteOldLogs(cutoff: number = Date.now() - DAY_MS): Promise<void> {
    if (isClearAllCutoff(cutoff)) return this.#clearAll();
    // Counted before the delete, so it can differ from `changes` if rows arrive in between.
    const expectedCount = await this.count({ timestamp: { $lt: cutoff } });
    if (expectedCount === 0) {
      console.log(`No old logs to clean up older than ${new Date(cutoff).toISOString()}`);
      return;
    }
    const store = this.resolveSqlDataSource();
    if (store) {
      // Removes the rows without loading them or calling `delete` for each. The quoted name has to
      // match the `name` given to `defineSystemTable`.
      const { changes } = await store.db.exec(
        'DELETE FROM "ConsoleLogs" WHERE "timestamp" < $timestamp',
        { timestamp: cutoff },
      );
      console.log(`bulk deleted ${expectedCount} logs, changes: ${changes}`);
    } else {
      console.log(`cursor deleted ${await this.#deleteOneByOne(cutoff)} logs`);
    }
    console.log('cleaned up console logs', { expectedCount });
  }

  resolveSqlDataSource(): SQLDataSource<ConsoleLog> | undefined {
    return dataSourceChain(this.dataSource).find((layer) => layer instanceof SQLDataSource);
  }

  async #clearAll(): Promise<void> {
    const { dataSource } = this;
    const store = this.resolveSqlDataSource();
    if (store) {
      console.log('clearing all console logs via drop+recreate');
      await store.recreateTable();
      console.log('cleared all console logs');
    } else if ('clearTable' in dataSource && typeof dataSource.clearTable === 'function') {
      await dataSource.clearTable();
      console.log('cleared all console logs via clearTable');
    } else {
      console.warn('clear-all requested but no SQL data source available');
    }
  }

  /**
   * Deletes are awaited in turn, so if one throws, the rows before it stay deleted and the count
   * is lost.
   */
  async #deleteOneByOne(cutoff: number): Promise<number> {
    let deleted = 0;
    for await (const row of this.cursor(
      { timestamp: { $lt: cutoff } },
      { sortBy: ['-timestamp'] },
    )) {
      await this.delete(row.logId);
      deleted++;
    }
    return deleted;
  }
}

export const consoleLogsOf = defineSystemTable({
  name: 'ConsoleLogs',
  description: 'System-wide console log entries with cross-process visibility.',
  primaryKeyName: 'logId',
  localOnly: true,
  indexes: ['timestamp', 'level', 'process', 'processInstanceId'].map((name) => ({
    fields: [name],
  })),
  schema: consoleLogSchema,
  // Left as "any", which a union gives, the context would be read back as its JSON text.
  fields: schemaToFields(consoleLogSchema).map((field) =>
    field.name === 'context' ? { ...field, type: FieldType.object } : field,
  ),
  tableClass: ConsoleLogsTable,
});

export const consoleLogsMetaData = consoleLogsOf.metaData;

/** Always the personal store's table, whichever group is active. */
export async function ConsoleLogs(): Promise<ConsoleLogsTable> {
  return consoleLogsOf((await getUserContext()).userDataContext);
}

export function isClearAllCutoff(cutoff: number): boolean {
  return cutoff >= Date.now() - CLEAR_ALL_CUTOFF_SLACK_MS;
}

/**
 * Goes to `savedConsole`, so that the report does not itself become a row when the console is
 * proxied.
 */
function reportCleanupFailure(error: unknown): void {
  savedConsole.error('[console-logger] Failed to clean up old logs:', error);
}
