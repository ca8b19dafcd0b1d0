/*
 * Takes one account through a series of anchor changes, with a mocked `fetch` that plays both the
 * user's site and the registry. What they answer depends on `shown` and `signedAnchors`, which the
 * test changes between calls. The steps build on the list stored by the first one, so their order
 * matters.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { Users } from '../../sdk/data/users/users';
import { signAnchorChange } from '../../sdk/identity/account-statements';
import { buildAnchorDocument } from '../../sdk/identity/anchor-document';
import type { AnchorRef } from '../../sdk/identity/anchors';
import { openPerson } from '../../test/support/people';

process.env.ORVEL_SERVICES_URL = 'http://localhost:1';
/**
 * Imported only now, because static imports run before the assignment above and a setting read at
 * load would be missed.
 */
const { setAnchors } = await import('./anchor-list');

const service: AnchorRef = { type: 'orvel-services', url: 'http://localhost:1' };
const site: AnchorRef = { type: 'https', url: 'https://localhost/identity.json' };

test('a service becomes an anchor only by a word of the user that is newer than the list', async (t) => {
  const account = await openPerson('Ada');
  const { userId, keys, userContext } = account;
  const currentKey = { publicKey: keys.publicKey, issuedAt: 'today' };
  const documentWith = (anchors: AnchorRef[]) =>
    buildAnchorDocument({ userId, currentKey, anchors });
  let shown = [site];
  let signedAnchors: object | undefined;
  t.mock.method(globalThis, 'fetch', async (url: string | URL) => {
    // Read anew at each call, so later assignments take effect. While `signedAnchors` is
    // undefined, `JSON.stringify` leaves the field out.
    const view = { document: documentWith([service]), keys: [], contests: [], signedAnchors };
    const isSite = String(url) === site.url;
    return new Response(JSON.stringify(isSite ? documentWith(shown) : view));
  });
  const signedAt = (time: number) =>
    signAnchorChange({ userId, issuedAt: new Date(time).toISOString() }, [service], keys.secretKey);

  // One second before the list is saved, which makes the first statement older than the list.
  const before = Date.now() - 1000;
  await setAnchors(account, [site]);
  assert.deepEqual((await Users(userContext.userDataContext).get(userId))?.anchors, [site]);
  signedAnchors = signedAt(before);
  assert.deepEqual(await setAnchors(account, [site]), [site]);

  signedAnchors = signedAt(Date.now() + 1000);
  await assert.rejects(setAnchors(account, [site]), /Place this document .*"orvel-services"/);
  // The site now names the service too, so the call gets past the previous refusal and stops at
  // the next.
  shown = [site, service];
  await assert.rejects(setAnchors(account, [site]), /Open a session/);
});
