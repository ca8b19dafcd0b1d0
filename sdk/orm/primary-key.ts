/*
 * Throws an error with the table's full name unless one of its fields bears exactly the name of
 * the primary key.
 */
import { getFullTableName } from '../util/full-table-name';
import type { ITableMetaData } from './types';

export function assertPrimaryKeyIsField(metaData: ITableMetaData): void {
  const { fields, primaryKeyName } = metaData;
  if (fields.some(({ name }) => name === primaryKeyName)) return;
  throw new Error(
    `Table "${getFullTableName(metaData)}", primary key "${primaryKeyName}" is not a valid field name`,
  );
}
