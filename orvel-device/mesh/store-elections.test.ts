/*
 * Runs several `StoreElections` in one process, joined by fake neighbours whose calls go straight
 * to the other side's `answer`. Time is mocked: a test builds a network, lets time pass, and then
 * asks which links are partners for a store. The checks cover how few links remain, whether news
 * still reaches everyone, and what a report reveals or accepts.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { nextTurn } from '../../sdk/util/timers';
import { type Neighbour, StoreElections } from './store-elections';

type Links = Record<string, string[]>;

/** Devices named by a letter. `{ ab: ['s'] }` joins a and b, which share the store s. */
function network(
  t: TestContext,
  links: Links,
  {
    mayRead = () => true,
    readerIds = new Set(),
  }: { mayRead?: (storeId: string) => boolean; readerIds?: ReadonlySet<string> } = {},
) {
  // Needed before `follow` below, which sets the election timers; they then fire only when a test
  // lets time pass.
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const reopened: string[] = [];
  const devices = new Map<string, { elections: StoreElections; neighbours: Neighbour[] }>();
  // Joined keys repeat letters, and the set keeps one of each: `ab` and `ac` give `abac`, hence a,
  // b and c.
  for (const deviceId of new Set(Object.keys(links).join(''))) {
    const onReopened = () => void reopened.push(deviceId);
    const options = { deviceId, getFreeSlots: () => 20, onElected() {}, onReopened };
    devices.set(deviceId, { elections: new StoreElections(options), neighbours: [] });
  }
  const device = (id: string) => devices.get(id)!;
  const seenBy = (id: string, other: string) =>
    device(id).neighbours.find(({ deviceId }) => deviceId === other)!;
  for (const [[one = '', other = ''], sharedStoreIds] of Object.entries(links)) {
    const join = (from: string, to: string) =>
      device(from).neighbours.push({
        ...{ deviceId: to, latencyMs: 0, errorRate: 0 },
        sharedStoreIds,
        mayRead: async (storeId) => mayRead(storeId),
        // The set is read at each call, so a test can turn devices into Readers after the network
        // is built.
        passesOnNews: async () => !readerIds.has(to),
        // Looked up only when called, since the opposite neighbour does not exist yet during the
        // first `join`. It must be the receiver's own object for the sender, because reports are
        // stored by neighbour object.
        call: (_name, report) => device(to).elections.answer(seenBy(to, from), report),
      });
    join(one, other);
    join(other, one);
  }
  // Only now does each device have its full list. Following it schedules the elections but reopens
  // nothing, as nobody has been passed over yet.
  for (const { elections, neighbours } of devices.values()) elections.follow(neighbours);

  const isPartner = (storeId: string, from = '', to = '') =>
    device(from).elections.isPartner(storeId, to);
  return {
    devices,
    device,
    seenBy,
    reopened,
    // The tick only starts an election; its reports travel through promises, which need the turn
    // after it to finish.
    async pass(ms: number) {
      t.mock.timers.tick(ms);
      await nextTurn();
    },
    /** The links over which notices of the store go. Both ends must agree. */
    partners: (storeId: string) =>
      Object.keys(links).filter((pair) => {
        if (!links[pair]?.includes(storeId)) return false;
        assert.equal(isPartner(storeId, pair[0], pair[1]), isPartner(storeId, pair[1], pair[0]));
        return isPartner(storeId, pair[0], pair[1]);
      }),
  };
}

/**
 * Pairs each letter with those after it, so a link appears once, in alphabetical order: six
 * letters give 5 + 4 + 3 + 2 + 1 = 15 links.
 */
function fullMesh(ids: string, stores: string[]): Links {
  return Object.fromEntries(
    [...ids].flatMap((one, at) => [...ids.slice(at + 1)].map((other) => [one + other, stores])),
  );
}

/**
 * A set's loop also visits what is added during it, so this follows links to any depth: from a,
 * the pairs `ab` and `bc` add b, then c, and give `abc`.
 */
function reachedFrom(start: string, pairs: string[]): string {
  const reached = new Set(start);
  for (const id of reached) {
    for (const other of pairs.filter((pair) => pair.includes(id)).join('')) reached.add(other);
  }
  return [...reached].sort().join('');
}

test('all are partners until things have settled; then each store keeps enough to reach everyone', async (t) => {
  // The later `cf` replaces the one from the mesh, so c and f alone share the small store as well.
  const { pass, partners } = network(t, { ...fullMesh('abcdef', ['big']), cf: ['big', 'small'] });
  // One millisecond short of the first election, so all 15 links still count. The loop then looks
  // at 10,000 and at 30,000 ms.
  await pass(9999);
  assert.equal(partners('big').length, 15);
  for (const ms of [1, 20_000]) {
    await pass(ms);
    assert.ok(partners('big').length <= 10);
    assert.equal(reachedFrom('a', partners('big')), 'abcdef');
  }
  // Each store is elected for by itself: being the only link for the small store does not keep
  // `cf` a partner for the big one.
  assert.ok(!partners('big').includes('cf'));
  assert.deepEqual(partners('small'), ['cf']);
});

test('once roles have changed, all still hear of news from a Writer, as no Reader passes it on', async (t) => {
  const cases: [Links, string][] = [
    [{ bc: ['s'], ab: ['s'], ac: ['s'] }, 'b'],
    [fullMesh('abcdef', ['s']), 'bdf'],
    [fullMesh('abcdef', ['s']), 'abcde'],
  ];
  for (const [links, readers] of cases) {
    await t.test(`${readers} of ${Object.keys(links)}`, async (t) => {
      const readerIds = new Set<string>();
      const { pass, partners, devices } = network(t, links, { readerIds });
      await pass(10_000);
      // Marked only after the first election, which therefore chose partners as if everyone passed
      // news on.
      for (const id of readers) readerIds.add(id);
      for (const { elections } of devices.values()) elections.reconsider();
      await pass(10_000);
      const isReader = (id: string) => readerIds.has(id);
      // A link between two Readers is left out, since neither end passes on what it heard.
      const fromWriters = partners('s').filter((pair) => ![...pair].every(isReader));
      const writers = [...devices.keys()].filter((id) => !isReader(id)).sort();
      const amongWriters = fromWriters.filter((pair) => ![...pair].some(isReader));
      // Writers must reach one another without a Reader in between, and each Reader needs a direct
      // link to a Writer. With `abcde` as Readers, f is the only Writer and trivially reaches
      // itself.
      assert.equal(reachedFrom(writers[0]!, amongWriters), writers.join(''));
      const hearing = new Set(fromWriters.join(''));
      assert.ok([...readers].every((id) => hearing.has(id)));
    });
  }
});

test('a device that loses a neighbour relies on all the others at once, and tells them', async (t) => {
  const { pass, partners, device, reopened } = network(t, fullMesh('abcdef', ['s']));
  await pass(10_000);
  const { elections, neighbours } = device('f');
  elections.follow(neighbours.filter(({ deviceId }) => deviceId !== 'a'));
  // No time passes, so no new election runs; this only lets the reports of f arrive. The others
  // may still pass f over themselves, but its report now prefers them, and that is enough for
  // `isPartner`.
  await pass(0);
  for (const id of 'bcde') assert.ok(device(id).elections.isPartner('s', 'f'));
  assert.deepEqual(reopened, ['f']);
  device('a').elections.follow([]);
  await pass(10_000);
  // The pattern picks `bf`, `cf`, `df` and `ef`; fewer than four means that a new election has
  // passed over at least one again.
  assert.ok(partners('s').filter((pair) => /^[b-e]f/.test(pair)).length < 4);
});

test('a report names only stores that its reader may read now, and a malformed one is refused', async (t) => {
  const links = { ab: ['kept', 'lost'], ac: ['kept', 'other'], ad: ['other'] };
  const { device, seenBy } = network(t, links, { mayRead: (storeId) => storeId !== 'lost' });
  const answer = (report: unknown) => device('a').elections.answer(seenBy('a', 'b'), report);
  // For b, `lost` is dropped as unreadable and `other` as not shared with it. Both neighbours are
  // preferred because no election has run yet.
  assert.deepEqual((await answer({ connectionSlotsAvailable: 1, stores: [] })).stores, [
    { store: 'kept', connectedDeviceIds: ['b', 'c'], preferredDeviceIds: ['b', 'c'] },
  ]);
  await assert.rejects(answer({ stores: 'all' }), { message: 'Malformed net.info report' });
});

test('a report to show holds one entry for each shared store, however many were sent', async (t) => {
  const { device, seenBy } = network(t, { ab: ['s'] });
  const entry = (store: string) => ({ store, connectedDeviceIds: ['a'], preferredDeviceIds: [] });
  const stores = ['s', 'foreign', 's', 's'].map(entry);
  // Replaced on the very object that a follows, so a receives this answer. Of the four entries,
  // the foreign one is dropped and the three for `s` become one.
  seenBy('a', 'b').call = async () => ({ connectionSlotsAvailable: 1, stores });
  assert.deepEqual((await device('a').elections.askForReport('b'))?.stores, [entry('s')]);
});
