/*
 * Writes a group row with foreign public keys, validly signed by the founder, straight into the
 * lowest data source, and then checks that the secret key, the row to share and a later save all
 * still carry the original keys. The name in the same row does change, which proves that the
 * altered row was really read.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { refreshPersonalGroupRow } from '../../sdk/context/personal-copies';
import { newKeys, type PublicKeys } from '../../sdk/crypto/keys';
import { addSignatureToObject } from '../../sdk/crypto/signatures';
import { invalidateGroupAuthority } from '../../sdk/data/authority/authority';
import { Groups } from '../../sdk/data/groups/groups';
import { readGroupSecretKey } from '../../sdk/data/groups/secret-key';
import { groupRowToShare } from '../../sdk/data/groups/share';
import { dataSourceChain } from '../../sdk/orm/sources/data-source-chain';
import { foundGroup, openPerson } from '../support/people';

test('a group keeps its keys, whatever an Admin signs', async () => {
  const ann = await openPerson('Ann');
  const { userContext, personal } = ann;
  const group = await foundGroup(ann);
  const groupId = group.dataContextId;
  const [groups, personalCopies] = [Groups(group), Groups(personal)];
  const read = () => readGroupSecretKey(userContext, groupId, ann.keys.secretKey);
  const secretKey = await read();
  const { signature: _, ...row } = (await groups.get(groupId))!;
  // Picks the two public keys of a row for comparison, or makes a fresh pair when called without
  // one.
  const keysOf = ({ publicKey, publicBoxKey }: PublicKeys = newKeys()) => ({
    publicKey,
    publicBoxKey,
  });

  const altered = { ...row, ...keysOf(), name: 'Altered', signedAt: Date.now() + 1 };
  const stored = addSignatureToObject(altered, ann.keys.secretKey);
  await dataSourceChain(groups.dataSource).at(-1)!.save(stored); // below the write check
  // The direct save went round the table, so the group's authority and the personal copy are
  // brought up to date by hand.
  invalidateGroupAuthority(userContext, groupId);
  await refreshPersonalGroupRow(group);
  assert.equal((await personalCopies.get(groupId))?.name, 'Altered');
  assert.equal(await read(), secretKey);
  assert.deepEqual(keysOf(await groupRowToShare(userContext, groupId)), keysOf(row));
  // The row handed in holds the foreign keys, and the save must put the original ones back.
  const renamed = await groups.signAndSave({ ...stored, name: 'Renamed' });
  assert.deepEqual(keysOf(renamed), keysOf(row));
});
