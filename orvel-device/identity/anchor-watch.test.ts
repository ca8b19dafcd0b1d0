/*
 * Runs the watch of a user's own anchors over a mocked fetch that gives a single answer between
 * timeouts. The test expects that one document to raise the notice of a rotation elsewhere,
 * without a recovery notice beside it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { recoveryNoticesOf } from '../../sdk/key-resolution/recovery-notices';
import { rotatedAwayNoticeOf } from '../../sdk/key-resolution/rotated-away';
import { anchored, listing } from '../../test/support/anchors';
import { captureConsole } from '../../test/support/console';
import { eventually } from '../../test/support/eventually';
import { newIdentity, openPerson, rotated } from '../../test/support/people';
import { installAnchorHooks } from './anchor-fetcher';
import { watchOwnAnchors } from './anchor-watch';

test('a device hears of its replaced key by the one answer of an anchor that was late before and is after', async (t) => {
  captureConsole(t);
  installAnchorHooks();
  const anchor = { type: 'https', url: 'https://localhost/identity.json' } as const;
  const ada = anchored(newIdentity('Ada'), anchor);
  const account = await openPerson(ada);
  const next = rotated(ada);
  const answer = listing(next);
  assert.ok('document' in answer);
  let questionCount = 0;
  t.mock.method(globalThis, 'fetch', async () => {
    // The first question and those from the third on time out; only the second gets the document
    // that lists the new key.
    if (++questionCount !== 2) throw new DOMException('No answer in time', 'TimeoutError');
    return new Response(JSON.stringify(answer.document));
  });

  const quiet = { notify: async () => 0, retract: async () => 0 };
  // The watch starts at once and hands back its stop function, which ends the timer after the
  // test.
  t.after(watchOwnAnchors(account, quiet));
  const rotatedAway = await rotatedAwayNoticeOf(account.userContext).loadingPromise;
  await eventually(() => assert.equal(rotatedAway()?.newPublicKey, next.keys.publicKey));
  assert.deepEqual((await recoveryNoticesOf(account.userContext).loadingPromise)(), []);
});
