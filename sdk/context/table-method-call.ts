/*
 * Answers table calls that arrive over RPC by name. A call passes through opening the store,
 * finding the table, checking that the method may be called remotely and checking its save
 * options, and only then runs. A failure at any of these steps rejects the call before the method
 * is touched.
 */
import { Groups } from '../data/groups/groups';
import { isClient, rpcServerCalls } from '../events/rpc';
import type { TableContainer } from '../orm/table/container';
import { checkRemoteTableSaveOptions, isRemotelyCallable } from '../orm/table/remote-table-methods';
import type { Table } from '../orm/table/table';
import { getUserContext } from './current';
import type { DataContext } from './data-context';

/** Runs a window's table call on the host's own table. */
async function tableMethodCall(
  dataContextId: string,
  tableName: string,
  methodName: string,
  ...args: unknown[]
): Promise<unknown> {
  if (!tableName) throw new Error('tableName is required for tableMethodCall');
  if (!dataContextId) {
    console.warn(
      'dataContextId not provided to tableMethodCall - defaulting to user context.  This is discouraged. If userDataContext was intended then pass it in explicitly.',
    );
  }
  const { tableContainer } = await openStore(dataContextId);
  const table = await findTable(tableContainer, tableName);
  // The name arrives from another process, where our types do not bind, so its type is tested
  // before the lookup.
  const method = typeof methodName === 'string' ? Reflect.get(table, methodName) : undefined;
  if (typeof method !== 'function' || !isRemotelyCallable(methodName, method)) {
    throw new Error(`Method ${methodName} not found on table ${tableName}`);
  }
  checkRemoteTableSaveOptions(methodName, args);
  return method.apply(table, args);
}

/** Opens the store, unless its group was removed: a late call would have that listed and synchronised again. */
async function openStore(dataContextId: string): Promise<DataContext> {
  const userContext = await getUserContext();
  const { userId, userDataContext, groupDataContexts } = userContext;
  // The personal row is read only for a group that has no open context. A group without such a row
  // is let through.
  const isOpen = !dataContextId || dataContextId === userId || groupDataContexts.has(dataContextId);
  if (!isOpen && (await Groups(userDataContext).get(dataContextId))?.disabled) {
    throw new Error(`Group ${dataContextId} is removed`);
  }
  return userContext.getDataContext(dataContextId);
}

async function findTable(container: TableContainer, tableName: string): Promise<Table> {
  try {
    return container.getTableByName(tableName);
  } catch (error) {
    // Tried only after the lookup by name has thrown. If there is no fallback either, the caller
    // gets that first error.
    const fallback = await container.getFallbackTable(tableName);
    if (!fallback) throw error;
    return fallback;
  }
}

if (!isClient) rpcServerCalls.tableMethodCall = tableMethodCall;
