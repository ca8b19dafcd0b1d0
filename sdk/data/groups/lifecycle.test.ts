/*
 * Founds, removes and restores groups for a person opened in the test, then reads back the
 * personal store and the group's own store to see what each step left there. Whatever saves a
 * group's secret key runs inside `withSecretsOf`, while reading it back takes the person's own
 * secret key as an argument. For steps that must fail, the message is checked, and in some tests
 * also what remains in the stores.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { foundGroup, openPerson, withSecretsOf } from '../../../test/support/people';
import { testUserContext } from '../../../test/support/user-context';
import { newKeys } from '../../crypto/keys';
import { ASKED } from '../../orm/unasked';
import { GroupMemberRole, TrustLevel } from '../../system/levels';
import { deterministicGroupMemberId, deterministicPvarId, newid } from '../../util/ids';
import { getGroupAuthority, groupSigner } from '../authority/authority';
import { PersistentVars } from '../settings/persistent-vars-table';
import { getUserTrustLevel } from '../users/trust-levels';
import { Groups } from './groups';
import { createGroup, personalCopyOfGroupRow, removeGroup, restoreGroup } from './lifecycle';
import { GroupMembers } from './members';
import {
  groupSecretKeyPvarName,
  readGroupSecretKey,
  saveGroupSecretKey,
  validateGroupSecretKey,
} from './secret-key';

test('a new group has its founder, both signed rows, and a key that only the founder can read', async () => {
  const ann = await openPerson();
  // With the blanks that `create` puts around it the name is 102 characters long. It passes
  // because `checkedGroupName` trims before it measures, and exactly 100 is still allowed.
  const name = 'n'.repeat(100);
  const create = (groupId?: string) =>
    withSecretsOf(ann, () =>
      createGroup(ann.userContext, { name: ` ${name} `, iconClassName: ' ', groupId }),
    );
  const copy = await create();
  const { groupId } = copy;
  assert.deepEqual([copy.name, copy.description, copy.iconClassName], [name, '', 'bi-people-fill']);
  // The refusal comes before new keys are made, and `createGroup` clears up only an id that was
  // not listed beforehand, so the first group must still be whole for the checks below.
  await assert.rejects(create(groupId), { message: `Group ${groupId} already exists` });

  const store = ann.userContext.getDataContext(groupId);
  const authority = await getGroupAuthority(ann.userContext, groupId);
  assert.equal(authority.group?.publicKey, copy.publicKey);
  const membership = await GroupMembers(store).get(deterministicGroupMemberId(groupId, ann.userId));
  assert.equal(membership?.role, GroupMemberRole.Founder);
  assert.equal(groupSigner(authority, membership)?.signer, ann.userId);
  assert.equal(await getUserTrustLevel(store, ann.userId), TrustLevel.Trusted);

  const secretKey = await readGroupSecretKey(ann.userContext, groupId, ann.keys.secretKey);
  assert.equal(validateGroupSecretKey(secretKey, copy).publicKey, copy.publicKey);
  assert.ok(!JSON.stringify(await PersistentVars(ann.personal).list()).includes(secretKey));
  await assert.rejects(readGroupSecretKey(ann.userContext, groupId, newKeys().secretKey));
  await assert.rejects(Groups(store).delete(groupId), /Only deleting groups from the user context/);
});

test('a group that could not be made is none of the groups, however far it had come', async (t) => {
  const ann = await openPerson();
  const { userContext, personal } = ann;
  // The first table fails at the personal copy, after the secret key and the founder's profile are
  // saved. The second fails at the founder's membership, the last step, when both copies of the
  // group's row exist.
  for (const tableIn of [
    () => Groups(personal),
    (groupId: string) => GroupMembers(userContext.getDataContext(groupId)),
  ]) {
    const groupId = newid();
    const table = tableIn(groupId);
    // `tableIn` may just have opened the group's store. If the id stayed listed, `createGroup`
    // would take the group for one that was there before and leave the half-made one in place.
    userContext.groupIds([]); // as if nobody had asked for its store yet
    const full = t.mock.method(table, 'signAndSave', () => Promise.reject(new Error('disk full')));
    const creation = withSecretsOf(ann, () => createGroup(userContext, { name: 'T', groupId }));
    await assert.rejects(creation, /disk full/);
    assert.deepEqual([userContext.groupIds(), await Groups(personal).list()], [[], []]);
    // The second round has to get past the personal copy. With this mock still in place it would
    // stop there with the same message, and the membership step would go untested.
    full.mock.restore();
  }
});

// Nobody is signed in for any of the three cases, yet the first two must hear about the name,
// since it is checked before `getMe` is called.
test('a group needs a name and a signed-in user', async () => {
  const nobody = await testUserContext();
  for (const [name, message] of [
    ['  ', 'Group name is required'],
    ['n'.repeat(101), 'Group name must be 100 characters or less'],
    ['Fine', 'No signed-in user; cannot create a group'],
  ] as const) {
    await assert.rejects(createGroup(nobody, { name }), { message });
  }
});

test("only the group's own key is saved, in the place of a legacy row", async () => {
  const ann = await openPerson();
  const [groupId, keys] = [newid(), newKeys()];
  const name = groupSecretKeyPvarName(groupId);
  const save = (secretKey: string) =>
    withSecretsOf(ann, () => saveGroupSecretKey(ann.personal, groupId, secretKey, keys, ASKED));
  const read = () => readGroupSecretKey(ann.userContext, groupId, ann.keys.secretKey);
  for (const wrong of [newKeys().secretKey, 'no key']) {
    await assert.rejects(save(wrong), /Group secret key does not match the group's public keys/);
  }
  // Neither refused key may have left a row behind, so reading fails for want of a key.
  await assert.rejects(read(), { message: `Could not find secret key for group ${groupId}` });

  const variables = PersistentVars(ann.personal);
  // This row shares only the name with the new one. Its id is random, so a save under the derived
  // id would not by itself overwrite it.
  await variables.save({ persistentVarId: newid(), name, scope: 'user', value: { value: 'old' } });
  await save(keys.secretKey);
  assert.deepEqual(
    (await variables.list({ name })).map((row) => [row.persistentVarId, row.scope, row.isSecret]),
    [[deterministicPvarId(name), 'groupUser', true]],
  );
  // The key is found now, so the message is another one: reading also needs the group's row, which
  // this test never writes.
  await assert.rejects(read(), { message: `Could not find group record for group ${groupId}` });
});

test('removing a group flags the personal copy alone, once, and a refresh keeps the flag', async () => {
  const ann = await openPerson();
  const { dataContextId: groupId } = await foundGroup(ann);
  const removed = await removeGroup(ann.userContext, groupId);
  assert.equal(removed.disabled, true);
  // `setDisabled` hands back the stored copy when the flag is already as asked, so nothing is
  // signed again and both answers are equal in every field.
  assert.deepEqual(await removeGroup(ann.userContext, groupId), removed);

  const shared = (await Groups(ann.userContext.getDataContext(groupId)).get(groupId))!;
  assert.equal(shared.disabled, false);
  assert.deepEqual(personalCopyOfGroupRow(shared, removed), { ...shared, disabled: true });
  // A personal copy without a choice of its own leaves the field out altogether; the `false` in
  // the group's row must not slip in for it.
  assert.ok(!('disabled' in personalCopyOfGroupRow(shared, { ...removed, disabled: undefined })));

  assert.equal((await restoreGroup(ann.userContext, groupId)).disabled, false);
  // `setDisabled` turns the user's own id away without looking it up, while the new id is looked
  // up and not found.
  for (const id of [ann.userId, newid()]) {
    await assert.rejects(removeGroup(ann.userContext, id), {
      message: `Not one of your groups: ${id}`,
    });
  }
});
