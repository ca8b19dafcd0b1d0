/*
 * Runs ChangeTrackingTable against test databases and checks what ends up stored. Most tests seed
 * rows through tableWith, which completes partial records with the defaults in change, and then
 * read them back. Where stamps matter, a test passes its own clock function so that they come out
 * as exact numbers.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openTestDatabase } from '../../../test/support/database';
import type { SqlDatabase } from '../../orm/types';
import { MAX_ID, newid } from '../../util/ids';
import type { ChangeRecord } from './change-record';
import { ChangeTrackingTable } from './change-tracking-table';
import type { CountChangesRequest } from './count-changes';

function change(members: Partial<ChangeRecord> = {}): ChangeRecord {
  const record = { tableName: 'A', recordId: 'r', op: 'set', path: '/' } as const;
  return { changeId: newid(), ...record, createdAt: 1, appliedAt: 0, ...members };
}

async function tableWith(changes: Partial<ChangeRecord>[]): Promise<ChangeTrackingTable> {
  const table = new ChangeTrackingTable(await openTestDatabase());
  await table.bulkInsert(changes.map(change));
  return table;
}

test('every way in stamps the apply time and keeps the value as serial JSON', async () => {
  const table = new ChangeTrackingTable(await openTestDatabase(), () => 1000);
  // These values cover what serialising could lose: a date and bytes, null as against undefined,
  // and a plain string. The incoming appliedAt of 7 must give way to the stamps 1000 to 1003,
  // which count up although the clock stands still.
  const values = [{ at: new Date(5), bytes: new Uint8Array([1]) }, null, 'text', undefined];
  const [first, second, third, fourth] = values.map((value) => change({ value, appliedAt: 7 }));
  await table.insert(first!);
  await table.save(second!);
  await table.bulkSave([third!, fourth!]);
  const read = await table.list({}, { sortBy: ['appliedAt'] });
  assert.deepEqual(
    read.map(({ appliedAt, value }) => [appliedAt, value]),
    values.map((value, index) => [1000 + index, value]),
  );
  // An update is not stamped, so appliedAt stays 1002. The spread makes a copy because the table
  // encodes value in place on the object it is given.
  await table.update({ ...read[2]!, value: [1] });
  assert.deepEqual(await table.get(third!.changeId), { ...read[2], value: [1] });
});

test('after a restart the clocks go on from what is stored, but not from a change far ahead', async () => {
  const db = await openTestDatabase();
  const before = new ChangeTrackingTable(db, () => 9_000_000);
  await before.bulkInsert([change({ createdAt: 601_000 }), change({ createdAt: 601_001 })]);
  // At time 1000 the write clock takes up stored times as far as 1000 + 600,000, so 601,000 counts
  // and 601,001 does not. The apply clock has no such bound and goes on from the second stamp,
  // 9,000,001.
  const after = new ChangeTrackingTable(db, () => 1000);
  await after.initTable();
  assert.deepEqual([after.clock.value, after.appliedClock.value], [601_000, 9_000_001]);
});

test('ids are looked up in lists of any length, by table when one is named', async () => {
  const table = await tableWith([
    { recordId: 'back', op: 'delete', createdAt: 1 },
    { recordId: 'back', createdAt: 2 },
    { recordId: 'gone', op: 'delete', createdAt: 1, supersededAt: 5 },
    { recordId: 'gone', path: '/title', createdAt: 2 },
    { recordId: 'shared', createdAt: 1 },
    { recordId: 'shared', tableName: 'B', op: 'delete', createdAt: 2 },
  ]);
  // 'back' was set again after its delete. 'gone' stays deleted because the lookup reads whole-row
  // changes, superseded ones included, and passes over the later '/title'. 'shared' counts as
  // deleted through its newest change, in B, but not within A.
  const ids = ['back', 'gone', 'shared', 'never'];
  assert.deepEqual(await table.filterToDeletedIds(ids), ['gone', 'shared']);
  assert.deepEqual(await table.filterToDeletedIds(ids, 'A'), ['gone']);
  assert.deepEqual(await table.filterToMissingIds(ids), ['never']);
  assert.deepEqual(await table.filterToMissingIds(ids, 'B'), ['back', 'gone', 'never']);
  // Enough to pass SQLite's limit of 32,766 bound values and to need five batches of up to 10,000.
  const unknown = Array.from({ length: 40_000 }, (_, index) => `id${index}`);
  const known = (await table.list()).map(({ changeId }) => changeId);
  assert.deepEqual(await table.filterToMissingChangeIds([...known, ...unknown]), unknown);
});

test('changes are superseded and pruned as far as asked and no further', async () => {
  const [a, b, c, d] = [newid(), newid(), newid(), newid()];
  const table = await tableWith([
    { changeId: a, createdAt: 1 },
    { changeId: b, createdAt: 2, path: '/title' },
    { changeId: c, createdAt: 3 },
    { changeId: d, createdAt: 4, tableName: 'B' },
  ]);
  const times = async () =>
    (await table.list({}, { sortBy: ['createdAt'] })).map(({ supersededAt }) => supersededAt);
  // The bound is strict, so the change created at 3 stays active.
  await table.markAllPriorChangesSuperseded('A', 'r', 3);
  assert.deepEqual(await times(), [3, 3, undefined, undefined]);
  await table.batchMarkSuperseded([
    { changeId: b, supersededAt: 1_798_000_000_000.123 },
    { changeId: d, supersededAt: 4 },
  ]);
  // In A, the mark 3 is below 10 and its change goes; b is marked far later, and c has no mark,
  // which SQL never finds less than 10. The mark 4 belongs to B.
  await table.deleteSupersededChangesOlderThan('A', 10);
  assert.deepEqual(await times(), [1_798_000_000_000.123, undefined, 4]);
  await table.deleteChanges([c]);
  await table.deleteTableChanges('B');
  assert.deepEqual(await times(), [1_798_000_000_000.123]);
});

test('without synchronous execution, only the superseding of a whole record complains', async () => {
  const { db } = await tableWith([{ supersededAt: 1 }]);
  const asynchronous: SqlDatabase = {
    get: db.get.bind(db),
    all: db.all.bind(db),
    exec: db.exec.bind(db),
  };
  const table = new ChangeTrackingTable(asynchronous);
  assert.throws(() => table.markAllPriorChangesSupersededSync('A', 'r', 2), {
    message: 'Recovery writes require a synchronous database',
  });
  // Does nothing without execSync, so the row superseded at 1 is still there to be counted with
  // the new one.
  table.deleteSupersededChangesOlderThanSync('A', 2);
  await table.bulkInsert([change()]);
  assert.equal(await table.count(), 2);
});

test('active changes are counted and digested by table and by prefix', async () => {
  // Pads to 25 characters whose last ten never vary. 'fghij' in base 128 is 102 * 128^4 + 103 *
  // 128^3 + 104 * 128^2 + 105 * 128 + 106 = 27598140650, and 'klmno' gives 28950886255, so the
  // sums are these times the count.
  const id = (start: string) => `${start.padEnd(15, '0')}fghijklmno`;
  const table = await tableWith([
    { changeId: id('000a'), tableName: 'B' },
    { changeId: id('000b1') },
    { changeId: id('000b2') },
    { changeId: id('000c') },
    { changeId: id('000d'), supersededAt: 1 },
    { changeId: id('000e') },
  ]);
  const sums = (count: number) => `${27598140650 * count}:${28950886255 * count}`;
  const of = (tableName: string, count: number, prefix?: string) => ({
    tableName,
    ...(prefix && { prefix }),
    count,
    sums: sums(count),
  });
  // `before` is exclusive, so 000e drops out, and 000d is superseded. The prefix 000B is
  // lowercased before it is compared. After 000b the range starts at '000b~', behind both ids of
  // that group.
  const cases: [Partial<CountChangesRequest>, object[]][] = [
    [{}, [of('A', 3), of('B', 1)]],
    [{ excludedTableNames: ['A'] }, [of('B', 1)]],
    [{ tableName: 'A', prefix: '000B' }, [of('A', 2)]],
    [{ tableName: 'A', prefixLength: 4 }, [of('A', 2, '000b'), of('A', 1, '000c')]],
    [{ tableName: 'A', prefixLength: 4, afterPrefix: '000b' }, [of('A', 1, '000c')]],
  ];
  for (const [request, expected] of cases) {
    assert.deepEqual(await table.countChanges({ before: id('000e'), ...request }), expected);
  }
  // A prefix of 25 characters is the whole id, so each change forms its own group and 505 groups
  // overrun one page.
  await table.bulkInsert(Array.from({ length: 501 }, () => change()));
  const page = await table.countChanges({ before: MAX_ID, tableName: 'A', prefixLength: 25 });
  assert.equal(page.length, 500);
});

test('a count request that breaks a rule is refused', async () => {
  const table = await tableWith([]);
  // MAX_ID itself is accepted, so the added 0 fails on length alone. Grouping and resuming need a
  // table name, and prefixLength must be a whole number above the prefix's own length, which 2 is
  // not for 'ab'.
  const requests: Partial<CountChangesRequest>[] = [
    { before: undefined },
    { before: `${MAX_ID}0` },
    { prefix: "a'" },
    { prefixLength: 2 },
    { afterPrefix: 'a' },
    { tableName: 'A', prefix: 'ab', prefixLength: 2 },
    { tableName: 'A', prefixLength: 1.5 },
  ];
  for (const request of requests) {
    await assert.rejects(table.countChanges({ before: MAX_ID, ...request }), {
      message: 'Invalid countChanges request',
    });
  }
});
