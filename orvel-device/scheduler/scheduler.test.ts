/*
 * Runs the scheduler on stores opened for each test, and watches the payloads that a fake tool
 * receives and the schedules that remain. A test usually opens a device, installs the package that
 * provides the tool, makes schedules in that package's name and starts the scheduler, before which
 * nothing runs. Opening another device with the same identity is a restart: it finds what the
 * first one stored. Some tests mock the clock, and others hold the tool at a gate to look at runs
 * under way.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import type { DataContext } from '../../sdk/context/data-context';
import {
  getSchedulerContractDefinition,
  SCHEDULER_MAX_DELAY_MS,
  type SchedulerContract,
} from '../../sdk/contracts/system/scheduler';
import { setChunkStore } from '../../sdk/data/files/chunk-registry';
import { MemoryChunkStore } from '../../sdk/data/files/memory-chunk-store';
import { Packages } from '../../sdk/data/packages/packages';
import { createIsolatedPackageTableGateway } from '../../sdk/package-runtime/gateways/stored-tables';
import { tableDeclarationsOf } from '../../sdk/package-runtime/gateways/table-declaration';
import { GroupMemberRole } from '../../sdk/system/levels';
import { deferred } from '../../sdk/util/deferred';
import { newid } from '../../sdk/util/ids';
import { nextTurn } from '../../sdk/util/timers';
import { captureConsole } from '../../test/support/console';
import { definitionOf, fieldOf, toolOf } from '../../test/support/contracts';
import { eventually } from '../../test/support/eventually';
import { gate } from '../../test/support/gate';
import { packageRow } from '../../test/support/package-rows';
import { foundGroup, joinGroup, newIdentity, openPerson } from '../../test/support/people';
import { loaderOf, publishPackage } from '../../test/support/providers';
import { storePackage } from '../../test/support/stored-packages';
import { toolsIn } from '../../test/support/system-tools';
import { provideScheduler } from '../contracts/scheduler';
import { disposeScheduler, schedulerOf, startScheduler } from './scheduler';
import { Schedules } from './schedules';

provideScheduler();
setChunkStore(new MemoryChunkStore());

const DAY_MS = 86_400_000;
const definition = definitionOf({ tools: [toolOf('ring')] });
const ring = { contractId: definition.contractId, version: 1, toolName: 'ring' };
const packageId = newid();

/**
 * Given the identity of a closed device, it opens the same stores again. Where a test calls
 * `close` itself, the hook calls it a second time, so closing twice must work.
 */
async function openDevice(t: TestContext, identity = newIdentity()) {
  const person = await openPerson(identity);
  async function close() {
    await disposeScheduler(person.userContext);
    person.close();
  }
  t.after(close);
  return { ...person, close };
}

function schedulerIn(store: DataContext, callerPackageId = packageId) {
  return toolsIn<SchedulerContract>(store, getSchedulerContractDefinition(), { callerPackageId });
}

/** Answers the payloads of the runs so far. */
async function install(store: DataContext, run?: (payload: unknown) => unknown) {
  const payloads: unknown[] = [];
  // `push` answers the new length, which is never 0, so `run` follows the recording. Its promise
  // is handed on: if that rejects, the run fails.
  const note = (payload: unknown) => payloads.push(payload) && run?.(payload);
  await publishPackage(store, { definition }, note, packageId);
  return payloads;
}

/**
 * A schedule stays listed until its run has ended, so an empty list means that the runs are over
 * too.
 */
function untilNoneLeft(store: DataContext): Promise<void> {
  return eventually(async () =>
    assert.deepEqual(await schedulerIn(store).list(), { schedules: [] }),
  );
}

test('a tool is woken at its time, also when that is further than a timer can count', async (t) => {
  const { userContext, personal } = await openDevice(t);
  const payloads = await install(personal);
  // Mocked before the start, so that `tick` moves the scheduler's own timers. One `setTimeout`
  // reaches 2^31 - 1 ms, about 24.8 days, so 300 days take more than one.
  t.mock.timers.enable({ apis: ['setTimeout', 'Date'], now: Date.now() });
  await startScheduler(userContext);
  async function payloadsAfter(ms: number) {
    t.mock.timers.tick(ms);
    // The tick only fires timers. What follows runs in promises, which need a few turns.
    for (let turn = 0; turn < 5; turn++) await nextTurn();
    return [...payloads];
  }
  const { schedule, cancel } = schedulerIn(personal);
  await schedule({ ...ring, at: Date.now() + 300 * DAY_MS, payload: { far: true } });
  await schedule({ ...ring, at: Date.now() + 1000, payload: '$near' });
  await cancel(await schedule({ ...ring, at: Date.now() + 500, payload: 'cancelled' }));
  assert.deepEqual(await payloadsAfter(999), []);
  assert.deepEqual(await payloadsAfter(1), ['$near']);
  // This is day 299 and one second. The next tick passes day 300, when the far one is due.
  assert.deepEqual(await payloadsAfter(299 * DAY_MS), ['$near']);
  assert.deepEqual(await payloadsAfter(DAY_MS), ['$near', { far: true }]);
});

test('a package schedules only its own tools, and sees only its own schedules in that store', async (t) => {
  const [ann, bob] = [await openDevice(t), await openDevice(t)];
  // A reader is enough: scheduling takes no right to write in the group.
  const group = await joinGroup(await foundGroup(ann), bob, GroupMemberRole.Reader);
  const payloads = await install(group);
  const [own, stranger] = [schedulerIn(group), schedulerIn(group, newid())];
  // Due at once, but Bob's scheduler starts only further down, so the schedule stays there to be
  // listed.
  const request = { ...ring, at: Date.now() };
  // Each row has a caller, its change to a valid request, and the refusal. The package is
  // installed in the group alone, so its id does not help in Bob's personal store.
  for (const [scheduler, change, refusal] of [
    [stranger, {}, /Permission denied: package .* does not provide/],
    [schedulerIn(bob.personal), {}, /Permission denied: package .* does not provide/],
    [schedulerIn(group, ''), {}, /only packages have schedules/],
    [own, { toolName: 'other' }, /does not provide tool 'other'/],
    [own, { version: 2 }, /does not provide tool 'ring' of .* v2/],
    [own, { at: Date.now() + SCHEDULER_MAX_DELAY_MS + DAY_MS }, /at most 366 days/],
    [own, { payload: 'x'.repeat(2_000_000) }, /payload is too long/],
  ] as const) {
    await assert.rejects(scheduler.schedule({ ...request, ...change }), refusal);
  }
  const made = await own.schedule(request);
  for (const other of [stranger, schedulerIn(bob.personal)]) {
    assert.deepEqual(await other.list(), { schedules: [] });
    // Cancelling what the caller cannot see answers `false` instead of failing, and leaves the
    // schedule in place.
    assert.deepEqual(await other.cancel(made), { cancelled: false });
  }
  assert.deepEqual(await own.list(), { schedules: [{ ...made, ...request }] });
  await startScheduler(bob.userContext);
  await untilNoneLeft(group);
  assert.deepEqual(payloads, [undefined]);
});

test("a group's package cannot fill its user's personal store with schedules", async (t) => {
  const ann = await openDevice(t);
  const [group, second] = [await foundGroup(ann), await foundGroup(ann, 'Second')];
  for (const store of [group, second, ann.personal]) await install(store);
  const scheduleIn = (store: DataContext, payload?: string) =>
    schedulerIn(store).schedule({ ...ring, at: Date.now() + DAY_MS, payload });
  // A million characters pass although they take 3 MB, while two million of one byte each are too
  // long: the limit of one payload counts characters.
  const long = '€'.repeat(1_000_000); // 3 MB
  // Asked for all at once, so each must count what the others add. Five hold 15 MB, and a sixth
  // would make it 18 MB, which is too much.
  const results = await Promise.allSettled(
    Array.from({ length: 7 }, () => scheduleIn(group, long)),
  );
  assert.equal(results.filter(({ status }) => status === 'fulfilled').length, 5);
  await assert.rejects(scheduleIn(group, long), /schedules of a group's package can hold at most/);
  // The limit is on the total size, not on the number of schedules, so a small one still fits.
  await scheduleIn(group, 'short');
  // The same package id in another group or in the personal store is not charged for what the
  // first group holds.
  for (const store of [second, ann.personal]) await scheduleIn(store, long);
});

test('what is overdue runs after a restart, oldest first, a few at a time, and once if it fails', async (t) => {
  const printed = captureConsole(t);
  const identity = newIdentity();
  const before = await openDevice(t, identity);
  await install(before.personal);
  const order = Array.from({ length: 30 }, (_, index) => index);
  // Stored latest first, so that the order of the runs can come only from their times.
  for (const index of order.toReversed()) {
    await schedulerIn(before.personal).schedule({ ...ring, at: 1000 + index, payload: index });
  }
  await before.close();

  const { userContext, personal } = await openDevice(t, identity);
  const { opened, open } = gate();
  const payloads = await install(personal, () => opened.then(() => assert.fail('Out of bells')));
  await startScheduler(userContext);
  await eventually(() => assert.equal(payloads.length, 8));
  // 8 runs are held at the gate and 22 wait, but all 30 are listed: a schedule goes only when its
  // run has ended.
  assert.equal((await schedulerIn(personal).list()).schedules.length, 30);
  open();
  await untilNoneLeft(personal);
  // Every run failed, yet each payload came once: an ordinary failure uses up the schedule.
  assert.deepEqual(payloads, order);
  assert.match(printed(), /Scheduled tool ring of package \w+ failed: Out of bells/);
});

test('what came due in a sleep waits for news of other devices, and what is due later does not', async (t) => {
  const { userContext, personal } = await openDevice(t);
  const payloads = await install(personal);
  await startScheduler(userContext);
  const { promise: caughtUp, resolve: catchUp } = deferred();
  schedulerOf(userContext).holdOverdue(caughtUp);
  const { schedule } = schedulerIn(personal);
  await schedule({ ...ring, at: Date.now() - 1000, payload: 'missed' });
  await schedule({ ...ring, at: Date.now() + 50, payload: 'in time' });
  // Only the overdue one is held. If the hold stopped everything, 'in time' would not arrive
  // before `catchUp`.
  await eventually(() => assert.deepEqual(payloads, ['in time']));
  catchUp();
  await eventually(() => assert.deepEqual(payloads, ['in time', 'missed']));
});

test("one package's backlog of runs that do not end keeps no other package waiting", async (t) => {
  const { opened, open } = gate();
  // Registered before the hook of `openDevice`: closing waits for the runs under way, and these
  // end only when the gate opens.
  t.after(() => open());
  const { userContext, personal } = await openDevice(t);
  const hogged = await install(personal, () => opened);
  // Of these 20, 8 start and 12 wait. The limit has to be each package's own, or the other package
  // would queue behind them.
  for (let count = 0; count < 20; count++) await schedulerIn(personal).schedule({ ...ring, at: 0 });
  await startScheduler(userContext);

  const other = definitionOf({ contractId: newid(), tools: [toolOf('ring')] });
  const woken = gate();
  const otherId = await publishPackage(personal, { definition: other }, () => woken.open());
  const request = { ...ring, contractId: other.contractId, at: Date.now() };
  await schedulerIn(personal, otherId).schedule(request);
  await eventually(async () =>
    assert.deepEqual(await schedulerIn(personal, otherId).list(), { schedules: [] }),
  );
  await woken.opened;
  assert.equal(hogged.length, 8);
});

test('on a full disk, a tool that has run is not woken again and again', async (t) => {
  captureConsole(t);
  const { userContext, personal, databaseOf } = await openDevice(t);
  const payloads = await install(personal);
  await schedulerIn(personal).schedule({ ...ring, at: 1, payload: 'a' });
  // Payloads are stored as JSON, hence the quotes inside the condition. Only the row of 'a' cannot
  // be deleted, so it stays overdue after its run.
  await databaseOf().exec(`CREATE TRIGGER full BEFORE DELETE ON Schedules
    WHEN OLD.payload = '"a"' BEGIN SELECT RAISE(FAIL, 'disk full'); END`);
  await startScheduler(userContext);
  await schedulerIn(personal).schedule({ ...ring, at: 2, payload: 'b' });
  await eventually(async () => assert.equal((await Schedules(personal).list()).length, 1));
  assert.deepEqual(payloads.toSorted(), ['a', 'b']);
});

test('a schedule waits for a provider that is missing', async (t) => {
  const printed = captureConsole(t);
  const { userContext, personal } = await openDevice(t);
  // With this row, the wait for the provider is reported. A package without one is waited for in
  // silence.
  await Packages(personal).signAndSave(packageRow({ packageId }));
  await install(personal);
  await schedulerIn(personal).schedule({ ...ring, at: Date.now(), payload: 'kept' });
  loaderOf(personal).contractRegistry.unregister(packageId);
  await startScheduler(userContext);
  await eventually(() => assert.match(printed(), /has to wait: .* not a registered provider/));
  const payloads = await install(personal);
  await untilNoneLeft(personal);
  assert.deepEqual(payloads, ['kept']);
});

test("a reminder outlives its package's releases, also one that is just taking over", async (t) => {
  captureConsole(t);
  const { userContext, personal } = await openDevice(t);
  const loader = loaderOf(personal);
  const table = {
    name: 'Bells',
    versionNumber: 1,
    primaryKeyName: 'id',
    fields: [fieldOf('id', { type: 'id' })],
  };
  const manifestOf = (versionNumber: number) => ({
    packageId,
    provides: [],
    tables: [{ ...table, versionNumber }],
  });
  let running = manifestOf(1);
  // `getManifest` reads `running` at each call, so assigning that variable later changes the
  // release that runs.
  Object.assign(loader, {
    isolatedRuntime: { isInstalled: () => false, getManifest: () => running, dispose() {} },
  });
  // The middle of an update: the stored package and its table are at version 2, while the runtime
  // still has version 1.
  const next = manifestOf(2);
  await storePackage(personal, next);
  await createIsolatedPackageTableGateway(personal).registerBatch(tableDeclarationsOf(next));
  const payloads = await install(personal, () => {
    if (running !== next) throw new Error('The table has moved on');
  });
  await schedulerIn(personal).schedule({ ...ring, at: Date.now(), payload: 'pill' });
  await startScheduler(userContext);
  // An ordinary failure would have removed the schedule. This one came from a release older than
  // the stored one, so the schedule stays, with one miss counted.
  await eventually(async () => assert.equal((await Schedules(personal).list())[0]?.misses, 1));

  running = next;
  loader.contractRegistry.unregister(packageId);
  const second = { ...definition, version: 2 };
  await publishPackage(personal, { definition: second }, (it) => payloads.push(it), packageId);
  await untilNoneLeft(personal);
  // Version 2 answers a request for version 1. The reverse is refused: a package that provides
  // only version 1 cannot schedule version 2.
  await schedulerIn(personal).schedule({ ...ring, at: Date.now(), payload: 'next' }); // still as version 1
  await untilNoneLeft(personal);
  assert.deepEqual(payloads, ['pill', 'pill', 'next']);
});

test('a schedule waits in silence for its package, and is forgotten a month after its time', async (t) => {
  const printed = captureConsole(t);
  const identity = newIdentity();
  const now = Date.now();
  t.mock.timers.enable({ apis: ['Date'], now });
  const before = await openDevice(t, identity);
  await install(before.personal); // without a row in `Packages`
  await schedulerIn(before.personal).schedule({ ...ring, at: now });
  await before.close();
  // Each round is a restart without the package. Days 29 and 31 lie on either side of the time for
  // which a schedule is kept.
  for (const [day, isKept] of [
    [0, true],
    [29, true],
    [31, false],
  ] as const) {
    t.mock.timers.setTime(now + day * DAY_MS);
    const device = await openDevice(t, identity);
    await startScheduler(device.userContext);
    await eventually(async () => {
      const rows = await Schedules(device.personal).list();
      assert.deepEqual(
        rows.map(({ misses }) => misses > 0),
        isKept ? [true] : [],
      );
    });
    await device.close();
  }
  assert.doesNotMatch(printed(), /has to wait/);
});

test('disposal waits for running tools, and keeps what fails or is scheduled meanwhile', async (t) => {
  captureConsole(t);
  const { userContext, personal } = await openDevice(t);
  const { schedule, list } = schedulerIn(personal);
  const { opened, open } = gate();
  const payloads = await install(personal, async (payload) => {
    await opened;
    if (payload === 'cut off') throw new Error('The worker was stopped');
    // Made during the disposal and already due: it must be stored, but not run any more.
    await schedule({ ...ring, at: 3, payload: 'again' });
  });
  await schedule({ ...ring, at: 1, payload: 'finishes' });
  await schedule({ ...ring, at: 2, payload: 'cut off' });
  await startScheduler(userContext);
  await eventually(() => assert.equal(payloads.length, 2));

  const disposal = disposeScheduler(userContext);
  // Both runs are still at the gate, so the disposal must lose to a single turn.
  assert.equal(await Promise.race([disposal, nextTurn().then(() => 'waits')]), 'waits');
  open();
  await disposal;
  await nextTurn();
  // The first one finished and is gone. The second failed, which during a disposal does not use it
  // up, and 3 is the new one.
  assert.deepEqual(
    (await list()).schedules.map(({ at }) => at),
    [2, 3],
  );
  assert.equal(payloads.length, 2);
});
