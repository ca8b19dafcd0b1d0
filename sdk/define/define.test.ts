/*
 * Checks how values travel from a package to the host: what a snapshot copies or refuses, how
 * contract references and table methods shape their calls, and what a declared table makes of a
 * row before it is saved. No real host takes part; small objects record the arguments or give a
 * fixed answer. The assertions are the strict ones, so `deepEqual` also compares prototypes and
 * tells an undefined field from a missing one.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { z } from 'zod';
import { zodPeerId } from '../orm/schema/id-schema';
import { MAX_ID } from '../util/ids';
import { type ConsumingHost, contractRef, createContractRef } from './contract-ref';
import { defineTable } from './declare/table';
import { lazyMembers } from './lazy-members';
import { snapshotPackageValue } from './snapshot-package-value';

/**
 * All four host methods share one recorder, so `calls` holds their argument lists in call order.
 * The answer is null throughout, which shows what callers make of an empty answer.
 */
function recordingHost() {
  const calls: unknown[][] = [];
  const record = async (...args: unknown[]) => {
    calls.push(args);
    return null;
  };
  const host: ConsumingHost = {
    callConsumedTool: record,
    callConsumedTable: record,
    getConsumedObservable: record,
    setConsumedObservable: record,
  };
  return { host, calls };
}

test('a snapshot shares no memory with its value and holds plain data only', () => {
  class Point {
    x = 1;
  }
  const shared = { at: new Date(5), bytes: Buffer.from([1]) };
  // `JSON.parse` makes `__proto__` an own field, where an object literal would set the prototype.
  // The copy has to keep it as an own field too.
  const odd = JSON.parse('{"__proto__": {"isAdmin": true}}');
  // Index 0 is undefined and index 1 is a hole. Both must become null, so that the element at
  // index 2 keeps its place.
  const list = Object.assign(new Array(3), { 0: undefined, 2: new Point() });
  const copy = snapshotPackageValue({ a: shared, b: shared, gone: undefined, list, odd });
  // Changed only after the copy was made: shared memory would now show 6 and 2 instead of 5 and 1.
  shared.at.setTime(6);
  shared.bytes[0] = 2;

  const plain = { at: new Date(5), bytes: new Uint8Array([1]) };
  assert.deepEqual(copy, { a: plain, b: plain, list: [null, null, { x: 1 }], odd });
});

test('what cannot be sent is refused by its path', () => {
  const cyclic: Record<string, unknown> = {};
  cyclic.self = cyclic;
  const cases: [unknown, string][] = [
    [{ list: [1, 2, Number.NaN] }, 'value.list[2] is NaN; only finite numbers can be sent'],
    [{ a: () => {} }, "value.a is a function, which can't be sent"],
    [1n, "value is a bigint, which can't be sent"],
    [new Date(Number.NaN), "value is an invalid Date, which can't be sent"],
    [[new Map()], "value[0] is a Map, which can't be sent"],
    [new Int8Array(1), "value is a Int8Array, which can't be sent"],
    [cyclic, "value.self contains itself; cycles can't be sent"],
  ];
  for (const [value, message] of cases) {
    assert.throws(() => snapshotPackageValue(value), { name: 'TypeError', message });
  }
});

test('a members map keeps its members, cannot be changed and is no promise', async () => {
  const members = lazyMembers((name) => ({ name }));
  assert.equal(members.a, members.a);
  assert.equal(await members, members);
  // Member `a` exists by now, but it is kept outside the proxy's empty target, so nothing is
  // listed.
  assert.equal(JSON.stringify(members), '{}');
  // `Reflect` answers false where a plain assignment would throw in strict code. The whole is
  // false only if both changes are refused.
  assert.equal(Reflect.set(members, 'a', 1) || Reflect.deleteProperty(members, 'a'), false);
});

test('table methods send filters with their missing values, and only the open save options', async () => {
  const { host, calls } = recordingHost();
  const table = contractRef('c', 2)(host).tables.notes!;
  // Only `weakInsert` gets through: `insertOnly` is not exactly true, and `writtenAt` is not an
  // open option.
  const hostOnly = { weakInsert: true, insertOnly: false, writtenAt: 1 };
  const answers = [
    await table.list({ owner: undefined }, { page: undefined }),
    await table.count(),
    await table.get('id'),
    await table.findOne(),
  ];
  await table.save({ a: undefined }, hostOnly);
  await table.save({}, {});

  assert.deepEqual(answers, [[], 0, undefined, undefined]);
  // Cutting off the first three arguments leaves the operation and its own arguments to compare.
  assert.deepEqual(
    calls.map((call) => call.slice(3)),
    [
      ['list', [{ owner: null }, {}]],
      ['count', [{}]],
      ['get', ['id']],
      ['findOne', [{}]],
      ['save', [{}, { weakInsert: true }]],
      ['save', [{}]],
    ],
  );
});

test('a reference passes the chosen provider on, and refuses before it calls the host', async () => {
  const { host, calls } = recordingHost();
  // The extra fields end up on the reference, but `version: 9` does not displace the 2 with which
  // its calls go out.
  const reference = createContractRef('c', 2, { version: 9, limit: 5 });
  const choice = { providerPackageId: 'p' };
  const { tools, tables, observables } = reference(host, choice);
  assert.equal(reference.limit, 5);

  await tools.find!();
  await observables.title!.set({ a: undefined });
  await assert.rejects(tools.find!({ a: Number.NaN }), TypeError);
  await assert.rejects(tables.notes!.list(), {
    message: "Table calls on c@2 can't pick a provider; call notes without providerPackageId",
  });
  assert.throws(() => reference(host, { providerPackageId: '' }), /must be a non-empty package id/);
  // Two entries only: the NaN input, the table call and the empty provider id were refused before
  // they reached the host.
  assert.deepEqual(calls, [
    ['c', 2, 'find', undefined, choice],
    ['c', 2, 'title', {}, choice],
  ]);
});

test('a row keeps what the next release has put into its records, and is else saved as the schema has it', async () => {
  const schema = z.object({
    itemId: z.string(),
    title: z.string().trim(),
    place: z.object({ street: z.string().toLowerCase() }).optional(),
    steps: z.array(z.object({ text: z.string(), isDone: z.boolean().default(false) })).default([]),
    size: z.object({ inches: z.number() }).transform(({ inches }) => ({ cm: inches * 2.54 })),
    note: z.string().optional(),
  });
  const Items = defineTable({ name: 'Items', primaryKeyName: 'itemId', schema });
  const saved: unknown[] = [];
  const ctx = { callOwnedTable: async (...args: unknown[]) => void saved.push(args) };
  // Each field takes another path. `floor` and `dueAt` are undeclared but sit in plain nested
  // objects, so they survive; `depth` sits under a transform, whose output has another shape, so
  // it is lost. The null `note` is dropped because the schema lets it be absent.
  const row = {
    itemId: 'i',
    title: ' Milk ',
    place: { street: 'MAIN', floor: 2 },
    steps: [{ text: 'go', dueAt: 5 }],
    size: { inches: 1, depth: 2 },
    note: null,
  };
  await Items(ctx as never).save(row as never);
  const place = { street: 'main', floor: 2 };
  const steps = [{ text: 'go', isDone: false, dueAt: 5 }];
  const expected = { itemId: 'i', title: 'Milk', place, steps, size: { cm: 2.54 } };
  assert.deepEqual(saved, [['Items', 'save', [expected]]]);
});

test('a row from a computer whose clock ran ahead can be saved', async () => {
  const schema = z.object({ itemId: zodPeerId });
  const Items = defineTable({ name: 'Items', primaryKeyName: 'itemId', schema });
  const ctx = { callOwnedTable: async () => 'saved' } as never;
  // The host's answer comes back only if the row has passed the schema, so this shows that
  // `MAX_ID` is accepted. The next line makes sure that the id is still checked at all.
  assert.equal(await Items(ctx).save({ itemId: MAX_ID }), 'saved');
  await assert.rejects(Items(ctx).save({ itemId: 'milk' }), /Invalid Items row: itemId/);
});
