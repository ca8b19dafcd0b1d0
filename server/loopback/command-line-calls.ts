import { z } from 'zod';
import { connectionManagerPromise } from '../../orvel-device/net/managers';
import { getUserContext } from '../../sdk/context/current';
import type { DataContext } from '../../sdk/context/data-context';
import { chooseDataContext } from '../../sdk/contracts/router/data-context';
import { Users } from '../../sdk/data/users/users';
import { type ConnectedDevice, type DbQueryResult, rpcServerCalls } from '../../sdk/events/rpc';
import { dataSourceChain } from '../../sdk/orm/sources/data-source-chain';
import { assertReadOnlyQuery } from '../../sdk/orm/sql/database';
import { SQLDataSource } from '../../sdk/orm/sql/sql-data-source';
import type { SqlDatabase } from '../../sdk/orm/types';
import { isDbAccessEnabled } from './db-access';

const DB_ACCESS_IS_OFF =
  'Database access is not enabled. Enable it from the Orvel app menu: File → Enable CLI Database Access';
const PERSONAL_STORE_NAMES = ['personal', 'me'];

const dbQueryArguments = z.object({ query: z.string(), dataContextId: z.string().nullish() });

/** Answers the remote calls that only the command-line tool makes. */
export function installCommandLineCalls(): void {
  rpcServerCalls.dbQuery = dbQuery;
  rpcServerCalls.listConnectedDevices = listConnectedDevices;
}

async function dbQuery(query: unknown, dataContextId?: unknown): Promise<DbQueryResult> {
  if (!isDbAccessEnabled()) throw new Error(DB_ACCESS_IS_OFF);
  const { data: asked } = dbQueryArguments.safeParse({ query, dataContextId });
  if (!asked) throw new Error('dbQuery takes a query text and, optionally, a data context id');
  const dataContext = chooseDataContext(await getUserContext(), nameToStoreId(asked.dataContextId));
  const database = databaseOf(dataContext);
  await assertReadOnlyQuery(database, asked.query);
  const records = await database.all(asked.query);
  const columns = Object.keys(records[0] ?? {});
  const rows = records.map((record) => columns.map((column) => record[column]));
  return { columns, rows, rowCount: rows.length };
}

function nameToStoreId(name: string | null | undefined): string | undefined {
  return name && !PERSONAL_STORE_NAMES.includes(name) ? name : undefined;
}

function databaseOf(dataContext: DataContext): SqlDatabase {
  const layers = dataSourceChain(Users(dataContext).dataSource);
  const store = layers.find((layer) => layer instanceof SQLDataSource);
  if (!store) throw new Error('Could not access database');
  return store.db;
}

async function listConnectedDevices(): Promise<ConnectedDevice[]> {
  const connectionManager = await connectionManagerPromise;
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
