/*
 * Alters the keys in a group's row beneath the layer that checks writes, then checks that the
 * group goes on with the keys it was founded with. The altered name gets through to the personal
 * copy, while the secret key, the row made for sharing and the next signed save keep the founding
 * keys.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { foundGroup, openPerson } from '../../test/support/people';
import { newKeys, type PublicKeys } from '../crypto/keys';
import { addSignatureToObject } from '../crypto/signatures';
import { invalidateGroupAuthority } from '../data/authority/authority';
import { Groups } from '../data/groups/groups';
import { readGroupSecretKey } from '../data/groups/secret-key';
import { groupRowToShare } from '../data/groups/share';
import { dataSourceChain } from '../orm/sources/data-source-chain';
import { refreshPersonalGroupRow } from './personal-copies';

test('a group keeps its keys, whichever ones an Admin has signed for it', async () => {
  const ann = await openPerson('Ann');
  const { userContext, personal } = ann;
  const group = await foundGroup(ann);
  const groupId = group.dataContextId;
  const groups = Groups(group);
  const read = () => readGroupSecretKey(userContext, groupId, ann.keys.secretKey);
  const secretKey = await read();
  const { signature: _, ...row } = (await groups.get(groupId))!;
  const keysOf = ({ publicKey, publicBoxKey }: PublicKeys = newKeys()) => ({
    publicKey,
    publicBoxKey,
  });

  // Fresh keys and a new name travel in one validly signed row, so the test can tell which parts
  // are taken over.
  const altered = { ...row, ...keysOf(), name: 'Altered', signedAt: Date.now() + 1 };
  const stored = addSignatureToObject(altered, ann.keys.secretKey);
  await dataSourceChain(groups.dataSource).at(-1)!.save(stored); // below the write check
  // The authority is told by hand, before the refresh that asks it for the accepted row.
  invalidateGroupAuthority(userContext, groupId);
  await refreshPersonalGroupRow(group);
  assert.equal((await Groups(personal).get(groupId))?.name, 'Altered');
  assert.equal(await read(), secretKey);
  assert.deepEqual(keysOf(await groupRowToShare(userContext, groupId)), keysOf(row));
  // Saving starts from the altered row, yet the result has to carry the first keys.
  const renamed = await groups.signAndSave({ ...stored, name: 'Renamed' });
  assert.deepEqual(keysOf(renamed), keysOf(row));
});
