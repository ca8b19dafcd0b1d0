/*
 * Opens the table of table definitions in the store that `getTableContainer` picks for the data
 * context, always with the same metadata and record schema.
 */
import { getTableContainer } from '../context/current';
import type { DataContext } from '../context/data-context';
import {
  type TableDefinitionRecord,
  tableDefinitionRecordSchema,
  tableDefinitionsMetaData,
} from '../orm/table/definitions';
import type { Table } from '../orm/table/table';

export function TableDefinitions(dataContext?: DataContext): Table<TableDefinitionRecord> {
  return getTableContainer(dataContext).getTable<TableDefinitionRecord>(
    tableDefinitionsMetaData,
    tableDefinitionRecordSchema,
  );
}
