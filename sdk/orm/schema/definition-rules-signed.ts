/*
 * Holds the columns that a host adds to an owner-signed table, and the rules for a table's
 * signedBy and signedKey. A declaration goes through validateSignedTable, which checks the owner
 * first, then the key, then the reserved column names, and throws at the first rule broken.
 * withSignedTableFields adds the host's columns; from then on the same validation passes only with
 * hostFields set. validateHostColumns tests the later state, where those columns must be present
 * and unaltered.
 */
import { type Field, FieldType, type ITableMetaData } from '../types';

export type SignedTableDeclaration = Pick<
  ITableMetaData,
  'primaryKeyName' | 'localOnly' | 'signedBy' | 'signedKey'
> & { fields: readonly Field[] };

/** The columns that the host writes into every row of an owner-signed table. */
export const SIGNED_TABLE_FIELDS: readonly Readonly<Field>[] = Object.freeze([
  hostField('signature', 'string', "The owner's signature over the row, written by the host."),
  hostField('signedAt', 'number', 'When the owner signed the row, written by the host.'),
  hostField('signedContextId', 'id', 'The context this signature belongs to, written by the host.'),
  hostField(
    'signedTableId',
    'id',
    'The package table this signature belongs to, written by the host.',
  ),
  hostField(
    'signedIdSeed',
    'string',
    "What the row's id was derived from, with its owner, in a table without signedKey; written by the host.",
  ),
]);

export const SIGNED_TABLE_FIELD_NAMES: ReadonlySet<string> = new Set(
  SIGNED_TABLE_FIELDS.map(({ name }) => name),
);

/**
 * Types that a signedKey field may have. Others, such as "any" or "object", are refused even when
 * the field is required.
 */
const KEY_TYPES: readonly FieldType[] = ['string', 'id', 'number', 'boolean'];

export function withSignedTableFields(fields: readonly Field[]): Field[] {
  // Adds only what is absent, so a list that already has the host's columns comes back with equal
  // content. The copies matter because the shared declarations are frozen, while callers get
  // fields they may change.
  const missing = SIGNED_TABLE_FIELDS.filter(({ name }) => !fieldNamed(fields, name));
  return [...fields, ...missing.map((field) => ({ ...field }))];
}

/** `hostFields` says that the host's columns have been added, and so may appear among the fields. */
export function validateSignedTable(
  table: SignedTableDeclaration,
  label: string,
  { hostFields = false }: { hostFields?: boolean } = {},
): void {
  // Only undefined means unsigned. An empty string or null goes on to validateOwner and is refused
  // there, so a malformed signedBy can't pass for an unsigned table.
  if (table.signedBy === undefined) {
    if (table.signedKey !== undefined) throw new Error(`${label}.signedKey needs signedBy`);
    return;
  }
  validateOwner(table, label);
  if (table.signedKey !== undefined) validateSignedKey(table, label);
  const reserved = table.fields.find(({ name }) => SIGNED_TABLE_FIELD_NAMES.has(name));
  if (reserved && !hostFields) {
    throw new Error(
      `${label} declares "${reserved.name}", which the host adds to a signed table itself`,
    );
  }
}

function validateOwner(table: SignedTableDeclaration, label: string): void {
  const { signedBy, fields, primaryKeyName } = table;
  if (typeof signedBy !== 'string' || !signedBy.trim()) {
    throw new Error(`${label}.signedBy must name a field`);
  }
  const owner = fieldNamed(fields, signedBy);
  if (!owner) {
    throw new Error(`${label}.signedBy names a field the table doesn't have: "${signedBy}"`);
  }
  // An optional owner would allow rows that name nobody, and an array could name several.
  if (!isSingleId(owner) || owner.optional) {
    throw new Error(`${label}.signedBy must name a required field of type id, a user id`);
  }
  if (table.localOnly) {
    throw new Error(`${label}.signedBy can't be set on a local-only table: nothing syncs`);
  }
  // A primary key that is missing from the fields is let through here; validateColumns reports
  // that for stored definitions.
  const primaryKey = fieldNamed(fields, primaryKeyName);
  if (primaryKey && !isSingleId(primaryKey)) {
    throw new Error(`${label}: a signed table's primary key must be an id field`);
  }
  if (primaryKeyName === signedBy) {
    throw new Error(
      `${label}: a signed table's primary key can't be its owner field; use signedKey: [] for one row per owner`,
    );
  }
}

function validateSignedKey(table: SignedTableDeclaration, label: string): void {
  const { signedKey, signedBy, fields, primaryKeyName } = table;
  if (!Array.isArray(signedKey)) throw new Error(`${label}.signedKey must be a list of fields`);
  for (const [position, name] of signedKey.entries()) {
    const field = fieldNamed(fields, name);
    if (!field) {
      throw new Error(`${label}.signedKey names a field the table doesn't have: "${name}"`);
    }
    // indexOf finds the first occurrence, so only a repeat lies behind its own index: for
    // ["topic", "topic"], position 1 finds 0 and throws.
    if (signedKey.indexOf(name) < position) {
      throw new Error(`${label}.signedKey lists "${name}" twice`);
    }
    // Reached only for names that are among the fields. Before the host's columns are added,
    // "signedAt" therefore fails above as an unknown field.
    if (name === primaryKeyName || name === signedBy || SIGNED_TABLE_FIELD_NAMES.has(name)) {
      throw new Error(
        `${label}.signedKey can't list "${name}": the owner and the id are already part of a row's identity`,
      );
    }
    // A default counts against the field as much as optional does, since either lets a row be
    // written without giving the value.
    const isAlwaysGiven = !field.optional && field.defaultValue === undefined;
    if (!KEY_TYPES.includes(field.type) || field.isArray || !isAlwaysGiven) {
      throw new Error(
        `${label}.signedKey field "${name}" must be a required string, id, number, or boolean`,
      );
    }
  }
}

/** A stored definition of a signed table holds the host's columns just as the host declares them. */
export function validateHostColumns(fields: readonly Field[]): void {
  for (const { name, type } of SIGNED_TABLE_FIELDS) {
    const field = fieldNamed(fields, name);
    // A column that is absent fails too, because its type reads as undefined. The description
    // isn't compared, so its wording may differ between definitions.
    if (
      field?.type !== type ||
      !field.optional ||
      field.isArray ||
      field.defaultValue !== undefined
    ) {
      throw new Error(`A signed table needs the host's "${name}" column`);
    }
  }
}

function hostField(name: string, type: FieldType, description: string): Readonly<Field> {
  return Object.freeze({ name, type, optional: true, description });
}

function fieldNamed(fields: readonly Field[], name: string): Field | undefined {
  return fields.find((field) => field.name === name);
}

function isSingleId({ type, isArray }: Field): boolean {
  return type === FieldType.id && !isArray;
}
