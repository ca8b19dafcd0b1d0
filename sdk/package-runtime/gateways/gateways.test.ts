/*
 * Checks how isolated packages reach their tables and variables through gateways, and the copying
 * of plain data that crosses on the way. The table tests inside the loop over `store` and `memory`
 * run against both implementations, which must behave alike. Those after it need the stored one:
 * they open several gateways over one group, write definitions past the gateway, or publish
 * releases. One person, one group and one chunk store are created on loading and shared, so tests
 * keep apart by the package ids of their tables.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { z } from 'zod';
import { captureConsole } from '../../../test/support/console';
import { foundGroup, openPerson, withSecretsOf } from '../../../test/support/people';
import { buildWithTable, storePackage, storeVersion } from '../../../test/support/stored-packages';
import { signedByKey } from '../../crypto/signatures';
import { getChunkStore, setChunkStore } from '../../data/files/chunk-registry';
import { Files } from '../../data/files/files-table';
import { MemoryChunkStore } from '../../data/files/memory-chunk-store';
import { PersistentVars } from '../../data/settings/persistent-vars-table';
import { TableDefinitions } from '../../data/table-definitions';
import { getTableWriteCheck } from '../../data/write-check';
import { packageScopedTableId, withSignedTableFields } from '../../orm/schema/definition-rules';
import { zodPeerId } from '../../orm/schema/id-schema';
import type { Field, ITableMetaData } from '../../orm/types';
import { errorMessage } from '../../util/errors';
import { newid } from '../../util/ids';
import type { IsolatedPackageManifest } from '../artifact/types';
import { irFields } from '../builder/fields';
import { copyIsolatedValue } from './copy-isolated-value';
import { createMemoryIsolatedPackageTableGateway } from './memory-tables';
import { assertFitsStoredTables, createIsolatedPackageTableGateway } from './stored-tables';
import type { IsolatedTableDeclaration } from './types';
import {
  createIsolatedPackagePersistentVarGateway,
  createMemoryIsolatedPackagePersistentVarGateway,
} from './variable-gateways';

// File contents are kept in memory. The test about a release whose files are on their way takes
// chunks out of this same store and puts them back.
setChunkStore(new MemoryChunkStore());
const ann = await openPerson();
const group = await foundGroup(ann);
const fields: Field[] = [
  { name: 'id', type: 'id' },
  { name: 'title', type: 'string' },
];
const owner: Field = { name: 'owner', type: 'id' };
/**
 * `signedBy` names the field that holds the signer's id. The signature field is left out on
 * purpose: the host adds it, and a declaration that brings its own is refused.
 */
const signed = { signedBy: 'owner', fields: [...fields, owner] };
/**
 * The added field is optional, so rows saved under the first version still fit and the raise
 * itself gives no reason to refuse.
 */
const secondVersion: Partial<IsolatedTableDeclaration> = {
  versionNumber: 2,
  fields: [...fields, { name: 'due', type: 'Date', optional: true }],
};

/**
 * Each call makes a new package id, so tables don't meet although they share the name `Notes`: the
 * store knows them as `Notes_` followed by that id. `changes` comes last and can therefore replace
 * any default, the id included.
 */
function newTable(changes?: Partial<IsolatedTableDeclaration>): IsolatedTableDeclaration {
  return { packageId: newid(), tableName: 'Notes', primaryKeyName: 'id', fields, ...changes };
}

/**
 * Reads the definition straight from the group's table of definitions, so a test sees what is
 * recorded there and not what some gateway holds. Gives undefined if there is none.
 */
function storedDefinition({ packageId, tableName }: IsolatedTableDeclaration) {
  return TableDefinitions(group).get(packageScopedTableId(packageId, tableName));
}

/**
 * Stores a package whose build declares the table. Registering with a gateway doesn't do this, and
 * several tests below turn on whether a version has been released or merely registered.
 */
function release(table: IsolatedTableDeclaration) {
  return storePackage(group, buildWithTable(table));
}

/**
 * Each call makes another gateway over the same group. Tests use a second one to play a restart, a
 * draft or another build of the package beside the first.
 */
function storeGateway(t: TestContext) {
  captureConsole(t);
  return createIsolatedPackageTableGateway(group);
}

test('only plain data crosses, and as a copy', () => {
  // Listed twice below to show that only a value inside itself counts as a cycle, not one that
  // merely occurs again. The Buffer must come back as a bare Uint8Array, since the strict
  // comparison also looks at prototypes.
  const shared = { at: new Date(5), bytes: Buffer.from([1]) };
  const copy = copyIsolatedValue([
    shared,
    shared,
    Object.create(null),
    JSON.parse('{"__proto__":1}'),
  ]);
  assert.deepEqual(copy.slice(1, 3), [{ at: new Date(5), bytes: new Uint8Array([1]) }, {}]);
  // The two mentions of `shared` become two separate copies, so identity between members is lost
  // on the way.
  assert.ok(copy[0] !== copy[1] && copy[0].at !== shared.at);
  // JSON.parse makes "__proto__" an own key. A copy that assigned its members one by one would set
  // the prototype instead, and the key would be gone.
  assert.deepEqual(Object.keys(copy[3]), ['__proto__']);
  const cycle: unknown[] = [];
  // The cycle runs through a list and a record, so both kinds of container must count as ancestors
  // for it to be found.
  cycle.push({ cycle });
  const refused = [
    [cycle, /cycles/],
    [Number.NaN, /must be finite/],
    [() => {}, /unsupported value/],
    [new Map(), /unsupported object/],
    [new Date(Number.NaN), /invalid Date/],
  ] as const;
  // Wrapping each value in a record shows that the check reaches members and not just the
  // outermost value.
  for (const [value, message] of refused)
    assert.throws(() => copyIsolatedValue({ value }), message);
});

// Only the way to open a gateway differs between the two kinds. A difference in behaviour thus
// shows up as a test that fails for one kind alone.
for (const [kind, open] of Object.entries({
  store: storeGateway,
  memory: () => createMemoryIsolatedPackageTableGateway(ann.userId),
})) {
  test(`${kind}: a declared table is read, written and followed, across a new version`, async (t) => {
    const gateway = open(t);
    const notes = newTable();
    void gateway.register(notes); // calls wait for it
    const heard: string[] = [];
    const stop = await gateway.subscribe(notes, 'dataChanged', ({ op, dataObject }) => {
      heard.push(`${op} ${dataObject.title}`);
    });
    // Sorted, so that the order of the rows is known: with one row to a page, page 2 must hold the
    // second id, whose title is 'b'.
    const [first, second] = [newid(), newid()].sort() as [string, string];
    await gateway.save(notes, { id: first, title: 'a' });
    await gateway.register({ ...notes, ...secondVersion });
    // The call still passes the first declaration, yet `due` is accepted and read back. What
    // counts is the version registered last, while the argument serves to find the table.
    await gateway.call(notes, 'insert', [{ id: second, title: 'b', due: new Date(5) }]);
    await gateway.call(notes, 'update', [{ id: first, title: 'c' }]);
    // An insert never replaces a row: the id is taken, so the title 'again' must not get in, nor
    // be heard by the subscriber.
    await assert.rejects(gateway.call(notes, 'insert', [{ id: first, title: 'again' }]));

    assert.deepEqual((await gateway.get(notes, second))?.due, new Date(5));
    // Two of the three titles match. The first row was changed from 'a' to 'c', the second has
    // 'b', and no row has 'x'.
    assert.equal(await gateway.call(notes, 'count', [{ title: { $in: ['b', 'c', 'x'] } }]), 2);
    assert.deepEqual(await gateway.call(notes, 'list', [{}, { page: 2, pageSize: 1 }]), [
      await gateway.call(notes, 'findOne', [{ title: 'b' }]),
    ]);
    await gateway.call(notes, 'delete', [first]);
    // Ends the subscription between the two deletions, which is why the expected list stops at
    // 'delete c'. It also shows that a deletion still reports the row's last title.
    stop();
    await gateway.call(notes, 'delete', [second]);
    assert.deepEqual(heard, ['insert a', 'insert b', 'update c', 'delete c']);
  });

  test(`${kind}: of what is done to one row in quick succession the last stands`, async (t) => {
    const gateway = open(t);
    const notes = newTable();
    await gateway.register(notes);
    const id = newid();
    await gateway.save(notes, { id, title: 'a' });
    // Deliberately not awaited: the next save has to start while this one is still under way. If
    // the two could overtake each other, the empty title might be what remains.
    const cleared = gateway.save(notes, { id, title: '' });
    await Promise.all([cleared, gateway.save(notes, { id, title: 'pasted' })]);
    assert.equal((await gateway.get(notes, id))?.title, 'pasted');
    const restored = [{ id, title: 'pasted' }, { restoreIfDeleted: true }];
    // The deletion starts first, so the save must find the row deleted and bring it back, which is
    // what `restoreIfDeleted` allows.
    await Promise.all([gateway.call(notes, 'delete', [id]), gateway.call(notes, 'save', restored)]);
    assert.equal((await gateway.get(notes, id))?.title, 'pasted');
  });

  test(`${kind}: a save that names what was edited leaves the rest as others have written it`, async (t) => {
    const gateway = open(t);
    const notes = newTable(secondVersion);
    await gateway.register(notes);
    const row = { id: newid(), title: 'a', due: new Date(5) };
    // Plays somebody else's change, made after the editor below had read `row` with the title 'a'.
    await gateway.save(notes, { ...row, title: 'written since' });
    const { due, ...edited } = row;
    // The editor removed `due` but sends the outdated title along. Only `due` is named as edited,
    // so its absence clears the stored date, while the title 'a' is ignored and 'written since'
    // stays.
    await gateway.call(notes, 'save', [edited, { editedFields: ['due'] }]);
    assert.deepEqual(await gateway.get(notes, row.id), { id: row.id, title: 'written since' });
  });

  test(`${kind}: rows that do not fit are refused, and an owner has one row for each key`, async (t) => {
    const gateway = open(t);
    // `signedKey` makes the title the key of an owner's row: one owner can have one row for 'yes'
    // and another for 'no', but not two for 'yes'.
    const [notes, votes] = [newTable(), newTable({ ...signed, signedKey: ['title'] })];
    await gateway.registerBatch([notes, votes]);
    await assert.rejects(gateway.save(notes, { id: newid() }), /title/);
    await assert.rejects(gateway.save(notes, { id: newid(), title: 5 }), /title/);

    const vote = { title: 'yes', owner: ann.userId };
    const first = await gateway.save(votes, { id: newid(), ...vote });
    // The second save brings a new id but the same owner and title, so it lands on the first row
    // and returns that row's id. The count therefore stays at 1.
    assert.equal((await gateway.save(votes, { id: newid(), ...vote })).id, first.id);
    assert.equal(await gateway.call(votes, 'count', []), 1);
    await assert.rejects(gateway.save(votes, { ...first, title: 'no' }), /key can't change/);
    // The new id in `owner` is not that of the person who opened the gateway, and nobody can save
    // a signed row in another's name.
    await assert.rejects(gateway.save(votes, { ...vote, owner: newid() }), /owner/);
    await assert.rejects(gateway.call(votes, 'delete', [first.id]), /aren't deleted/);
  });

  test(`${kind}: each kind of field gives back what was saved, and is found by it`, async (t) => {
    const gateway = open(t);
    const schema = z.object({
      id: zodPeerId,
      title: z.string(),
      size: z.number(),
      isDone: z.boolean(),
      due: z.date(),
      state: z.enum(['open', 'done']),
      level: z.literal(5).or(z.literal(10)),
      amounts: z.record(z.string()),
      place: z.object({ at: z.date(), tags: z.string().array() }),
      event: z.discriminatedUnion('kind', [
        z.object({ kind: z.literal('moved'), to: z.number() }),
        z.object({ kind: z.literal('closed') }),
      ]),
      point: z.tuple([z.number(), z.string()]),
      grid: z.number().array().array(),
      gaps: z.string().nullable().array(),
      code: z.string().or(z.number()),
      anything: z.any(),
      bytes: z.instanceof(Uint8Array),
      note: z.record(z.number()).optional(),
    });
    // Many values are picked to be mistaken for something else: a text that begins with a dollar
    // sign, a text of digits in a field that also takes numbers, a text that looks like an empty
    // record, `false`, an empty inner list and a null within a list.
    const row = {
      title: '$5 coupon',
      size: 0.5,
      isDone: false,
      due: new Date(5),
      state: 'open',
      level: 10,
      amounts: { ann: 'two litres', '7': '{}' },
      place: { at: new Date(7), tags: ['"'] },
      event: { kind: 'moved', to: 3 },
      point: [1, 'a'],
      grid: [[1, 2], [], [3]],
      gaps: ['a', null],
      code: '5',
      anything: true,
      bytes: new Uint8Array([0, 255]),
    };
    // Values for the field of type `any`, saved one after the other into the same row. '{"a":1}'
    // must come back as text and not as a record, and the record with `$in` is here a value and
    // not a filter.
    const others = ['{"a":1}', 'plain', '', 5, 0.25, null, new Date(9), [], { $in: ['$title'] }];
    // The second table has the same fields plus an owner who signs, so the same values must also
    // come through signing unchanged.
    const signed = { signedBy: 'owner', fields: [...irFields(schema), owner] };
    for (const table of [newTable({ fields: irFields(schema) }), newTable(signed)]) {
      await gateway.register(table);
      const saved = await gateway.save(table, { ...row, id: newid(), owner: ann.userId });
      const read = await gateway.get(table, String(saved.id));
      // Compared field by field, because the row read back has members that `row` lacks, such as
      // its id.
      for (const [name, value] of Object.entries(row)) assert.deepEqual(read?.[name], value, name);
      for (const name of ['title', 'due', 'isDone', 'level', 'code', 'anything'] as const) {
        assert.equal(await gateway.call(table, 'count', [{ [name]: row[name] }]), 1, name);
      }
      // `code` holds the text '5', so looking for the number 5 must find nothing. A comparison
      // that converted types would count 1.
      assert.equal(await gateway.call(table, 'count', [{ code: { $in: [5, '$title'] } }]), 0);
      for (const anything of others) {
        const { id } = await gateway.save(table, { ...read, anything });
        assert.deepEqual((await gateway.get(table, String(id)))?.anything, anything);
      }
    }
  });

  test(`${kind}: nothing but the open operations of the package's own tables can be reached`, async (t) => {
    const gateway = open(t);
    const notes = newTable();
    await gateway.register(notes);
    // 'constructor' and '__proto__' can be found on any ordinary object, so looking the operation
    // up by name without checking for own members would let them through.
    for (const name of ['constructor', 'bulkSave', 'signAndSave', 'initDoc', '__proto__']) {
      await assert.rejects(gateway.call(notes, name, [[]]), /Unsupported isolated table operation/);
    }
    // The table name is known but the package id is another's, which makes it a different,
    // undeclared table.
    await assert.rejects(gateway.get({ ...notes, packageId: newid() }, newid()), {
      message: 'Undeclared isolated table Notes',
    });
    await assert.rejects(gateway.save(notes, []), /record must be a plain object/);
    // This table was never registered, yet the complaint is about the event: the event's name is
    // checked before the table is looked up.
    await assert.rejects(
      gateway.subscribe(newTable(), 'dropped', () => {}),
      /Unsupported isolated table event 'dropped'/,
    );
  });

  test(`${kind}: a declaration that breaks a rule or an earlier version fails its whole batch`, async (t) => {
    const gateway = open(t);
    // Starts at version 2 so that the cases below can go under it, repeat it with other fields,
    // and go above it.
    const known = newTable({ ...signed, versionNumber: 2 });
    await gateway.register(known);
    const next = { ...known, versionNumber: 3 };
    // One more id field serves two cases: at version 2 it makes the schema differ, and at version
    // 3 it offers another primary key.
    const otherKey = [...signed.fields, { ...owner, name: 'key' }];
    const refused: [IsolatedTableDeclaration, RegExp][] = [
      [newTable({ tableName: 'a"; DROP' }), /Package table name must start with a letter/],
      [newTable({ versionNumber: 0 }), /versionNumber must be a positive integer/],
      [newTable({ fields: [] }), /fields must not be empty/],
      [newTable({ fields: [...fields, { ...owner, name: '__proto__' }] }), /not be "__proto__"/],
      [newTable({ fields: [...fields, ...fields] }), /"id" is declared more than once/],
      [newTable({ primaryKeyName: 'other' }), /"other" is not present in fields/],
      [newTable({ primaryKeyName: 'title' }), /must refer to a field of type id/],
      [newTable({ indexes: [{ fields: ['title'], unique: true }] }), /only on a local-only table/],
      [
        newTable({ ...signed, fields: [...otherKey, { ...owner, name: 'signature' }] }),
        /host adds/,
      ],
      [{ ...known, fields: otherKey }, /has different schemas at version 2/],
      [{ ...known, versionNumber: 1 }, /downgrade from version 2 to 1/],
      [{ ...next, signedBy: undefined }, /signedBy can't change/],
      [{ ...next, signedKey: [] }, /signedKey can't change/],
      [{ ...next, fields: otherKey, primaryKeyName: 'key' }, /primary key can't change/],
    ];
    // Goes first in each batch and has no fault of its own. It must still be undeclared at the
    // end, or a failed batch would have left a part of itself behind.
    const innocent = newTable();
    for (const [declaration, message] of refused) {
      await assert.rejects(gateway.registerBatch([innocent, declaration]), message);
    }
    await assert.rejects(gateway.get(innocent, newid()), /Undeclared/);
  });
}

test('an author hears of a change that rows would not survive; a release runs all the same', async (t) => {
  const gateway = storeGateway(t);
  const size: Field = { name: 'size', type: 'number' };
  const votes = newTable({ ...signed, fields: [...signed.fields, size], signedKey: ['size'] });
  const sized = newTable({ fields: [...fields, size] });
  const open = newTable({ fields: [...fields, { ...owner, type: 'any' }] });
  const drafts = newTable({ localOnly: true });
  const kind: Field = { name: 'kind', type: 'string', enumValues: ['a', 'b'] };
  const chosen = newTable({ fields: [...fields, kind] });
  const place: Field = { name: 'place', type: 'object', fields: [size] };
  for (const table of [votes, sized, open, drafts, chosen]) await gateway.register(table);
  const asText: Field = { ...size, type: 'string' };
  // Each entry has a registered table, the change made to it and the complaint expected. The loop
  // raises the version to 2 each time, so no case fails merely for reusing a number.
  const refused: [IsolatedTableDeclaration, Partial<IsolatedTableDeclaration>, RegExp][] = [
    [sized, { fields: [...fields, { ...size, type: 'boolean' }] }, /"size" is of another type/],
    [sized, { fields: [...fields, { ...size, isArray: true }] }, /"size" is of another type/],
    [sized, { fields: [...fields, owner] }, /without an id in "owner"/],
    [open, { fields: [...fields, owner] }, /without an id in "owner"/],
    [sized, { fields: [...fields, kind] }, /without "kind", so that field needs a default/],
    [sized, { fields: [...fields, place] }, /without "place", so that field needs a default/],
    [chosen, { fields: [...fields, { ...kind, enumValues: ['a'] }] }, /must keep all its choices/],
    [sized, { localOnly: true }, /localOnly can't change/],
    [votes, { fields: [...signed.fields, asText] }, /"size" is of another type/],
    [drafts, { indexes: [{ fields: ['title'], unique: true }] }, /with the same title/],
    [drafts, { fields: fields.slice(0, 1) }, /no other device has a copy, so "title" must stay/],
  ];
  // Opens a new gateway for each attempt and sets `isDraft`, which is what brings these
  // complaints: the last line of the test registers a refused change without it.
  const draft = (table: IsolatedTableDeclaration) =>
    storeGateway(t).registerBatch([table], undefined, { isDraft: true });
  for (const [table, changes, message] of refused) {
    await assert.rejects(draft({ ...table, ...changes, versionNumber: 2 }), message);
  }
  // Turning `size` from a number into text is accepted here, while the signed table in the list
  // above, which has `size` as its key, is refused the same change.
  await draft({ ...sized, fields: [...fields, asText], versionNumber: 2 });
  // The released schema can come back, under a higher number or its own.
  await draft({ ...sized, versionNumber: 3 });
  await draft(sized);
  // So can the choices, and a build with a choice that an earlier Orvel has let pass starts again.
  await draft({
    ...chosen,
    fields: [...fields, { ...kind, enumValues: ['a', 'b', 'c'] }],
    versionNumber: 2,
  });
  await draft({ ...chosen, versionNumber: 3 });
  // Drops the definition that the open container holds. The next draft, which puts a required
  // `kind` in place of `size`, was refused in the loop above and is now accepted.
  group.tableContainer.tableDefinitions.delete(`Notes_${sized.packageId}`);
  await draft({ ...sized, fields: [...fields, kind], versionNumber: 2 });
  await draft({ ...sized, fields: [...fields, kind, size], versionNumber: 3 });
  // The first change of the list, from number to boolean, was refused as a draft. Registered as an
  // ordinary version it must go through, because the people who use a release can't mend its
  // declaration.
  await storeGateway(t).register({ ...sized, ...refused[0]![1], versionNumber: 4 });
});

test('a value that no package could save keeps no row from being read or followed, and outlasts a save', async (t) => {
  const size: Field = { name: 'size', type: 'number' };
  const meta: Field = { name: 'meta', type: 'any', optional: true };
  const notes = newTable({ fields: [...fields, size, meta] });
  const gateway = storeGateway(t);
  await gateway.register(notes);
  const heard: unknown[] = [];
  await gateway.subscribe(notes, 'dataChanged', ({ dataObject }) => heard.push(dataObject));
  // The table beneath the gateway. Saving here goes past the gateway's checks, so a row can hold
  // an infinite number and an object that contains itself.
  const table = group.tableContainer.getTableByName(`Notes_${notes.packageId}`);
  const endless = { self: {} };
  endless.self = endless;
  const id = newid();
  await table.save({ id, title: 'a', size: Number.POSITIVE_INFINITY, meta: endless });
  // What a package gets to see instead: 0 for the number, as `size` is required, and no `meta` at
  // all, as that field is optional.
  const shown = { id, title: 'a', size: 0 };
  assert.deepEqual([await gateway.call(notes, 'list', []), heard], [[shown], [shown]]);
  // The package sends back the 0 that it was shown. As this is no edit, the stored infinity and
  // the endless object must survive, and only the title changes.
  await gateway.save(notes, { ...shown, title: 'b' });
  const stored = { id, title: 'b', size: Number.POSITIVE_INFINITY, meta: endless };
  assert.deepEqual(await table.get(id), stored);
  // Now 1 differs from the 0 shown and null differs from the missing `meta`, so both count as
  // edits: one replaces, the other clears. The title returns to 'a' because `shown` still has it.
  await gateway.save(notes, { ...shown, size: 1, meta: null });
  assert.deepEqual(await table.get(id), { id, title: 'a', size: 1 });
});

test('a field that gets a sounder type keeps its values, also those of earlier builds', async (t) => {
  // Builds fields from partial ones. The type `any` comes before the spread, so a field without a
  // type of its own keeps it.
  const typed = (members: Record<string, Partial<Field>>) => [
    ...fields,
    ...Object.entries(members).map(([name, field]) => ({ name, type: 'any', ...field }) as Field),
  ];
  const before = newTable({
    fields: typed({
      meta: {},
      isDone: { type: 'boolean' },
      grid: { type: 'number', isArray: true },
    }),
  });
  const gateway = storeGateway(t);
  await gateway.register(before);
  const row = { title: 'a', meta: { ann: 1 }, isDone: false, grid: [] };
  const { id } = await gateway.save(before, row);

  // A list of lists was once declared as a list of numbers.
  const grid: Partial<Field> = { isArray: true };
  const sounder = typed({ meta: { type: 'object' }, isDone: { type: 'string' }, grid });
  const after = { ...before, fields: sounder, versionNumber: 2 };
  // As a draft the declaration faces the stricter checks, and none of the three changes of type
  // may be refused there.
  await storeGateway(t).registerBatch([after], undefined, { isDraft: true });
  const last = storeGateway(t);
  await last.register(after);
  const read = await last.get(after, String(id));
  // The stored `false` is read as the text 'false' under the new type, whereas the record and the
  // empty list come back as they were.
  assert.deepEqual(read, { ...row, id, isDone: 'false' });
  const saved = await last.save(after, { ...read, grid: [[1], []] });
  assert.deepEqual(saved.grid, [[1], []]);
});

test('a value that a later version of its field cannot hold gives way, so that the row can be saved', async (t) => {
  const look: Field = { name: 'look', type: 'any' };
  const before = newTable({ fields: [...fields, look] });
  const gateway = storeGateway(t);
  await gateway.register(before);
  const { id } = await gateway.save(before, { title: 'a', look: 'dark' });
  const lookAsObject: Field = { ...look, type: 'object' };
  const after = { ...before, fields: [...fields, lookAsObject], versionNumber: 2 };
  await gateway.register(after);
  const read = await gateway.get(after, String(id));
  // The text 'dark' can't be an object, so the field reads as an empty one and the other fields
  // keep their values. Because {} fits the new type, the row as read can be saved again.
  assert.deepEqual(read, { id, title: 'a', look: {} });
  await gateway.save(after, { ...read, title: 'b' });
});

test('a draft raises the version for its own device, and for everybody once it is released', async (t) => {
  const [released, draft] = [storeGateway(t), storeGateway(t)];
  const notes = newTable();
  const next = { ...notes, ...secondVersion };
  await released.register(notes);
  await draft.registerBatch([next], undefined, { isDraft: true });
  const due = new Date(5);
  assert.deepEqual((await draft.save(next, { title: 'a', due })).due, due);
  // Waits until pending definitions are written. Without this, a 1 could simply mean that the
  // draft's version had not been recorded yet.
  await group.tableContainer.whenDefinitionsRecorded();
  assert.equal((await storedDefinition(notes))?.versionNumber, 1);
  await released.save(notes, { title: 'b' });
  // The same gateway goes back to the first version without a complaint, as version 2 was so far
  // just a draft. It then counts two rows, one saved through each gateway.
  await draft.registerBatch([notes], undefined, { isDraft: false });
  assert.equal(await draft.call(notes, 'count', []), 2);
  await release(next);
  await draft.register(next);
  assert.equal((await storedDefinition(notes))?.versionNumber, 2);
  // This gateway still has version 1 registered. Once version 2 is both released and recorded, it
  // can't save any more.
  await assert.rejects(released.save(notes, { title: 'c' }), /downgrade from version 2 to 1/);
});

test('a registration that fails late takes back its definitions, but for a new signed one', async (t) => {
  const gateway = storeGateway(t);
  const [known, fresh, owned] = [newTable(), newTable(), newTable(signed)];
  await gateway.register(known);
  // Three cases in one batch: a known table raised to version 2, a new one, and a new signed one.
  const batch = [{ ...known, ...secondVersion }, fresh, owned];
  const storedVersions = async () =>
    (await Promise.all(batch.map(storedDefinition))).map((row) => row?.versionNumber);
  // Handed to registerBatch as its last step. The assertion inside shows that the definitions are
  // already stored when it runs, so its failure leaves something to take back.
  const refuse = async () => {
    assert.ok(await storedDefinition(owned));
    throw new Error('Not published');
  };
  await assert.rejects(gateway.registerBatch(batch, refuse), /Not published/);
  // In the order of the batch: the known table is back at version 1, the new one is gone, and the
  // signed one stays.
  assert.deepEqual(await storedVersions(), [1, undefined, 1]);
  await gateway.save(known, { title: 'still the first version' });
  // Its only attempt was at version 2 and failed. Registering it at version 1 would be a downgrade
  // if anything of that attempt had remained.
  const late = newTable();
  await assert.rejects(gateway.registerBatch([{ ...late, ...secondVersion }], refuse));
  await gateway.register(late);

  // Makes the taking back fail as well. Both errors must be reported, the cause first, so that the
  // second failure doesn't hide the first.
  t.mock.method(TableDefinitions(group), 'delete', () => Promise.reject(new Error('Disk full')));
  await assert.rejects(gateway.registerBatch(batch, refuse), {
    message: 'Isolated table registration rollback failed',
    errors: [new Error('Not published'), new Error('Disk full')],
  });
});

test('each call holds its table against the definition that the store has now', async (t) => {
  const gateway = storeGateway(t);
  const notes = newTable();
  await gateway.register(notes);
  // The mock still calls the real method and merely counts. Registering and using a table whose
  // definition is unchanged must write no definition.
  const saves = t.mock.method(TableDefinitions(group), 'save').mock;
  await storeGateway(t).register(notes);
  await gateway.save(notes, { title: 'a' });
  assert.equal(saves.callCount(), 0);

  const row = (await storedDefinition(notes))!;
  // Marks the stored definition as deleted behind the gateway's back. An ordinary save, without
  // registering again, has to restore it.
  await TableDefinitions(group).save({ ...row, deleted: new Date() });
  await gateway.save(notes, { title: 'for the other devices too' });
  assert.equal((await storedDefinition(notes))?.deleted, undefined);

  await release({ ...notes, ...secondVersion });
  await storeGateway(t).register({ ...notes, ...secondVersion });
  // Nobody told this gateway about the new version. It notices on its next call, even one that
  // only reads.
  await assert.rejects(gateway.get(notes, newid()), /downgrade from version 2 to 1/);
});

test('a table version that no release has stops no package, and hides none that one has', async (t) => {
  const notes = newTable();
  const next = { ...notes, ...secondVersion };
  await release(notes);
  const first = storeGateway(t);
  await first.register(notes);
  const { metaData, ...row } = (await storedDefinition(notes))!;
  // The highest number that counts exactly, so no real version could ever exceed it. If such a
  // definition were believed, the package would be locked out for good.
  const versionNumber = Number.MAX_SAFE_INTEGER;
  const planted = { ...row, versionNumber, metaData: { ...metaData, versionNumber } };
  await TableDefinitions(group).save(planted);
  for (const gateway of [first, storeGateway(t)]) {
    await gateway.register(notes);
    await gateway.save(notes, { title: 'a' });
  }
  // Counts how often file contents are read. That no release has the stored version was already
  // found out, and a further save must not read the bundle for it again.
  const reads = t.mock.method(Files(group), 'getFileContents').mock;
  await first.save(notes, { title: 'without reading the bundle once more' });
  assert.equal(reads.callCount(), 0);
  await storeGateway(t).registerBatch([next], undefined, { isDraft: true });

  // From here a release does have version 2, so the older declaration is refused, both by the
  // gateway that was open and by a new one.
  await release(next);
  const second = storeGateway(t);
  await second.register(next);
  const due = new Date(5);
  assert.deepEqual((await second.save(next, { title: 'b', due })).due, due);
  await assert.rejects(first.save(notes, { title: 'c' }), /downgrade/);
  await assert.rejects(storeGateway(t).register(notes), /downgrade/);
  // Four rows: one 'a' from each of the two gateways in the loop, the one saved while reads were
  // counted, and 'b'. The refused 'c' adds none.
  assert.equal(await second.call(next, 'count', []), 4);
});

test('of two releases under one number, no table of the one stops the other', async (t) => {
  const notes = newTable();
  await release(notes);
  const gateway = storeGateway(t);
  const second = { ...notes, ...secondVersion };
  // Two different schemas at version 2 and then version 1 again, each stored under the same
  // release number. Even the step back from 2 to 1 must register, save and read.
  for (const table of [second, { ...second, fields: [...fields, owner] }, notes]) {
    await storeVersion(group, notes.packageId, { ...buildWithTable(table), version: '3.0.0' });
    await gateway.registerBatch([table], undefined, { isDraft: false });
    const { id } = await gateway.save(table, { title: 'a', owner: ann.userId });
    assert.equal((await gateway.get(table, String(id)))?.title, 'a');
  }
});

test('while the files of a release are on their way, the build before it goes on', async (t) => {
  captureConsole(t);
  const chunks = await getChunkStore();
  for (const store of [group, ann.personal]) {
    for (const table of [newTable(), newTable(signed)]) {
      const { packageId } = await storePackage(store, buildWithTable(table));
      const gateway = createIsolatedPackageTableGateway(store);
      await gateway.register(table);
      const row = await gateway.save(table, { title: 'a', owner: ann.userId });
      const due: Field = { name: 'due', type: 'Date', optional: true };
      const raised = { ...table, versionNumber: 2, fields: [...table.fields, due] };
      const next = await storeVersion(store, packageId, buildWithTable(raised));
      const { chunkHashes = [] } = (await Files(store).get(next.packageBundleFileId))!;
      // Kept so that the chunk can be put back later, which plays the arrival of the files.
      const contents = await chunks.get(chunkHashes[0]!);
      const author = createIsolatedPackageTableGateway(store);
      // Registers the raised version while its files are still there, so its definition is stored
      // before they go missing.
      await author.register(raised);
      await chunks.delete(chunkHashes, Number.POSITIVE_INFINITY);

      const restarted = createIsolatedPackageTableGateway(store);
      await restarted.register(table);
      for (const build of [gateway, restarted]) {
        assert.equal((await build.get(table, String(row.id)))?.id, row.id);
        // Turns a refusal into its message, so that one line can check both outcomes: the plain
        // table saves, while the signed one refuses to write under the older version. Reading
        // works for both.
        const saved = build.save(table, { ...row, title: 'b' }).then(() => 'saved', errorMessage);
        assert.match(await saved, table.signedBy ? /downgrade/ : /saved/);
      }
      const manifest = { packageId, ...buildWithTable(table) } as IsolatedPackageManifest;
      await assert.rejects(assertFitsStoredTables(store, manifest), /downgrade/);

      await chunks.put(chunkHashes[0]!, contents!);
      // With the files back, the release can be read and its version counts, so the older build is
      // now refused even a read.
      await assert.rejects(gateway.get(table, String(row.id)), /downgrade from version 2 to 1/);
      // Still one row, since the saves made in the meantime used the id of the first.
      assert.equal(await author.call(raised, 'count', []), 1);
    }
  }
});

test('a definition that is not of its author stops no release, and a draft says what is wrong', async (t) => {
  const notes = newTable();
  await storeGateway(t).register(notes);
  const { metaData, ...row } = (await storedDefinition(notes))!;
  const title: Field = { name: 'title', type: 'number' };
  const signedFields = withSignedTableFields(signed.fields);
  // Each case changes the original definition and not the one before it, so every message comes
  // from a single fault.
  const planted: [Partial<ITableMetaData>, RegExp][] = [
    [{ name: 'Other' }, /has an invalid identity/],
    [{ versionNumber: 0 }, /versionNumber must be a positive integer/],
    [{ fields: [fields[0]!, title] }, /has different schemas at version 1/],
    [{ versionNumber: 9, signedBy: 'owner', fields: signedFields }, /signedBy can't change/],
  ];
  for (const [changes, message] of planted) {
    await TableDefinitions(group).save({ ...row, metaData: { ...metaData, ...changes } });
    // The author's draft fails with the exact complaint, while the ordinary registration that
    // follows, over the same stored definition, succeeds and can save.
    const draft = storeGateway(t).registerBatch([notes], undefined, { isDraft: true });
    await assert.rejects(draft, message);
    const gateway = storeGateway(t);
    await gateway.register(notes);
    await gateway.save(notes, { title: 'a' });
  }
});

test('a package goes by the table that it declares, and not by a stored one that seems the same', async (t) => {
  // A fixed id instead of a new one, because the equal hash further down holds only for one exact
  // definition.
  const notes = newTable({ packageId: '0000000000000000000000001' });
  await storeGateway(t).register(notes);
  const { metaData, ...row } = (await storedDefinition(notes))!;
  const choices = fields.map((field) => ({
    ...field,
    ...(field.name === 'title' && { enumValues: ['b'] }),
  }));
  // With this description, the local-only table has the same simple hash as the true one.
  for (const changes of [{ localOnly: true, description: 'J:AIBK6' }, { fields: choices }]) {
    await TableDefinitions(group).save({ ...row, metaData: { ...metaData, ...changes } });
    group.tableContainer.tableDefinitions.delete(row.name); // as after a start
    const gateway = storeGateway(t);
    await gateway.register(notes);
    await gateway.save(notes, { title: 'a' });
    // The container must end up with the package's own declaration, and not with the changed one
    // that was stored.
    assert.deepEqual(group.tableContainer.getTableByName(row.name).metaData, metaData);
  }
});

test("a signed table's rows are signed by the host, and its write check stands", async (t) => {
  const gateway = storeGateway(t);
  const votes = newTable(signed);
  await gateway.register(votes);
  assert.ok(getTableWriteCheck(`Notes_${votes.packageId}`));
  // The row is saved without a signature and comes back with one. It is set apart here because its
  // type must be narrowed to text before the check.
  const { signature, ...row } = await gateway.save(votes, { title: 'yes', owner: ann.userId });
  // Yields the key that signed the row, so a match proves both who signed and that the returned
  // fields are the signed ones.
  assert.equal(signedByKey({ ...row, signature: String(signature) }), ann.keys.publicKey);
});

for (const [kind, gateway] of Object.entries({
  store: createIsolatedPackagePersistentVarGateway(group),
  memory: createMemoryIsolatedPackagePersistentVarGateway(),
})) {
  test(`${kind}: a package's variables are its own, and cross as copies`, async () => {
    for (const scope of ['device', 'user', 'group', 'groupDevice', 'groupUser'] as const) {
      const ref = { packageId: newid(), scope, name: 'layout' };
      const heard: unknown[] = [];
      const stop = await gateway.subscribe(ref, (value) => heard.push(value));
      const value = { columns: [1] };
      // Changes the value that `set` returned, and the next line the value that was passed in.
      // Neither may reach what is stored, so `columns` must still be [1].
      Object(await gateway.set(ref, value)).columns.push(2);
      value.columns.push(3);
      assert.deepEqual(await gateway.get(ref), { columns: [1] });
      assert.equal(await gateway.get({ ...ref, packageId: newid() }), undefined);
      // undefined is what reading an unset variable gives, so it can't be stored as a value. null
      // can, as the call after `stop` shows.
      await assert.rejects(gateway.set(ref, undefined), /must be copyable/);
      stop();
      await gateway.set(ref, null);
      // One entry only: the refused value was not announced, and the null came after the
      // subscription had ended.
      assert.deepEqual(heard, [{ columns: [1] }]);
    }
  });
}

test('a secret variable can be neither read nor replaced, under whichever scope it is asked for', async () => {
  const gateway = createIsolatedPackagePersistentVarGateway(group);
  const packageId = newid();
  // The first ref below spells out this stored name exactly once the package id is put before it.
  // The second asks for plain `token` under another scope and must be refused too.
  const name = `${packageId}_token_${group.dataContextId}`;
  const secret = { persistentVarId: '', name, isSecret: true, value: { value: 'hush' } };
  // Saved directly into the person's own store, since a gateway gives a package no way to mark a
  // variable as secret.
  await withSecretsOf(ann, () => PersistentVars(ann.personal).save({ ...secret, scope: 'user' }));
  const refs = [
    { packageId, scope: 'user', name: `token_${group.dataContextId}` },
    { packageId, scope: 'groupDevice', name: 'token' },
  ] as const;
  for (const ref of refs) {
    const attempts = [gateway.get(ref), gateway.set(ref, 1), gateway.subscribe(ref, () => {})];
    await Promise.all(attempts.map((each) => assert.rejects(each, /Secret persistent variables/)));
  }
});
