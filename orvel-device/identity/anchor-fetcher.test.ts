import assert from 'node:assert/strict';
import { test } from 'node:test';
import { buildAnchorDocument } from '../../sdk/identity/anchor-document';
import { newid } from '../../sdk/util/ids';
import { fetchAnchor } from './anchor-fetcher';

const anchor = { type: 'https', url: 'https://localhost/identity.json' } as const;
const currentKey = { publicKey: 'key', issuedAt: 'today' };
const document = buildAnchorDocument({ userId: newid(), currentKey, anchors: [anchor] });
const text = JSON.stringify(document);

test('an https anchor gives its document, and how long that may be reused', async (t) => {
  const headers = { 'cache-control': 'public, max-age=0' };
  t.mock.method(globalThis, 'fetch', async () => new Response(text, { headers }));
  assert.deepEqual(await fetchAnchor(anchor, document.userId), {
    outcome: 'document',
    document,
    maxAgeSeconds: 0,
  });
});

test('an error page, an endless answer and another document confirm nothing', async (t) => {
  for (const response of [
    new Response(text, { status: 404 }),
    new Response(text + ' '.repeat(100_000)),
    new Response(JSON.stringify({ ...document, keys: 'all' })),
  ]) {
    t.mock.method(globalThis, 'fetch', async () => response);
    await assert.rejects(fetchAnchor(anchor, document.userId));
  }
});

test('nothing is fetched in the clear, nor from afar by a host that is kept on loopback', async (t) => {
  process.env.ORVEL_LOOPBACK_ONLY = 'true';
  t.mock.method(globalThis, 'fetch', async () => new Response(text));
  for (const url of ['http://localhost/identity.json', 'https://anchor.example/identity.json']) {
    assert.deepEqual(await fetchAnchor({ type: 'https', url }, document.userId), {
      outcome: 'abstain',
    });
  }
});
