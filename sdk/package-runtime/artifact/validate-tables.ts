/*
 * Checks the tables of a package manifest and fills in what they leave out, changing the
 * manifest's own objects as it goes. For each table the loop refuses bad keys and repeated names,
 * hands the schema to validateSchema, and then checks mentions against the fields that came back.
 * Normalised fields, a default versionNumber and normalised mentions are written into the table,
 * so later readers see the checked form. A failed check stops the run, which can leave earlier
 * tables already normalised.
 */
import { validateMentionSource } from '../../mentions/sources';
import { validateSignedTable, validateTableIndexes } from '../../orm/schema/definition-rules';
import { type Field, FieldType } from '../../orm/types';
import { isFilledText } from '../../util/text';
import {
  addOnce,
  check,
  checkKeys,
  checkOptional,
  defaultedEntriesAt,
  isIntegerIn,
  nameOf,
  objectAt,
  type Unchecked,
} from './checks';
import { validateFields } from './validate-fields';

/** A package that chose these could pass its table off as another's. */
const HOST_DERIVED_KEYS = [
  'tableId',
  'visibility',
  'contractId',
  'contractVersion',
  'packageId',
  'physicalName',
];
const TABLE_KEYS = [
  'name',
  'description',
  'primaryKeyName',
  'fields',
  'versionNumber',
  'localOnly',
  'indexes',
  'signedBy',
  'signedKey',
  'mentions',
];

/** Answers the names of the manifest's tables. */
export function validatePackageTables(manifest: Unchecked, strict: boolean): Set<string> {
  const names = new Set<string>();
  const mentionKinds = new Set<string>();
  for (const [value, path] of defaultedEntriesAt(manifest, 'tables', 'manifest')) {
    const table = objectAt(value, path);
    // The `in` test refuses a key that is present with the value undefined, too.
    for (const key of HOST_DERIVED_KEYS) check(!(key in table), `${path} must not declare ${key}`);
    checkKeys(table, path, TABLE_KEYS);
    const name = nameOf(table, path);
    checkOptional(table, 'description', 'string', path);
    checkOptional(table, 'localOnly', 'boolean', path);
    addOnce(names, name, `manifest declares duplicate table "${name}"`);
    const fields = validateSchema(table, path, strict);
    // A table without mentions leaves the loop here, so a check that concerns every table belongs
    // above this line.
    if (table.mentions === undefined) continue;
    const mentions = validateMentionSource(table.mentions, fields, `${path}.mentions`, {
      ignoreUnknownSettings: !strict,
    });
    table.mentions = mentions;
    const { kind } = mentions;
    addOnce(mentionKinds, kind, `manifest declares mention kind "${kind}" on two tables`);
  }
  return names;
}

function validateSchema(table: Unchecked, path: string, strict: boolean): Field[] {
  const { primaryKeyName } = table;
  check(isFilledText(primaryKeyName), `${path}.primaryKeyName is required`);
  const fields = validateFields(table.fields, `${path}.fields`, strict);
  // Stored before the remaining checks, so that the table carries the normalised fields from here
  // on.
  table.fields = fields;
  check(fields.length > 0, `${path}.fields must not be empty`);
  const primaryKey = fields.find(({ name }) => name === primaryKeyName);
  check(primaryKey, `${path}.primaryKeyName "${primaryKeyName}" is not present in fields`);
  check(
    primaryKey.type === FieldType.id,
    `${path}.primaryKeyName must refer to a field of type id`,
  );
  // The default comes before the range check: an absent version becomes 1 and passes, while 0 or
  // 1.5 is refused.
  if (table.versionNumber === undefined) table.versionNumber = 1;
  check(isIntegerIn(table.versionNumber, 1), `${path}.versionNumber must be a positive integer`);
  const fieldNames = new Set(fields.map(({ name }) => name));
  validateTableIndexes(table.indexes, fieldNames, `${path}.indexes`, table.localOnly === true);
  // Runs last because it reads the table with its normalised fields and its default version filled
  // in.
  validateSignedTable({ ...table, primaryKeyName, fields }, path);
  return fields;
}
