/*
 * Describes the table that stores table definitions as rows, and decides when one definition may
 * replace another. The columns are derived from the zod schema, so the two cannot drift apart.
 * Loading the module registers the table as a system table, which lets containers find it by name.
 */
import { z } from 'zod';
import { getFullTableName } from '../../util/full-table-name';
import { stableStringify } from '../../util/stable-stringify';
import { schemaToFields, zodAnyObject } from '../schema/field-schemas';
import { comparableTableFields } from '../schema/fields';
import type { ITableMetaData } from '../types';
import { registerSystemTableDefinition } from './system-tables';

export const tableDefinitionRecordSchema = z.object({
  tableId: z.string().describe('Primary key - same as ITableMetaData.tableId'),
  name: z.string().describe('Table name'),
  metaData: zodAnyObject.describe('Full ITableMetaData object serialized as JSON'),
  versionNumber: z
    .number()
    .default(0)
    .describe(
      'Version number set by the developer in the table definition; higher value wins during sync',
    ),
  deleted: z
    .date()
    .optional()
    .describe(
      'When set, the table was deleted at this time. Changes for this table should be ignored during sync.',
    ),
});

/** A row from another device holds a true definition only once it has been validated. */
export type TableDefinitionRecord = Omit<
  z.infer<typeof tableDefinitionRecordSchema>,
  'metaData'
> & { metaData: ITableMetaData };

/**
 * Has no tableId, which keeps containers from recording this table in itself. The index serves
 * their lookups by name.
 */
export const tableDefinitionsMetaData: ITableMetaData = {
  name: 'TableDefinitions',
  description:
    'Stores table schemas as tracked data so that other devices can learn table definitions without having the package installed.',
  primaryKeyName: 'tableId',
  fields: schemaToFields(tableDefinitionRecordSchema),
  indexes: [{ fields: ['name'] }],
};

registerSystemTableDefinition(tableDefinitionsMetaData, tableDefinitionRecordSchema);

/**
 * Stored 1 against incoming 2 updates, and 2 against 1 skips silently. On a tie the stored
 * definition stays, and differing contents are logged, since neither version can claim to be
 * newer.
 */
export function checkVersionedUpdate(
  storedVersion: number,
  incomingVersion: number,
  stored: ITableMetaData,
  incoming: ITableMetaData,
): 'update' | 'skip' {
  if (storedVersion < incomingVersion) return 'update';
  if (storedVersion === incomingVersion && !hasSameSchema(stored, incoming)) {
    console.error(
      `Table "${getFullTableName(stored)}" has two different definitions with the same versionNumber (${storedVersion}). Skipping update. Increment versionNumber when changing table definitions.`,
    );
  }
  return 'skip';
}

/** Compares whole texts: other members' definitions can be made to have the hash of a true one. */
export function hasSameSchema(first: ITableMetaData, second: ITableMetaData): boolean {
  return comparableText(first) === comparableText(second);
}

/**
 * Both sides have their fields reduced by comparableTableFields first, so a difference that it
 * removes is no conflict.
 */
function comparableText(metaData: ITableMetaData): string {
  return stableStringify({ ...metaData, fields: comparableTableFields(metaData.fields) });
}
