/*
 * Tests how `MentionResolver` gathers, splits, shares and caches requests, against a fake host
 * that answers only on demand. `openResolver` records each call to that host; `call(index)` waits
 * for one to arrive, and its `answer` settles it with a title, or makes it fail with an Error.
 * Holding answers back lets a test put an invalidation or another request between a question and
 * its answer.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { MentionResolveInput } from '../../sdk/contracts/system/mentions-shape';
import { deferred } from '../../sdk/util/deferred';
import { eventually } from '../../test/support/eventually';
import { MentionResolver } from './mention-resolver';

const ref = (id: string | number) => ({ kind: 'task', id: String(id) });

/** A resolver whose host answers a call when the test gives it the title of every record. */
function openResolver() {
  const calls: (MentionResolveInput & { answer(title: string | Error): void })[] = [];
  const resolver = new MentionResolver(async (input) => {
    const { promise, resolve } = deferred<string | Error>();
    calls.push({ ...input, answer: resolve });
    const title = await promise;
    if (title instanceof Error) throw title;
    return input.refs.map((each) => ({
      ...each,
      places: each.id === 'gone' ? [] : [{ ...each, title, kindLabel: 'Task', route: '' }],
    }));
  });
  const call = (index: number) => eventually(() => calls[index] ?? assert.fail());
  return { resolver, calls, call };
}

test('one pass costs a call for each 200 references of a group, with the groups side by side', async () => {
  const { resolver, calls, call } = openResolver();
  const ids = Array.from({ length: 450 }, (_, index) => String(index));
  // The second '7' joins the request still open for the first, so 451 lookups make 450 references:
  // calls of 200, 200 and 50.
  const places = Promise.all([...ids, '7'].map((id) => resolver.resolve(ref(id), 'home')));
  const missing = resolver.resolve(ref('gone'), '');
  const sizes = () => calls.map(({ groupId, refs }) => `${groupId} ${refs.length}`);

  // Both groups send their first call in the same flush, but the next 200 of 'home' wait for the
  // answer to the first. The empty group sends no `groupId`, hence 'undefined'.
  await call(1);
  assert.deepEqual(sizes(), ['home 200', 'undefined 1']);
  for (let index = 0; index < 4; index++) (await call(index)).answer('Title');
  assert.deepEqual(
    (await places).map((place) => place?.id),
    [...ids, '7'],
  );
  assert.equal(await missing, null);

  assert.equal((await resolver.resolve(ref(449), 'home'))?.title, 'Title');
  assert.equal(resolver.cached(ref('gone'), ''), null);
  // Null means known to lead nowhere; undefined means not asked yet in this group, though 'home'
  // has the record.
  assert.equal(resolver.cached(ref(449), ''), undefined);
  assert.deepEqual(sizes().slice(2), ['home 200', 'home 50']);
});

test('a failure, and an answer from before a change, reach their waiters but are not kept', async (context) => {
  const warn = context.mock.method(console, 'warn', () => {});
  const { resolver, calls, call } = openResolver();
  const resolve = () => resolver.resolve(ref(1), '').then((place) => place?.title);

  const failed = resolve();
  (await call(0)).answer(new Error('No link'));
  assert.equal(await failed, undefined);
  assert.equal(warn.mock.callCount(), 1);

  const outdated = resolve();
  await call(1);
  resolver.invalidate();
  // Nothing is awaited from here to `sharing`, so the timer that sends the queue can't run in
  // between. The unsent request survives the second invalidation, and `sharing` joins it: one
  // reference in call 2.
  const queued = resolve();
  resolver.invalidate();
  const sharing = resolve();
  (await call(2)).answer('New');
  assert.deepEqual([await queued, await sharing, calls[2]?.refs.length], ['New', 'New', 1]);
  // This call was sent at an earlier revision, so 'Old' reaches its waiter but leaves the cached
  // 'New' alone.
  calls[1]!.answer('Old');
  assert.deepEqual([await outdated, await resolve()], ['Old', 'New']);
});
