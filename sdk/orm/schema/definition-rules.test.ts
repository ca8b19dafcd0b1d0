/*
 * Tests the rules for stored table definitions, for signed tables as a package declares them, and
 * for ids of package tables. One valid signed table, "votes", is the base: each refusal case
 * changes one or two members of it and expects the message of the rule broken. Since validation
 * stops at the first failure, the cases also pin the order of the rules.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { getFullTableName } from '../../util/full-table-name';
import { deterministicTableId, newid } from '../../util/ids';
import type { Field, ITableMetaData, Row } from '../types';
import {
  packageScopedTableId,
  validateSignedTable,
  validateTableDefinitionRecord,
  validateTableIndexes,
  withSignedTableFields,
} from './definition-rules';

const declared: Field[] = [
  { name: 'id', type: 'id' },
  { name: 'owner', type: 'id' },
  { name: 'topic', type: 'string' },
  { name: 'note', type: 'string', optional: true },
];
/**
 * The host's columns come last, with signedIdSeed at the very end; withLast below relies on that.
 */
const fields = withSignedTableFields(declared);
/**
 * Has no versionNumber, which counts as 0 and so agrees with the record that validate builds.
 */
const votes: ITableMetaData = {
  name: 'Votes',
  tableId: newid(),
  packageId: newid(),
  primaryKeyName: 'id',
  fields,
  indexes: [{ fields: ['topic', { name: 'note', order: 'DESC' }], unique: true }],
  signedBy: 'owner',
  signedKey: ['topic'],
};

/**
 * `change` alters the definition and `recordChange` the row around it. The name is computed from
 * the changed definition, so renaming a table alone causes no mismatch, whereas tableId stays that
 * of votes, so changing it in the definition does.
 */
function validate(change: Row, recordChange: Row = {}): void {
  const metaData = { ...votes, ...change };
  const name = getFullTableName(metaData);
  validateTableDefinitionRecord({
    tableId: votes.tableId,
    name,
    versionNumber: 0,
    metaData,
    ...recordChange,
  });
}

test('a definition record is refused by the first rule it breaks', () => {
  // These two calls pass by not throwing: first the signed table, then the same table unsigned,
  // without a package or the host's columns. Without them, a broken base could make refusals below
  // look right.
  validate({});
  validate({ signedBy: undefined, signedKey: undefined, packageId: undefined, fields: declared });
  // Alters only signedIdSeed, the last host column, so the checks of the columns before it still
  // succeed.
  const withLast = (change: Row) => [...fields.slice(0, -1), { ...fields.at(-1), ...change }];
  // Each case has to satisfy every rule that runs before its own. A version of -1, for instance,
  // is set in both places: in the definition alone it would fail as a mismatch and never reach the
  // range test.
  const cases: [message: string, change: Row, recordChange?: Row][] = [
    ['Invalid table definition identity', {}, { metaData: null }],
    ['Invalid table definition identity', { tableId: newid() }],
    ['Invalid table definition identity', { packageId: 'x' }],
    ['Table name must start with a letter or underscore', { name: 'a"; --' }],
    ['Primary key must be a non-empty string', { primaryKeyName: ' ' }],
    ['Table definition name mismatch', {}, { name: 'Users' }],
    ['Invalid table definition version', { versionNumber: 1 }],
    ['Invalid table definition version', { versionNumber: -1 }, { versionNumber: -1 }],
    ['Invalid table localOnly policy', { localOnly: 1 }],
    ['Missing table fields', { fields: [] }],
    ['Column name must be a non-empty string', { fields: [null] }],
    ['Duplicate table column', { fields: [...fields, fields[0]] }],
    ['Missing primary key column', { primaryKeyName: 'other' }],
    ['Table indexes must be an array', { indexes: {} }],
    ['Table indexes[0] must be { fields: [...] }', { indexes: [{ fields: ['id'], where: '1' }] }],
    ['Table indexes[0] can be unique only', { indexes: [{ fields: ['id'], unique: false }] }],
    ['Table indexes[0] names a field', { indexes: [{ fields: [{ name: 'id' }] }] }],
    ['Table.signedKey needs signedBy', { signedBy: undefined }],
    ['Table.signedBy must name a field', { signedBy: '' }],
    [`Table.signedBy names a field the table doesn't have: "x"`, { signedBy: 'x' }],
    ['Table.signedBy must name a required field of type id', { signedBy: 'signedTableId' }],
    ["Table.signedBy can't be set on a local-only table", { localOnly: true }],
    ["Table: a signed table's primary key must be an id field", { primaryKeyName: 'topic' }],
    ["Table: a signed table's primary key can't be its owner", { primaryKeyName: 'owner' }],
    ['Table.signedKey must be a list of fields', { signedKey: 'topic' }],
    [`Table.signedKey names a field the table doesn't have: "1"`, { signedKey: [1] }],
    ['Table.signedKey lists "topic" twice', { signedKey: ['topic', 'topic'] }],
    [`Table.signedKey can't list "signedAt"`, { signedKey: ['signedAt'] }],
    ['Table.signedKey field "note" must be a required', { signedKey: ['note'] }],
    ['Only a package table can be signed', { packageId: undefined }],
    [`A signed table needs the host's "signature" column`, { fields: declared }],
    [`A signed table needs the host's "signedIdSeed"`, { fields: withLast({ optional: false }) }],
    [`A signed table needs the host's "signedIdSeed"`, { fields: withLast({ defaultValue: '' }) }],
  ];
  for (const [message, change, recordChange] of cases) {
    // Compares the beginning only, so a case may leave out the rest of a long message.
    const startsRight = (error: Error) => error.message.startsWith(message);
    assert.throws(() => validate(change, recordChange), startsRight, message);
  }
});

test("a package may declare neither the host's columns nor a unique index on synced rows", () => {
  // Adding the host's columns a second time changes nothing.
  assert.deepEqual(withSignedTableFields(fields), fields);
  // The same table passes with its declared fields and fails once the host's columns are among
  // them, because hostFields is off by default.
  validateSignedTable({ ...votes, fields: declared }, 'Mine');
  assert.throws(
    () => validateSignedTable(votes, 'Mine'),
    /Mine declares "signature", which the host/,
  );
  // The empty set of names does no harm: uniqueness is tested before the columns are looked up.
  assert.throws(() => validateTableIndexes(votes.indexes, new Set(), 'Mine'), /can be unique only/);
});

test('the id of a package table follows from its package and name', () => {
  const packageId = newid();
  // Pins the text that the id is derived from, name first and then package. Another format would
  // give existing tables other ids.
  assert.equal(packageScopedTableId(packageId, 'A'), deterministicTableId(`A_${packageId}`));
  assert.throws(() => packageScopedTableId(packageId, '1a'), /Package table name must start/);
  // The package id is tested before the name, so the valid name "A" doesn't matter here.
  assert.throws(() => packageScopedTableId('p', 'A'), {
    message: 'Invalid package ID for table: p',
  });
});
