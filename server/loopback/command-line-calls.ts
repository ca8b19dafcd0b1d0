/*
 * Fills in the server calls that query local data, list connected devices and reach into a remote
 * device. Remote calls go through onDevice, which turns the store name into an id and passes a
 * contract definition to callOnDevice; operate narrows this to the device operations tools, while
 * logs use a contract of their own. Both database queries check the access setting first. The
 * handlers take effect by assignment to rpcServerCalls, so installCommandLineCalls must run before
 * a client makes these calls.
 */
import { z } from 'zod';
import { callOnDevice } from '../../orvel-device/net/call-on-device';
import { connectionManagerPromise } from '../../orvel-device/net/managers';
import { getUserContext } from '../../sdk/context/current';
import type { ContractConsumer, ContractShape } from '../../sdk/contracts/consumer/consumer';
import { chooseDataContext } from '../../sdk/contracts/router/data-context';
import {
  type DeviceOperationsContract,
  getDeviceOperationsContractDefinition,
} from '../../sdk/contracts/system/device-operations';
import { getLogsContractDefinition, type LogsContract } from '../../sdk/contracts/system/logs';
import type { ContractDefinition } from '../../sdk/contracts/types';
import { databaseOfStore } from '../../sdk/data/store-database';
import {
  type ConnectedDevice,
  type DbQueryResult,
  type RemoteLogsQuery,
  rpcServerCalls,
} from '../../sdk/events/rpc';
import { assertReadOnlyQuery } from '../../sdk/orm/sql/database';
import { DB_ACCESS_IS_OFF } from '../../shared/cli-files';
import { isPersonalStoreName } from '../../shared/loopback-wire';
import { readBoundedQuery } from '../database/bounded-query';
import { isDbAccessEnabled } from './db-access';

const dbQueryArguments = z.object({ query: z.string(), dataContextId: z.string().nullish() });

export function installCommandLineCalls(): void {
  rpcServerCalls.dbQuery = dbQuery;
  rpcServerCalls.listConnectedDevices = listConnectedDevices;

  rpcServerCalls.getRemoteDeviceStatus = (deviceId, store) =>
    operate(deviceId, store, (tools) => tools.getDeviceStatus());
  // Async, so that a refusal by assertDbAccess reaches the caller as a rejected promise, as other
  // failures do, and not as a synchronous throw.
  rpcServerCalls.remoteDbQuery = async (deviceId, query, store) => {
    assertDbAccess();
    return operate(deviceId, store, (tools) => tools.queryDatabase({ query }));
  };
  rpcServerCalls.remoteListTools = (deviceId, limit, store) =>
    operate(deviceId, store, (tools) => tools.listTools({ limit }));
  rpcServerCalls.remoteGetTool = (deviceId, toolIdOrName, store) =>
    operate(deviceId, store, (tools) => tools.getTool({ toolIdOrName }));
  rpcServerCalls.remoteRunTool = (deviceId, input, store) =>
    operate(deviceId, store, (tools) => tools.runTool(input));
  rpcServerCalls.remoteQueryLogs = remoteQueryLogs;
}

/**
 * Reads the setting at each call, so switching access off holds from the next query on, with no
 * need to install the handlers again.
 */
function assertDbAccess(): void {
  if (!isDbAccessEnabled()) throw new Error(DB_ACCESS_IS_OFF);
}

/**
 * The arguments are typed unknown because they come from a client, and the schema settles their
 * types before use. The context id may be null or left out.
 */
async function dbQuery(query: unknown, dataContextId?: unknown): Promise<DbQueryResult> {
  assertDbAccess();
  const { data: asked } = dbQueryArguments.safeParse({ query, dataContextId });
  if (!asked) throw new Error('dbQuery takes a query text and, optionally, a data context id');
  const dataContext = chooseDataContext(await getUserContext(), nameToStoreId(asked.dataContextId));
  const database = databaseOfStore(dataContext);
  // Must be awaited before the read: a rejection here keeps the query from being run by
  // readBoundedQuery.
  await assertReadOnlyQuery(database, asked.query);
  return readBoundedQuery(database, asked.query);
}

function nameToStoreId(name: string | null | undefined): string | undefined {
  // A missing name and a personal store's name both become undefined, which leaves the choice to
  // the receiver; another name is passed on unchanged as the id.
  return name && !isPersonalStoreName(name) ? name : undefined;
}

async function listConnectedDevices(): Promise<ConnectedDevice[]> {
  const connectionManager = await connectionManagerPromise;
  // Gives one entry per connection, not per device. The sort works on the new array made by map,
  // so the manager's own order is untouched.
  return connectionManager
    .getAllConnections()
    .map((connection) => ({
      deviceId: connection.remoteDeviceInfo.deviceId,
      userId: connection.remoteDeviceInfo.userId,
      connectionId: connection.connectionId,
      connectionAddress: connection.connectionAddress,
      trustLevel: connection.trustLevel,
      verified: connection.verified,
      frameCipherArmed: connection.frameCipherArmed,
    }))
    .sort((a, b) => a.deviceId.localeCompare(b.deviceId));
}

function operate<Answer>(
  deviceId: string,
  store: string | undefined,
  call: (tools: DeviceOperationsContract['tools']) => Promise<Answer>,
): Promise<Answer> {
  const definition = getDeviceOperationsContractDefinition();
  return onDevice<DeviceOperationsContract, Answer>(deviceId, store, definition, ({ tools }) =>
    call(tools),
  );
}

function remoteQueryLogs(deviceId: string, query?: RemoteLogsQuery) {
  // Here the store travels inside the query, as dataContextId. Without a query each of these is
  // undefined, and the list runs with an empty filter.
  const { dataContextId, filter, pageSize, sortBy, textSearch } = query ?? {};
  const list = ({ tables }: ContractConsumer<LogsContract>) =>
    tables.ConsoleLogs.list(filter ?? {}, { pageSize, sortBy, textSearch });
  return onDevice(deviceId, dataContextId, getLogsContractDefinition(), list);
}

function onDevice<Shape extends ContractShape, Answer>(
  deviceId: string,
  store: string | undefined,
  definition: ContractDefinition,
  call: (consumer: ContractConsumer<Shape>) => Promise<Answer>,
): Promise<Answer> {
  return callOnDevice({ deviceId, dataContextId: nameToStoreId(store) }, definition, call);
}
