/*
 * Checks what the anchor fetcher makes of good, bad and misdated answers, with the global `fetch`
 * replaced by a mock in each test. The tests share one https anchor and one document, served as
 * JSON text. The loopback setting made in one test is not reset, so it also holds for the test
 * after it, whose service is on localhost.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setUserContext } from '../../sdk/context/current';
import { buildAnchorDocument } from '../../sdk/identity/anchor-document';
import { fetchContests } from '../../sdk/identity/anchor-hooks';
import { GroupMemberRole } from '../../sdk/system/levels';
import { newid } from '../../sdk/util/ids';
import { anchored } from '../../test/support/anchors';
import { addMember, foundGroup, newIdentity, openPerson } from '../../test/support/people';
import { fetchAnchor, installAnchorHooks } from './anchor-fetcher';

const anchor = { type: 'https', url: 'https://localhost/identity.json' } as const;
const currentKey = { publicKey: 'key', issuedAt: 'today' };
const document = buildAnchorDocument({ userId: newid(), currentKey, anchors: [anchor] });
const text = JSON.stringify(document);

test('an https anchor gives its document, and how long that may be reused', async (t) => {
  // Zero is the edge case: the matched text "0" is truthy, so `maxAgeSeconds: 0` is reported and
  // not left out.
  const headers = { 'cache-control': 'public, max-age=0' };
  t.mock.method(globalThis, 'fetch', async () => new Response(text, { headers }));
  assert.deepEqual(await fetchAnchor(anchor, document.userId), {
    outcome: 'document',
    document,
    maxAgeSeconds: 0,
  });
});

test('an error page, an endless answer and another document confirm nothing', async (t) => {
  // Each fails at another step: the first by its status although its text is valid, the second by
  // passing the cap of 65,536 bytes, the third by the schema although it parses as JSON.
  for (const response of [
    new Response(text, { status: 404 }),
    new Response(text + ' '.repeat(100_000)),
    new Response(JSON.stringify({ ...document, keys: 'all' })),
  ]) {
    t.mock.method(globalThis, 'fetch', async () => response);
    await assert.rejects(fetchAnchor(anchor, document.userId));
  }
});

test('an anchor settles nothing for a device whose clock is days ahead', async (t) => {
  const daysAgo = (days: number) => new Date(Date.now() - days * 86_400_000).toUTCString();
  const answerWith = (headers: HeadersInit) =>
    t.mock.method(globalThis, 'fetch', async () => new Response(text, { headers }));
  // Without an `age` header the age counts as 0, so the answer seems three days old, over the 24
  // hours allowed.
  answerWith({ date: daysAgo(3) });
  await assert.rejects(fetchAnchor(anchor, document.userId), /clock/);
  // The age of 259,200 seconds added to the date comes back to about now, so the clocks agree.
  answerWith({ date: daysAgo(3), age: String(3 * 86_400) }); // kept by a cache since
  assert.equal((await fetchAnchor(anchor, document.userId)).outcome, 'document');
});

test('nothing is fetched in the clear, nor from afar by a host that is kept on loopback', async (t) => {
  process.env.ORVEL_LOOPBACK_ONLY = 'true';
  t.mock.method(globalThis, 'fetch', async () => new Response(text));
  // The first is on loopback but not https, the second is https but not on loopback. The mock
  // would serve a valid document, so abstaining shows that it was not used.
  for (const url of ['http://localhost/identity.json', 'https://anchor.example/identity.json']) {
    assert.deepEqual(await fetchAnchor({ type: 'https', url }, document.userId), {
      outcome: 'abstain',
    });
  }
});

test('the contests of a fellow member come from the service that they chose, though nobody here uses it', async (t) => {
  const ann = await openPerson('Ann');
  setUserContext(ann.userContext);
  const url = 'http://localhost:1';
  const ben = anchored(newIdentity('Ben'), { type: 'orvel-services', url });
  await addMember(await foundGroup(ann), ben, GroupMemberRole.Writer);
  // Mocked after the setup, so that just the calls of the contest lookup are counted. A 404 means
  // that the registry has no record, which is no failure.
  const fetched = t.mock.method(globalThis, 'fetch', async () => new Response('', { status: 404 }));
  // Has to come before `fetchContests`, which reaches the fetcher through the hook set here.
  installAnchorHooks();
  await fetchContests(ben.userId);
  const asked = fetched.mock.calls.map(
    ({ arguments: [address] }) => new URL(String(address)).origin,
  );
  assert.deepEqual(asked, [url]);
});
