import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setUserTrustLevel } from '../../sdk/data/users/trust-levels';
import { Users } from '../../sdk/data/users/users';
import { TrustLevel } from '../../sdk/system/levels';
import { type Identity, newIdentity, openPerson, rotated } from '../../test/support/people';
import { isSamePerson } from './contacts';

test('an answer counts under the key that has replaced the one in a row, though no anchor can be asked', async () => {
  const { personal } = await openPerson('Ann');
  const bob = newIdentity('Bob');
  const next = rotated(bob);
  await Users(personal).save({ ...next.user });
  await setUserTrustLevel(bob.userId, TrustLevel.Known, personal);
  const identityOf = ({ userId, keys: { publicKey, publicBoxKey } }: Identity) => {
    return { userId, publicKey, publicBoxKey };
  };
  const isBob = (sender: Identity) => isSamePerson(personal, identityOf(bob), identityOf(sender));
  assert.equal(await isBob(next), true);
  for (const other of [bob, newIdentity('Bob', bob.userId)])
    assert.equal(await isBob(other), false);
});
