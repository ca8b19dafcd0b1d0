// Random releases of a package whose tables change, which the devices of a group run in any order.
import assert from 'node:assert/strict';
import { mock, test } from 'node:test';
import { setChunkStore } from '../../sdk/data/files/chunk-registry';
import { MemoryChunkStore } from '../../sdk/data/files/memory-chunk-store';
import { Groups } from '../../sdk/data/groups/groups';
import { TableDefinitions } from '../../sdk/data/table-definitions';
import type { Field, FieldType, Row } from '../../sdk/orm/types';
import { createIsolatedPackageTableGateway } from '../../sdk/package-runtime/gateways/stored-tables';
import { declarationToMetaData } from '../../sdk/package-runtime/gateways/table-declaration';
import type {
  IsolatedPackageTableGateway,
  IsolatedTableDeclaration,
} from '../../sdk/package-runtime/gateways/types';
import { GroupMemberRole } from '../../sdk/system/levels';
import { getFullTableName } from '../../sdk/util/full-table-name';
import { newid } from '../../sdk/util/ids';
import { openGroupStore } from '../support/group-store';
import { foundGroup, joinGroup, openPerson } from '../support/people';
import {
  playSeeds,
  type SeededRandom,
  scatteredRandom,
  seededRandom,
} from '../support/seeded-random';
import { buildWithTable, storePackage, storeVersion } from '../support/stored-packages';
import { converge, type SyncedStore } from '../support/synced-stores';

/**
 * One member's device. `tables` and `release` are set together, once a release has been registered
 * there, and the steps that write do nothing before that.
 */
interface Device {
  readonly store: SyncedStore;
  /** Absent until the package runs there. */
  tables?: IsolatedPackageTableGateway;
  release?: IsolatedTableDeclaration;
}

const TYPES = ['string', 'number', 'boolean', 'Date', 'object', 'any', 'id'] as const;
/**
 * `nextRelease` changes only `a`, `b` and `c`, so these four stay at the front of the fields, and
 * `write` relies on that when it skips them by position. `otherId` is there to become the primary
 * key, and `topic` to be indexed or signed.
 */
const FIXED: Field[] = [
  ...['id', 'otherId', 'owner'].map((name) => ({ name, type: 'id' as const })),
  { name: 'topic', type: 'string' },
];

for (const level of ['log', 'warn', 'error'] as const) mock.method(console, level, () => {});

setChunkStore(new MemoryChunkStore());
const [ann, bob] = [await openPerson('Ann'), await openPerson('Bob')];
const group = await foundGroup(ann);
await joinGroup(group, bob, GroupMemberRole.Writer);
/**
 * The same person with a second store, so that two devices write rows with the same owner.
 */
const bobsPhone = await openPerson(bob, { storeId: newid() });
// The phone's personal store starts without Bob's group, so his row for it is copied over before
// the group's store is opened there.
await Groups(bobsPhone.personal).save({ ...(await Groups(bob.personal).list())[0]! });
const stores = await Promise.all(
  [ann, bob, bobsPhone].map((user) => openGroupStore(user, group.dataContextId)),
);
// The order matters: the phone pulls from Bob's first device, which must have heard from Ann by
// then.
await stores[1]!.pullFrom(stores[0]!);
await stores[2]!.pullFrom(stores[1]!);

function randomValue(random: SeededRandom, type: FieldType): unknown {
  const { below, pick } = random;
  switch (type) {
    case 'number':
      return pick([0, 3, 2.5]);
    case 'boolean':
      return pick([true, false]);
    case 'Date':
      return new Date(below(1e9));
    case 'object':
      return { a: below(9) };
    case 'id':
      return newid();
    default:
      // Some of these read like a number, an object or a date, which matters when a later release
      // gives the field another type.
      return pick(['abc', '12', '', '{"a":1}', '2020-01-01']);
  }
}

function randomField(random: SeededRandom, name: string): Field {
  const type = random.pick(TYPES);
  const kind = random.pick(['optional', 'required', 'defaulted']);
  if (kind === 'optional') return { name, type, optional: true };
  // An id or a date gets no default, so a field drawn as defaulted with one of these types ends up
  // simply required.
  const isDefaulted = kind === 'defaulted' && type !== 'id' && type !== 'Date';
  return { name, type, ...(isDefaulted && { defaultValue: randomValue(random, type) }) };
}

/** What an author may do to a table, sensible or not. */
function nextRelease(
  random: SeededRandom,
  { versionNumber = 1, ...last }: IsolatedTableDeclaration,
): IsolatedTableDeclaration {
  // One name is drawn per release. If the field exists, it may be left out or replaced by one of a
  // random type; otherwise it is added. With `a` and `b` there, drawing `c` gives a third field,
  // unless the release changes the key or the index instead.
  const name = random.pick(['a', 'b', 'c']);
  const others = last.fields.filter((field) => field.name !== name);
  const isThere = others.length < last.fields.length;
  const next = { ...last, versionNumber: versionNumber + 1 };
  if (random.below(10) === 0) return { ...next, primaryKeyName: 'otherId' };
  if (random.below(10) === 0) return { ...next, indexes: [{ fields: ['topic'] }] };
  if (isThere && random.below(3) === 0) return { ...next, fields: others };
  return { ...next, fields: [...others, randomField(random, name)] };
}

async function playHistory(random: SeededRandom): Promise<void> {
  const { below, pick } = random;
  const table = { packageId: newid(), tableName: 'Things' };
  // Chosen once per history and carried on by `nextRelease`, so the way of signing stays the same
  // from release to release.
  const signing = pick([{}, { signedBy: 'owner' }, { signedBy: 'owner', signedKey: ['topic'] }]);
  const fields = [...FIXED, randomField(random, 'a'), randomField(random, 'b')];
  const releases: IsolatedTableDeclaration[] = [
    { ...table, ...signing, primaryKeyName: 'id', fields, versionNumber: 1 },
  ];
  // Ann's personal store serves as the author's workshop, where a new declaration is tried before
  // the group gets to see it.
  const authors = createIsolatedPackageTableGateway(ann.personal);
  await authors.register(releases[0]!);
  await storePackage(stores[0]!.dataContext, buildWithTable(releases[0]!));
  const devices: Device[] = stores.map((store) => ({ store }));
  // The id of each row that was saved on any device. In the end exactly these must be there.
  const recordIds = new Set<unknown>();

  async function run(device: Device, release: IsolatedTableDeclaration): Promise<void> {
    const tables = createIsolatedPackageTableGateway(device.store.dataContext);
    await tables.register(release);
    // If the registration is refused as a downgrade, this is not reached, and the device goes on
    // with the release it had.
    Object.assign(device, { tables, release });
  }
  async function write({ store, tables, release }: Device): Promise<void> {
    if (!tables || !release) return;
    const rows = Object(await tables.call(table, 'list', []));
    // Rows may be signed by their owner, so a device edits only those of its own user.
    const mine = rows.filter(({ owner }: Row) => owner === store.userId);
    const fresh = { owner: store.userId, otherId: newid(), topic: `${below(1e9)}` };
    const row: Row = mine.length > 0 && below(2) === 0 ? { ...pick(mine) } : fresh;
    for (const { name, type, optional } of release.fields.slice(FIXED.length)) {
      // A row of a release without this field shows an empty id, with which nobody could save it.
      const isOwed = row === fresh ? !optional : type === 'id' && row[name] === '';
      // A fresh row gets a value for each field that is not optional. In an existing row each
      // field changes with a chance of one half, apart from an empty id, which is always filled.
      if (isOwed || (row !== fresh && below(2) === 0)) row[name] = randomValue(random, type);
    }
    recordIds.add((await tables.save(table, row)).id);
  }

  /** What any Writer could do so that no release would ever overtake the table. */
  async function plant({ store }: Device): Promise<void> {
    const planted = { ...pick(releases), versionNumber: Number.MAX_SAFE_INTEGER };
    const metaData = declarationToMetaData(planted);
    const { tableId, versionNumber } = metaData;
    const name = getFullTableName(metaData);
    // Written straight to the table definitions, past the gateway's registration and its check of
    // versions.
    await TableDefinitions(store.dataContext).save({ tableId, name, metaData, versionNumber });
  }

  const refusable = (work: Promise<void>, reason: RegExp) =>
    work.catch((error) => assert.match(error.message, reason));
  for (let step = 0; step < 30; step++) {
    const device = pick(devices);
    const release = nextRelease(random, releases.at(-1)!);
    await pick([
      async () => {
        // The draft must be accepted before the release is stored for the group. A refused one is
        // dropped, and the next attempt starts again from the last release that went through.
        const draft = authors.registerBatch([release], undefined, { isDraft: true });
        const publish = async () => {
          await draft;
          releases.push(release);
          await storeVersion(stores[0]!.dataContext, table.packageId, buildWithTable(release));
        };
        await refusable(publish(), /key can't change|(has|have) rows/);
      },
      () => refusable(run(device, pick(releases)), /downgrade/),
      () => refusable(write(device), /downgrade/),
      () => refusable(write(device), /downgrade/),
      async () => void (await device.store.pullFrom(pick(devices).store)),
      async () => below(8) === 0 && (await plant(device)),
    ])();
  }

  // About half of the devices run the last release before the stores meet, the others only once
  // they hold everybody's rows. Both orders must lead to the same result.
  const isEarly = devices.map(() => below(2) === 0);
  for (const place of [true, false]) {
    for (const device of devices.filter((_, n) => isEarly[n] === place)) {
      await run(device, releases.at(-1)!); // whatever was released runs everywhere
    }
    await converge(...stores);
    for (const { sync } of stores) await sync.settle();
  }
  // Sorting by id makes the lists comparable, as the devices received their rows in different
  // orders.
  const [first, ...others] = await Promise.all(
    devices.map(({ tables }) => tables!.call(table, 'list', [{}, { sortBy: ['id'] }])),
  );
  for (const rows of others) assert.deepEqual(rows, first);
  assert.deepEqual(new Set(Object(first).map(({ id }: Row) => id)), recordIds);
}

/**
 * Here a field keeps its type and only comes and goes, so a value that was written once must still
 * be readable when the field returns.
 */
const SHOWN: readonly Field[] = [
  { name: 'a', type: 'string', optional: true },
  { name: 'b', type: 'string', defaultValue: 'none' },
  { name: 'c', type: 'object', optional: true },
];
const NAMES = SHOWN.map(({ name }) => name);

/** Each release adds a field or leaves one out, as somebody does who goes back to an earlier one. */
async function playEdits(random: SeededRandom): Promise<void> {
  const { below, pick } = random;
  const table = { packageId: newid(), tableName: 'Things' };
  const signing = pick([{}, { signedBy: 'owner' }]);
  const releases: IsolatedTableDeclaration[] = [];
  const devices: Device[] = stores.map((store) => ({ store }));
  // For each row the last value written to each field, whether or not the current release shows
  // that field.
  const meantById = new Map<unknown, Row>();

  async function publish(names: readonly string[]): Promise<void> {
    // `names` may also hold `id` and `owner`, which are not in `SHOWN` and are added separately,
    // so the order of the fields does not depend on the order of the names.
    const shown = SHOWN.filter(({ name }) => names.includes(name));
    const fields = [...FIXED.filter(({ name }) => ['id', 'owner'].includes(name)), ...shown];
    const versionNumber = releases.length + 1;
    releases.push({ ...table, ...signing, primaryKeyName: 'id', fields, versionNumber });
    const build = buildWithTable(releases.at(-1)!);
    const { dataContext } = stores[0]!;
    if (versionNumber === 1) await storePackage(dataContext, build);
    else await storeVersion(dataContext, table.packageId, build);
  }
  async function run(device: Device, release: IsolatedTableDeclaration): Promise<void> {
    const tables = createIsolatedPackageTableGateway(device.store.dataContext);
    await tables.register(release);
    Object.assign(device, { tables, release });
  }
  async function edit({ store, tables, release }: Device): Promise<void> {
    if (!tables || !release) return;
    // A signed row is one value: of two edits that are apart, the later stands alone.
    if ('signedBy' in signing) for (const other of stores) await store.pullFrom(other);
    const rows: Row[] = Object(await tables.call(table, 'list', []));
    // Without signing anybody may edit any row; with it only the owner's edit would carry the
    // right signature.
    const mine = rows.filter(({ owner }) => !('signedBy' in signing) || owner === store.userId);
    const row: Row = below(3) > 0 && mine.length > 0 ? pick(mine) : { owner: store.userId };
    const { name, type } = pick(release.fields.filter((field) => NAMES.includes(field.name)));
    const value = type === 'object' ? { n: below(1e9) } : `${below(1e9)}`;
    const { id } = await tables.save(table, { ...row, [name]: value });
    // Later entries win. A new row saved with `a` as '7' is expected as `b` 'none' and `a` '7',
    // and an edit of `c` then adds to that. A save that fails is not recorded.
    meantById.set(id, { b: 'none', ...meantById.get(id), [name]: value });
  }

  const ifItRuns = (work: Promise<void>) =>
    work.catch((error) => assert.match(error.message, /downgrade/));
  await publish(['a', 'b']);
  for (let step = 0; step < 40; step++) {
    const device = pick(devices);
    const names = releases.at(-1)!.fields.map(({ name }) => name);
    const name = pick(NAMES);
    // Switches one field on or off. From `id`, `owner`, `a`, `b`, drawing `a` leaves `id`,
    // `owner`, `b`. Drawing `b` next would leave nothing to edit, so the step below does not
    // publish that.
    const changed = names.includes(name) ? names.filter((each) => each !== name) : [...names, name];
    await pick([
      async () => changed.some((each) => NAMES.includes(each)) && (await publish(changed)),
      () => ifItRuns(run(device, pick(releases))),
      () => ifItRuns(edit(device)),
      () => ifItRuns(edit(device)),
      async () => void (await device.store.pullFrom(pick(stores))),
    ])();
  }

  // The last release shows all three fields, so values from releases that have since dropped a
  // field must turn up again.
  await publish(NAMES);
  await converge(...stores);
  for (const device of devices) await run(device, releases.at(-1)!);
  // The stores meet once more, so that anything the last release changed while starting has spread
  // before the rows are compared.
  await converge(...stores);
  for (const { store, tables } of devices) {
    await store.sync.settle();
    const rows: Row[] = Object(await tables!.call(table, 'list', []));
    const valuesOf = (row: Row) => NAMES.map((name) => row[name]);
    // Maps by id, so the order of the rows does not count, while a missing row, an extra one or a
    // lost value does.
    assert.deepEqual(
      new Map(rows.map((row) => [row.id, valuesOf(row)])),
      new Map([...meantById].map(([id, row]) => [id, valuesOf(row)])),
    );
  }
}

test('whatever is released, and whoever runs it when, all have the same rows in the end', () =>
  playSeeds(40, 'packages/releases', (seed) => playHistory(seededRandom(seed))));

test('what people write in any release is there once a release shows it', () =>
  playSeeds(30, 'packages/releases', (seed) => playEdits(scatteredRandom(seed))));
