/*
 * Checks table definitions before they are used, and derives the names and ids of package tables.
 * validateTableDefinitionRecord takes a row of unknown content and narrows it step by step:
 * identity first, then names, version, columns, indexes and finally the rules for signing. The
 * order matters, since later steps use members that earlier ones have tested. The smaller
 * validators are exported as well, so that parts of a declaration can be checked on their own.
 */
import { getFullTableName } from '../../util/full-table-name';
import { deterministicTableId, hasIdForm } from '../../util/ids';
import { isPlainObject } from '../../util/plain-object';
import { assertLittleRepetition } from '../../util/repetition-check';
import type { ITableMetaData } from '../types';
import { validateHostColumns, validateSignedTable } from './definition-rules-signed';

export {
  SIGNED_TABLE_FIELD_NAMES,
  SIGNED_TABLE_FIELDS,
  validateSignedTable,
  withSignedTableFields,
} from './definition-rules-signed';

/** A row of "TableDefinitions". Another device wrote it, so nothing about it is certain yet. */
export interface UncheckedDefinitionRecord {
  tableId?: unknown;
  name?: unknown;
  versionNumber?: unknown;
  metaData?: unknown;
}

/** Throws on the first rule that the row breaks. */
export function validateTableDefinitionRecord(record: UncheckedDefinitionRecord): void {
  const { metaData, versionNumber } = record;
  if (!isDefinitionOf(record.tableId, metaData)) {
    throw new Error('Invalid table definition identity');
  }
  assertLittleRepetition(metaData); // before anything hashes it, or builds a schema from it
  // Both names are tested before the full name is built from the definition and before messages or
  // lookups use them.
  validateIsolatedSqlIdentifier(metaData.name, 'Table name');
  validateIsolatedSqlIdentifier(metaData.primaryKeyName, 'Primary key');
  if (record.name !== getFullTableName(metaData)) throw new Error('Table definition name mismatch');
  // A definition without a version counts as version 0, but the row must still say 0: an undefined
  // versionNumber there is refused.
  const version = metaData.versionNumber ?? 0;
  if (versionNumber !== version || !Number.isSafeInteger(version) || version < 0) {
    throw new Error('Invalid table definition version');
  }
  if (metaData.localOnly !== undefined && typeof metaData.localOnly !== 'boolean') {
    throw new Error('Invalid table localOnly policy');
  }
  // The arguments are evaluated first, so the columns are validated before any index, and a bad
  // column is reported ahead of a bad index. The final true admits unique indexes in a stored
  // definition.
  validateTableIndexes(metaData.indexes, validateColumns(metaData), 'Table indexes', true);
  validateSignedTable(metaData, 'Table', { hostFields: true });
  if (metaData.signedBy === undefined) return;
  // The host's columns are required only of signed tables, which must also belong to a package.
  if (!metaData.packageId) throw new Error('Only a package table can be signed');
  validateHostColumns(metaData.fields);
}

export function validateIsolatedSqlIdentifier(
  value: unknown,
  label = 'Isolated SQL identifier',
): string {
  if (typeof value !== 'string' || !value.trim()) {
    throw new Error(`${label} must be a non-empty string`);
  }
  // The pattern covers the whole text, so a space, a quote or a line break anywhere fails, and the
  // value is returned exactly as it was given.
  if (!/^[A-Za-z_][A-Za-z0-9_]*$/.test(value)) {
    throw new Error(
      `${label} must start with a letter or underscore and contain only letters, numbers, and underscores`,
    );
  }
  // A copy of a row has no such member, on any device.
  if (value === '__proto__') throw new Error(`${label} must not be "__proto__"`);
  return value;
}

export function validateTableIndexes(
  indexes: unknown,
  fieldNames: ReadonlySet<string>,
  label: string,
  allowUnique = false,
): void {
  if (indexes === undefined) return;
  if (!Array.isArray(indexes)) throw new Error(`${label} must be an array`);
  for (const [position, index] of indexes.entries()) {
    const entry = `${label}[${position}]`;
    // Any further member is refused, not ignored: { fields: ["id"], where: "1" } throws here.
    if (
      !hasOnly(index, 'fields', 'unique') ||
      !Array.isArray(index.fields) ||
      !index.fields.length
    ) {
      throw new Error(`${entry} must be { fields: [...] } with at least one field`);
    }
    // Only true is accepted, and only with allowUnique. An explicit false throws in either case;
    // an index that isn't unique has to leave the member out.
    if (index.unique !== undefined && !(index.unique === true && allowUnique)) {
      throw new Error(`${entry} can be unique only on a local-only table`);
    }
    for (const column of index.fields) {
      // A column is a name or { name, order }. Anything else is looked up as it stands, so { name:
      // "id" } without an order isn't found among the strings and throws.
      const name = isOrderedColumn(column) ? column.name : column;
      if (!fieldNames.has(name)) throw new Error(`${entry} names a field the table doesn't have`);
    }
  }
}

export function validatePackageTableName(name: unknown): string {
  return validateIsolatedSqlIdentifier(name, 'Package table name');
}

/**
 * Throws on a malformed package id or table name, so packageScopedTableId never derives an id from
 * either.
 */
export function packageScopedTableName(packageId: string, name: string): string {
  if (!hasIdForm(packageId)) throw new Error(`Invalid package ID for table: ${packageId}`);
  return getFullTableName({ name: validatePackageTableName(name), packageId });
}

export function packageScopedTableId(packageId: string, name: string): string {
  return deterministicTableId(packageScopedTableName(packageId, name));
}

/** Tests the identity only; the rules that follow test each further member before they use it. */
function isDefinitionOf(tableId: unknown, metaData: unknown): metaData is ITableMetaData {
  // The definition repeats the row's tableId. As the two must be equal, testing the form of one
  // below covers both.
  if (!isPlainObject(metaData) || metaData.tableId !== tableId) return false;
  if (typeof tableId !== 'string' || !hasIdForm(tableId)) return false;
  const { packageId } = metaData;
  return packageId === undefined || (typeof packageId === 'string' && hasIdForm(packageId));
}

/**
 * Returns the column names, which the index check needs. An entry that is null reads as a nameless
 * column and gets the error for that.
 */
function validateColumns({ fields, primaryKeyName }: ITableMetaData): Set<string> {
  if (!Array.isArray(fields) || fields.length === 0) throw new Error('Missing table fields');
  const names = new Set<string>();
  for (const field of fields) {
    const name = validateIsolatedSqlIdentifier(field?.name, 'Column name');
    if (names.has(name)) throw new Error('Duplicate table column');
    names.add(name);
  }
  if (!names.has(primaryKeyName)) throw new Error('Missing primary key column');
  return names;
}

function isOrderedColumn(column: unknown): boolean {
  return hasOnly(column, 'name', 'order') && (column.order === 'ASC' || column.order === 'DESC');
}

/**
 * Says nothing about members that are absent: an empty object passes. Callers must test the values
 * they need, as isOrderedColumn does with order.
 */
function hasOnly(value: unknown, ...keys: string[]): value is Record<string, unknown> {
  return isPlainObject(value) && Object.keys(value).every((key) => keys.includes(key));
}
