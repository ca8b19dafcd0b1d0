import {
  packageScopedTableId,
  validateIsolatedSqlIdentifier,
  validateSignedTable,
  validateTableIndexes,
  withSignedTableFields,
} from '../../orm/schema/definition-rules';
import { fieldsToShapeSchema } from '../../orm/schema/field-schemas';
import { globalDefaultValues } from '../../orm/sql/values';
import { hasSameSchema, type TableDefinitionRecord } from '../../orm/table/definitions';
import { type Field, FieldType, type ITableMetaData, type TableIndex } from '../../orm/types';
import { copyValue } from '../../util/copy-value';
import { deepEqual } from '../../util/deep-equal';
import { getFullTableName } from '../../util/full-table-name';
import type { IsolatedPackageManifest } from '../artifact/types';
import type { IsolatedTableDeclaration } from './types';

/** The definition of a package's table that has passed every rule. */
export interface PackageTableMetaData extends ITableMetaData {
  tableId: string;
  packageId: string;
  versionNumber: number;
}

export function tableDeclarationsOf({
  packageId,
  tables = [],
}: Pick<IsolatedPackageManifest, 'packageId' | 'tables'>): IsolatedTableDeclaration[] {
  return tables.map(({ name, mentions: _, ...table }) => ({
    ...table,
    packageId,
    tableName: name,
  }));
}

/** Checks a declaration, which may not name the columns that the host adds to a signed table. */
export function declarationToMetaData(declaration: IsolatedTableDeclaration): PackageTableMetaData {
  const metaData = checkedMetaData(declaration);
  validateSignedTable({ ...metaData, fields: declaration.fields }, 'Isolated table');
  return metaData;
}

/** Checks a stored definition by the rules of a declaration: any member of a group can have written it. */
export function storedRowToMetaData(
  row: TableDefinitionRecord,
  declared: PackageTableMetaData,
): PackageTableMetaData {
  const packageId = row.metaData?.packageId;
  if (!packageId) throw new Error('Stored isolated table definition is missing package identity');
  const stored = checkedMetaData({ ...row.metaData, packageId, tableName: row.metaData.name });
  const name = getFullTableName(declared);
  const hasSameIdentity =
    row.metaData.tableId === declared.tableId &&
    packageId === declared.packageId &&
    stored.name === declared.name &&
    row.name === name;
  if (hasSameIdentity) return stored;
  throw new Error(`Stored isolated table definition "${name}" has an invalid identity`);
}

/** The later of two definitions of a table: the incoming only at a higher version. */
export function reconcileDefinitions(
  known: PackageTableMetaData,
  incoming: PackageTableMetaData,
): PackageTableMetaData {
  assertSameOrigin(known, incoming);
  if (incoming.versionNumber < known.versionNumber) {
    throw new Error(
      `Refusing isolated table schema downgrade from version ${known.versionNumber} to ${incoming.versionNumber}`,
    );
  }
  return incoming.versionNumber > known.versionNumber ? incoming : known;
}

/** Fails where the two cannot both be of the package's author, whichever is the later one. */
export function assertSameOrigin(
  known: PackageTableMetaData,
  incoming: PackageTableMetaData,
): void {
  const refusal = (text: string) =>
    new Error(`Isolated table "${getFullTableName(known)}" ${text}`);
  if (known.versionNumber === incoming.versionNumber && !hasSameSchema(known, incoming)) {
    throw refusal(`has different schemas at version ${known.versionNumber}`);
  }
  if (known.signedBy !== incoming.signedBy) {
    throw refusal("is signed from its first version or never; signedBy can't change");
  }
  if (!deepEqual(known.signedKey, incoming.signedKey)) {
    throw refusal("derives row ids from its signedKey, so signedKey can't change");
  }
  if (!known.localOnly && known.primaryKeyName !== incoming.primaryKeyName) {
    const use = known.signedBy ? 'keeps its derived row ids in' : 'is synchronised by';
    throw refusal(`${use} its primary key, so the primary key can't change`);
  }
}

/**
 * Why rows of earlier builds would lose something in this one, or its tools would fail on them. That is for
 * its author alone to hear: a release must run wherever it comes, and shows there what it can. A field may
 * become again what it is in the released build, except for an id, since nothing can stand in for one.
 *
 * `running` is the build that this one replaces. At a start there is none, and one that only tools would
 * fail in goes on running: its author may have deleted the rows that it fails on.
 */
export function whyRowsAreLost(
  running: ITableMetaData | undefined,
  after: ITableMetaData,
  released: ITableMetaData,
): string | undefined {
  const before = running ?? released;
  if (before.localOnly !== after.localOnly) {
    return "has rows already, so localOnly can't change; declare another table";
  }
  const isGone = ({ name }: Field) => !after.fields.some((field) => field.name === name);
  const gone = running && after.localOnly && released.fields.find(isGone);
  if (gone) {
    return `has rows of which no other device has a copy, so "${gone.name}" must stay, or what is in it is lost`;
  }
  const isNew = (index: TableIndex) => !before.indexes?.some((known) => deepEqual(known, index));
  const unique = after.indexes?.find((index) => index.unique && isNew(index));
  if (unique) {
    const names = unique.fields.map((each) => (typeof each === 'string' ? each : each.name)).join();
    return `may have rows with the same ${names}, so no unique index can be added to it`;
  }
  for (const field of after.fields) {
    const { name, type, isArray = false } = field;
    const fieldOf = ({ fields }: ITableMetaData) => fields.find((each) => each.name === name);
    const earlier = fieldOf(before);
    const known = [earlier, fieldOf(released)].filter((each) => each !== undefined);
    const isKey = after.signedKey?.includes(name) ?? false;
    const isKept = known.some(
      (each) => hasSameType(each, field) || (!isKey && canBecome(each, field)),
    );
    if (known.length > 0 && !isKept) {
      return `has rows whose "${name}" is of another type; give the new field another name`;
    }
    const hasIds = earlier && !earlier.optional && hasSameType(earlier, field);
    if (type === FieldType.id && !isArray && isRequired(field) && !hasIds) {
      return `may have rows without an id in "${name}", so that field must be optional`;
    }
    if (!running) continue;
    if (isRequired(field) && !known.some(isRequired) && !acceptsEmptyValue(field)) {
      return `may have rows without "${name}", so that field needs a default or must be optional`;
    }
    if (known.length > 0 && !known.some((each) => hasItsChoices(field, each))) {
      return `may have rows with another "${name}", so it must keep all its choices`;
    }
  }
  return undefined;
}

function hasItsChoices({ enumValues }: Field, earlier: Field): boolean {
  const isKept = (choice: unknown) => enumValues?.some((each) => each === choice);
  return !enumValues || (earlier.enumValues?.every(isKept) ?? false);
}

function isRequired({ optional, defaultValue }: Field): boolean {
  return !optional && defaultValue === undefined;
}

function acceptsEmptyValue(field: Field): boolean {
  const row = { [field.name]: globalDefaultValues(field) };
  return fieldsToShapeSchema([field]).safeParse(row).success;
}

function hasSameType(one: Field, other: Field): boolean {
  return one.type === other.type && (one.isArray ?? false) === (other.isArray ?? false);
}

/** A text shows every value, and what one field holds as "any" may be just what the other says. */
function canBecome(earlier: Field, field: Field): boolean {
  if (field.type === FieldType.string && !field.isArray) return true;
  if (earlier.type === FieldType.any && !earlier.isArray) return true;
  // Earlier builds declared a list of lists as a list of what the inner ones hold.
  const areLists = earlier.isArray === true && field.isArray === true;
  return areLists && [earlier.type, field.type].includes(FieldType.any);
}

function checkedMetaData(declaration: IsolatedTableDeclaration): PackageTableMetaData {
  const { packageId, tableName, description, primaryKeyName, fields } = declaration;
  const { versionNumber = 1, localOnly, indexes, signedBy, signedKey } = declaration;
  const tableId = packageScopedTableId(packageId, tableName);
  validateIsolatedSqlIdentifier(primaryKeyName, 'Isolated table primary key');
  if (!Number.isSafeInteger(versionNumber) || versionNumber < 1) {
    throw new Error('Isolated table versionNumber must be a positive integer');
  }
  const fieldNames = checkFields(fields, primaryKeyName);
  if (localOnly !== undefined && typeof localOnly !== 'boolean') {
    throw new Error('Isolated table localOnly must be a boolean');
  }
  validateTableIndexes(indexes, fieldNames, 'Isolated table indexes', localOnly);
  validateSignedTable(declaration, 'Isolated table', { hostFields: true });
  return copyValue({
    tableId,
    packageId,
    name: tableName,
    ...(description !== undefined && { description }),
    primaryKeyName,
    fields: signedBy ? withSignedTableFields(fields) : [...fields],
    versionNumber,
    ...(localOnly && { localOnly }),
    ...(indexes?.length && { indexes: [...indexes] }),
    ...(signedBy && { signedBy }),
    ...(signedKey && { signedKey }),
  });
}

function checkFields(fields: readonly Field[], primaryKeyName: string): Set<string> {
  if (!Array.isArray(fields) || fields.length === 0) {
    throw new Error('Isolated table fields must not be empty');
  }
  const names = new Set<string>();
  for (const field of fields) {
    const name = validateIsolatedSqlIdentifier(field?.name, 'Isolated table field name');
    if (names.has(name))
      throw new Error(`Isolated table field "${name}" is declared more than once`);
    names.add(name);
  }
  if (!names.has(primaryKeyName)) {
    throw new Error(`Isolated table primary key "${primaryKeyName}" is not present in fields`);
  }
  if (fields.find(({ name }) => name === primaryKeyName).type !== FieldType.id) {
    throw new Error('Isolated table primary key must refer to a field of type id');
  }
  return names;
}
