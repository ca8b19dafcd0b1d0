import { dataContextOfTable } from '../../sdk/context/current';
import { PersistentVars } from '../../sdk/data/settings/persistent-vars-table';
import { recordIdOf } from '../../sdk/orm/record-id';
import type { Table } from '../../sdk/orm/table/table';
import type { Row } from '../../sdk/orm/types';

/**
 * Keeps on this device what has gone from a group, maybe with the Admin on whose word it stood. The group's
 * log does not tell such a row from what that person has signed since, which nobody has approved.
 */
export async function keepGoneRow<T extends Row>(table: Table<T>, row: T): Promise<void> {
  if (!table.groupId) return;
  const name = nameOf(table, recordIdOf(row, table.primaryKeyName));
  const variable = { persistentVarId: '', name, scope: 'device', value: { value: row } } as const;
  await (await variablesFor(table)).save(variable);
}

/** By id. One that has come back since is among them. */
export async function goneRowsOf<T extends Row>(table: Table<T>): Promise<Map<string, T>> {
  const start = nameOf(table, '');
  const isOfTable = { name: { $gte: start }, $and: [{ name: { $lt: `${start}~` } }] };
  const kept = await (await variablesFor(table)).list(isOfTable);
  return new Map(kept.map(({ name, value }) => [name.slice(start.length), value.value as T]));
}

function nameOf({ groupId, tableName }: Pick<Table, 'groupId' | 'tableName'>, recordId: string) {
  return `gone:${groupId}:${tableName}:${recordId}`;
}

async function variablesFor(table: Pick<Table, 'dataContext' | 'groupId'>) {
  return PersistentVars((await dataContextOfTable(table)).userContext.userDataContext);
}
