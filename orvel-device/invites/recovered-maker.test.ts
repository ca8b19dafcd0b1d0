import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setUserTrustLevel } from '../../sdk/data/users/trust-levels';
import { Users } from '../../sdk/data/users/users';
import { setAnchorFetcher } from '../../sdk/key-resolution/anchor-hooks';
import { TrustLevel } from '../../sdk/system/levels';
import { anchorAt, anchored, listing } from '../../test/support/anchors';
import { newIdentity, openPerson } from '../../test/support/people';
import { assertKeyOnRecord } from './contacts';

test('an invite from somebody who has recovered their account leads to accepting their new key', async (t) => {
  t.mock.method(console, 'warn', () => {});
  const { personal } = await openPerson('Ann');
  const bob = anchored(newIdentity('Bob'), anchorAt('bob'));
  await Users(personal).save({ ...bob.user });
  await setUserTrustLevel(bob.userId, TrustLevel.Known, personal);
  const recovered = anchored(newIdentity('Bob', bob.userId), anchorAt('bob'));
  t.after(() => setAnchorFetcher(undefined));
  setAnchorFetcher(async () => listing(recovered));
  const { userId, keys } = recovered;
  const invite = { userId, publicKey: keys.publicKey, publicBoxKey: keys.publicBoxKey };
  await assert.rejects(assertKeyOnRecord(personal, invite), /Identity → Account/);

  setAnchorFetcher(async () => ({ outcome: 'veto' }));
  const thief = newIdentity('Bob', bob.userId).keys;
  const forged = { userId, publicKey: thief.publicKey, publicBoxKey: thief.publicBoxKey };
  await assert.rejects(assertKeyOnRecord(personal, forged), /another key than the one on record/);
});
