/*
 * Checks that a secret variable is encrypted with the key of the store it is saved in. The
 * encrypting call is installed before the first save, because secrets are saved through it. Each
 * stored text is then opened twice: with the expected key, and through `decryptDataForGroup`,
 * which has to find that key from the store id.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { decryptData } from '../../sdk/crypto/boxes';
import { createGroup } from '../../sdk/data/groups/lifecycle';
import { readGroupSecretKey } from '../../sdk/data/groups/secret-key';
import { PersistentVars } from '../../sdk/data/settings/persistent-vars-table';
import { openPerson } from '../../test/support/people';
import { decryptDataForGroup, installEncryptData } from './secrets';

test("secrets are stored under the user's key, and in a group under the group's", async () => {
  const { userId, userContext, keys } = await openPerson('Ann', { isSingleton: true });
  const getSecretKey = () => keys.secretKey;
  installEncryptData(getSecretKey);
  const { groupId } = await createGroup(userContext, { name: 'Group' });
  const groupKey = await readGroupSecretKey(userContext, groupId, keys.secretKey);
  // The user id serves as the id of the personal store, so it must lead to the user's own key.
  const stores = [
    [userId, 'user', keys.secretKey],
    [groupId, 'group', groupKey],
  ] as const;
  for (const [storeId, scope, key] of stores) {
    const row = { persistentVarId: '', name: 'token', scope, isSecret: true };
    const variables = PersistentVars(userContext.getDataContext(storeId));
    const stored = String(
      (await variables.save({ ...row, value: { value: 'plain' } })).value.value,
    );
    assert.equal(decryptData(stored, key), 'plain');
    assert.equal(await decryptDataForGroup(stored, storeId, getSecretKey), 'plain');

    // Read before somebody marked the variable as a secret.
    const readEarlier = { ...row, isSecret: false, value: { value: 'typed' } };
    // Only `value` is named as edited, so the outdated `isSecret: false` must not cause the new
    // text to be stored in the clear.
    const edited = await variables.save(readEarlier, { editedFields: ['value'] });
    assert.equal(decryptData(String(edited.value.value), key), 'typed');
  }
});
