/*
 * Each request of the data explorer is answered here against the default data context, which is
 * looked up anew for the request, so nothing is kept between calls. Arguments arrive as unknown
 * values and are checked before they reach a database. SQL takes one of two paths: a bounded read,
 * or a write that the page must have allowed. Upkeep work shares one wrapper that logs its start
 * and end and turns a failure into a short message for the page.
 */
import { z } from 'zod';
import type { PeerGroupDevice } from '../../orvel-device/net/connection-manager';
import { connectionManagerPromise } from '../../orvel-device/net/managers';
import { getDefaultDataContext } from '../../sdk/context/current';
import { storeNameOf } from '../../sdk/data/groups/store-name';
import { databaseOfStore } from '../../sdk/data/store-database';
import { parseInput } from '../../sdk/orm/schema/parse-input';
import { errorMessage } from '../../sdk/util/errors';
import type {
  DataExplorerApi,
  ExplorerContext,
  ExplorerDeletedTable,
  ExplorerQueryResult,
} from '../../shared/data-explorer';
import { BRIDGE_CHANNELS } from '../../shared/desktop-bridge';
import { readBoundedQuery } from '../database/bounded-query';
import { handleTrustedRequest } from '../window/registry';
import { listTables } from './table-sizes';

const WRITES_ARE_OFF =
  'Write operations require enabling writes. Check "Enable Writes" and try again.';

/** Answers the data explorer's requests, for the application's own page only. */
export function initializeDataExplorerHandlers(): void {
  // The name picks both the channel and the type that the answer must return, so a handler under
  // the wrong name fails to compile if its result differs. Arguments stay unknown, since types say
  // nothing about what a page really sends.
  const handle = <Name extends keyof DataExplorerApi>(
    name: Name,
    answer: (...args: unknown[]) => ReturnType<DataExplorerApi[Name]>,
  ) => handleTrustedRequest(BRIDGE_CHANNELS[name], answer);

  handle('getCurrentContext', handleGetCurrentContext);
  handle('getAllTables', async () => listTables(await getDefaultDataContext()));
  handle('executeQuery', handleExecuteQuery);
  handle('compactDatabase', handleCompactDatabase);
  handle('resetChangeTracking', handleResetChangeTracking);
  handle('deleteTable', handleDeleteTable);
  handle('getDeletedTables', handleGetDeletedTables);
}

async function handleGetCurrentContext(): Promise<ExplorerContext> {
  const { userContext, dataContextId: contextId, groupId } = await getDefaultDataContext();
  if (!groupId) return { contextId, contextName: 'Personal Data', isPersonal: true };
  // A failed lookup and an empty name end alike: the group's id is shown instead, so a nameless
  // store doesn't fail the request.
  const name = await storeNameOf(userContext, groupId).catch(() => '');
  return { contextId, contextName: name || groupId, isPersonal: false };
}

async function handleExecuteQuery(
  query: unknown,
  isWriteEnabled: unknown,
): Promise<ExplorerQueryResult> {
  try {
    const sql = parseInput(z.string(), query, 'Invalid query');
    const database = databaseOfStore(await getDefaultDataContext());
    // A database without this check yields undefined, so its statements all count as writes. The
    // inner await keeps a failing read inside the try block, where it gets the same prefix as
    // other failures.
    if (await database.isReadOnlyQuery?.(sql)) return await readBoundedQuery(database, sql);
    // Only the boolean true opens the way: 1 or "true" from the page is refused.
    if (isWriteEnabled !== true) throw new Error(WRITES_ARE_OFF);
    // A database without a bounded way to write runs the statement directly.
    const { changes } = await (database.execBounded?.(sql) ?? database.exec(sql));
    return { columns: [], rows: [], rowCount: 0, isWriteOperation: true, changesCount: changes };
  } catch (error) {
    throw new Error(`Query execution failed: ${errorMessage(error)}`);
  }
}

async function handleCompactDatabase(cutoff: unknown): Promise<void> {
  // Null and a left-out cut-off both become undefined, while 0 stays a number and is passed on as
  // a cut-off.
  const before = parseInput(z.number().nullish(), cutoff, 'Invalid cut-off time') ?? undefined;
  await maintain((upkeep) => upkeep.compactDatabase(before), {
    started:
      before === undefined
        ? 'Starting database compaction...'
        : 'Starting EXTREME database compaction (all changes)...',
    done: 'Database compaction completed successfully',
    failed: 'Database compaction failed',
  });
}

function handleResetChangeTracking(): Promise<void> {
  return maintain((upkeep) => upkeep.resetChangeTracking(), {
    started: 'Starting change tracking reset...',
    done: 'Change tracking reset completed successfully',
    failed: 'Change tracking reset failed',
  });
}

async function handleDeleteTable(name: unknown): Promise<void> {
  // Checked before the upkeep starts, so a bad name is refused without a log line about a
  // deletion.
  const tableName = parseInput(z.string(), name, 'Invalid table name');
  await maintain((upkeep) => upkeep.deleteTable(tableName), {
    started: `Deleting table "${tableName}"...`,
    done: `Table "${tableName}" deleted successfully`,
    failed: 'Failed to delete table',
    failedInLog: `Failed to delete table "${tableName}"`,
  });
}

async function handleGetDeletedTables(): Promise<ExplorerDeletedTable[]> {
  const { tableContainer } = await getDefaultDataContext();
  const definitions = await tableContainer.getDeletedTableDefinitions();
  return definitions.map(({ name, tableId, deleted }) => ({
    tableName: name,
    tableId,
    deletedAt: deleted?.toJSON() ?? String(deleted),
  }));
}

/**
 * The lookups of the store and of its device are inside the try block too, so their failures are
 * logged and reworded like those of the work itself. The log gets the whole error, the page only
 * its message.
 */
async function maintain(
  work: (upkeep: PeerGroupDevice) => Promise<unknown>,
  texts: { started: string; done: string; failed: string; failedInLog?: string },
): Promise<void> {
  console.log(`[Data Explorer] ${texts.started}`);
  try {
    const store = await getDefaultDataContext();
    await work((await connectionManagerPromise).getPeerGroupDevice(store));
    console.log(`[Data Explorer] ${texts.done}`);
  } catch (error) {
    console.error(`[Data Explorer] ${texts.failedInLog ?? texts.failed}:`, error);
    throw new Error(`${texts.failed}: ${errorMessage(error)}`);
  }
}
