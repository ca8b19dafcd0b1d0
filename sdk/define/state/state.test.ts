/*
 * Checks package variables, events and observables against a fake host that keeps its values in a
 * map and logs the calls it completes. The tests share this host and the modules' own state, so
 * their order matters: the second one starts the package, and the later ones rely on that. Those
 * that log calls empty the log with `splice(0)` when they compare it, so that the next starts from
 * none.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { z } from 'zod';
import { observable } from '../../events/observable';
import { deferred } from '../../util/deferred';
import { nextTurn } from '../../util/timers';
import type { GuestContext } from '../guest-interface';
import { setPackageContext } from '../package-context';
import { parseWithoutEmptyFields, withoutEmptySchemaFields } from '../schema/empty-fields';
import { bindPackageEvents, defineEvent } from './events';
import { defineObservable, inMemoryObservableWriter, servePackageObservables } from './observables';
import { bindPackageVars, deviceVar, readPackageVar, userVar, writePackageVar } from './variables';

const stored = new Map<string, unknown>();
const watchers = new Map<string, () => unknown>();
const calls: unknown[][] = [];
/** What the host waits for, or fails with, before it answers a call of that name. */
const hindrances: Record<string, (() => Promise<void>) | undefined> = {};

async function record(name: string, ...args: unknown[]): Promise<void> {
  // Runs before the call is noted, so a call that is made to fail leaves no entry in `calls`.
  await hindrances[name]?.();
  calls.push([name, ...args]);
}

const host = {
  async getOwnedPersistentVar(_scope, name) {
    // Taken before the wait, so an answer that is held back carries the value from when the read
    // began. The stale read below depends on this.
    const value = stored.get(name) ?? null;
    await hindrances.get?.();
    return value;
  },
  async setOwnedPersistentVar(_scope, name, value) {
    await record('set', name, value);
    stored.set(name, value);
  },
  async watchOwnedPersistentVar(_scope, name, callback) {
    // Keeps the callback so that a test can call it, as the host would after a change from
    // elsewhere.
    watchers.set(name, callback);
    return () => undefined;
  },
  emitContractEvent: (...args) => record('emit', ...args),
  publishOwnedObservable: (...args) => record('publish', ...args),
} satisfies Partial<GuestContext> as GuestContext;

const contracts = [1, 2].map((version) => ({ contractId: 'c', version }));
const payloadSchema = z.object({ title: z.string(), note: z.string().optional() });
const added = defineEvent({ name: 'added', description: '', payloadSchema });

test('empty fields go where they may be absent, and an unchanged value stays itself', () => {
  const inner = z.object({ a: z.string().default('').transform(Number), b: z.string() });
  const schema = z.object({ list: inner.array(), one: inner.nullable().optional() });
  // Nothing can be dropped here: `b` is required, so its null stays, and the schema doesn't know
  // `other`. The very same object comes back, not an equal one.
  const untouched = { list: [{ b: null }], other: null };
  assert.equal(withoutEmptySchemaFields(schema, untouched), untouched);
  assert.equal(parseWithoutEmptyFields(z.unknown(), untouched), untouched);
  // `a` has a default and `one` is optional, so their nulls go. The required `b` keeps its null.
  assert.deepEqual(withoutEmptySchemaFields(schema, { list: [{ a: null, b: null }], one: null }), {
    list: [{ b: null }],
  });
});

test('before the start variables live in memory, and the stored value then wins', async () => {
  const early = deviceVar('early', { defaultValue: 1 });
  // Scope and name identify a variable, so the second call returns the first one and its default
  // of 9 is ignored.
  assert.equal(deviceVar('early', { defaultValue: 9 }), early);
  await writePackageVar(early, 2);
  await added.emit({ title: 'unheard' });
  // The payload is checked although there is no host yet to send it to.
  await assert.rejects(added.emit(), /Required/);
  assert.equal(early(), 2);

  stored.set('early', 3);
  setPackageContext(host);
  await bindPackageVars(host);
  // The stored 3 replaces the 2 from memory without being saved back, and the earlier emit isn't
  // sent late, so the log is empty.
  assert.deepEqual([early(), calls], [3, []]);
});

test('a variable follows the host, but a read that began before a write does not undo it', async () => {
  const count = await userVar('count', { defaultValue: 0 }).loadingPromise;
  stored.set('count', 5);
  await watchers.get('count')?.();
  assert.equal(count(), 5);

  const lateAnswer = deferred();
  hindrances.get = () => lateAnswer.promise;
  // This read has picked up 5 and now hangs. The hindrance is cleared right after, so the reads
  // that follow the saves aren't held back.
  const staleRead = watchers.get('count')?.();
  hindrances.get = undefined;
  count(6);
  count(7);
  await count.loadingPromise;
  lateAnswer.resolve();
  await staleRead;
  // Saving 6 and 7 raised the read count, so the late 5 no longer belongs to the latest read and
  // is discarded.
  assert.equal(count(), 7);

  // Writing the value that the variable already holds still saves it, hence the second 7 below.
  // The null comes from `delete`.
  await writePackageVar(count, 7);
  await count.delete();
  assert.deepEqual(
    calls.splice(0).map(([, , value]) => value),
    [6, 7, 7, null],
  );
  assert.equal(await readPackageVar(count), 0);
});

test('a failed save is thrown to who waits for it, and the variable ends at the stored value', async (t) => {
  t.mock.method(console, 'error', () => {});
  const name = await userVar<unknown>('name', { defaultValue: 'A' }).loadingPromise;
  hindrances.set = () => Promise.reject(new Error('Write not authorized'));
  await assert.rejects(writePackageVar(name, 'B'), /Write not authorized/);
  // NaN is refused when the value is copied, before the variable changes or the host is called.
  await assert.rejects(writePackageVar(name, Number.NaN), TypeError);
  hindrances.set = undefined;
  // The host never stored B, so the read after the failed save finds nothing and brings back the
  // default.
  assert.equal((await name.loadingPromise)(), 'A');
});

test('an event goes to every contract that lists it', async () => {
  // The package has started by now, so the emit gets as far as looking for contracts and finds
  // none bound.
  await assert.rejects(added.emit({ title: 'a' }), /"added" isn't listed on a contract/);
  bindPackageEvents(contracts.map((contract) => ({ ...contract, events: [added] })));
  await added.emit({ title: 'a', note: undefined });
  assert.deepEqual(
    calls.splice(0),
    [1, 2].map((version) => ['emit', 'c', version, 'added', { title: 'a' }]),
  );
});

test("an observable is published in order, past a failure, and once for a consumer's write", async (t) => {
  t.mock.method(console, 'error', () => {});
  const source = observable(0);
  const level = defineObservable({
    name: 'level',
    description: '',
    schema: z.number(),
    writable: true,
    source,
  });
  const listing = [{ contractId: 'c', version: 1, observables: [level] }];
  await servePackageObservables(listing, host);
  // Serving again publishes 0 a second time, but the later values go out once each because the
  // first subscription has ended.
  await servePackageObservables(listing, host);

  // Used up one per publication: 1 is delayed by a turn, 2 is refused, and those after that go
  // straight through.
  const delays = [() => nextTurn(), () => Promise.reject(new Error('refused'))];
  hindrances.publish = async () => delays.shift()?.();
  for (const value of [1, 2, 3]) source(value);
  const write = inMemoryObservableWriter(level)!;
  assert.equal(await write(4), 4);
  await assert.rejects(write('five'), /Expected number/);
  // 1 comes before 3 despite its delay, 2 is missing because it was refused, and 4 appears once
  // although the write also changed the source.
  assert.deepEqual(
    calls.splice(0).map((call) => call.at(-1)),
    [0, 0, 1, 3, 4],
  );
});
