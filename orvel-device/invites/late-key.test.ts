/*
 * Checks that a contact on record under one key is refused under another until the new key is
 * accepted as a recovery, and that the mailbox then starts over once. Both identities named Bob
 * share a user id and an anchor, and the anchor fetcher lists the recovered one. The call that is
 * rejected at first must pass at the end with the same arguments.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setUserTrustLevel } from '../../sdk/data/users/trust-levels';
import { Users } from '../../sdk/data/users/users';
import { setAnchorFetcher } from '../../sdk/identity/anchor-hooks';
import { acceptRecovery } from '../../sdk/key-resolution/accept-recovery';
import { TrustLevel } from '../../sdk/system/levels';
import { anchorAt, anchored, listing } from '../../test/support/anchors';
import { eventually } from '../../test/support/eventually';
import { newIdentity } from '../../test/support/people';
import { bootDevice } from '../../test/support/running-device';
import { assertKeyOnRecord } from './contacts';

test('what was sent under a recovered key is looked at again once that key is accepted', async (t) => {
  t.mock.method(console, 'warn', () => {});
  const { personal, runtime, close } = await bootDevice();
  t.after(close);
  const bob = anchored(newIdentity('Bob'), anchorAt('bob'));
  await Users(personal).save({ ...bob.user });
  await setUserTrustLevel(bob.userId, TrustLevel.Known, personal);
  const recovered = anchored(newIdentity('Bob', bob.userId), anchorAt('bob'));
  setAnchorFetcher(async () => listing(recovered));
  const { userId, keys } = recovered;
  // With an empty body the calls are only counted, and the mailbox isn't really restarted.
  const startOver = t.mock.method(runtime.mailbox, 'startOver', () => {});

  await assert.rejects(assertKeyOnRecord(personal, { userId, ...keys }), /Identity → Account/);
  assert.equal(startOver.mock.callCount(), 0);
  await acceptRecovery(personal, userId, keys.publicKey);
  // Polled for, since the restart may come after `acceptRecovery` has resolved.
  await eventually(() => assert.equal(startOver.mock.callCount(), 1));
  await assertKeyOnRecord(personal, { userId, ...keys });
});
