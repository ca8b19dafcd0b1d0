/*
 * Runs SQL against the session's store and prints what comes back. Both subcommands meet in
 * `read`, which picks the call by whether the session names another device and warns about a
 * shortened answer. `query` then prints one object per row under JSON and a table otherwise, while
 * `tables` takes the single column of a fixed statement.
 */
import type { Command } from 'commander';
import type { DbQueryResult } from '../../sdk/events/rpc';
import { addCommand, withSession } from '../command';
import { printJson, printRecord, printRemark, printTable, printWarning } from '../output';
import type { Session } from '../session';

const TABLE_NAMES_QUERY = "SELECT name FROM sqlite_master WHERE type = 'table' ORDER BY name";

export function addDbCommands(program: Command): void {
  const db = addCommand(
    program,
    'db',
    'read a store with SQL; needs File → Enable CLI Database Access in the window',
    'orvel db tables -c <groupId>',
  );
  addCommand(
    db,
    'query <sql>',
    'run one read-only statement',
    'orvel db query "SELECT userId, name FROM Users"',
  ).action(withSession(query));
  addCommand(db, 'tables', 'list the tables', 'orvel db tables').action(withSession(tables));
}

async function query(session: Session, sql: string): Promise<void> {
  const { columns, rows } = await read(session, sql);
  if (session.json) {
    const keys = columnsToKeys(columns);
    for (const row of rows) {
      // Equal keys would let a later value overwrite an earlier one, so the names were made unique
      // first. With no rows, JSON mode prints nothing.
      printJson(session, Object.fromEntries(keys.map((key, index) => [key, row[index]])));
    }
  } else if (rows.length > 0) {
    printTable([columns, ...rows]);
  } else {
    printRemark('No rows.');
  }
}

/** A join may give two columns one name. The second becomes "name:1", as in a subquery. */
function columnsToKeys(columns: readonly string[]): string[] {
  const keys = new Set<string>();
  for (const column of columns) {
    let key = column;
    // Counts on until the name is free: `name, name, name` gives `name, name:1, name:2`, and
    // `name:1, name, name` ends in `name:2`.
    for (let count = 1; keys.has(key); count++) key = `${column}:${count}`;
    keys.add(key);
  }
  // A set keeps insertion order and each column adds one key, so positions still match the row's
  // values.
  return [...keys];
}

async function tables(session: Session): Promise<void> {
  const { rows } = await read(session, TABLE_NAMES_QUERY);
  for (const [name] of rows) printRecord(session, { name }, String(name));
}

async function read({ host, deviceId, groupId }: Session, sql: string): Promise<DbQueryResult> {
  const result: DbQueryResult & { truncated?: boolean } = deviceId
    ? await host.call('remoteDbQuery', deviceId, sql, groupId)
    : await host.call('dbQuery', sql, groupId);
  if (result.truncated) {
    printWarning(`The device sent only the first ${result.rowCount} rows. Narrow the query.`);
  }
  return result;
}
