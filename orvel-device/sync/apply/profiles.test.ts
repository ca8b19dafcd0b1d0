/*
 * Plays out what becomes of an Admin's replaced key and of what the old key had signed. The shared
 * setup gives Ann and Ben a store each for one group, and a profile with Ben's new key that has
 * not reached the group yet. Eve, a Reader, brings that profile to Ann's store. What follows
 * differs: Ben's store signs again with the new key, or is merely read as a peer that has it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { GroupMembers } from '../../../sdk/data/groups/members';
import { resignGroupAuthority } from '../../../sdk/data/groups/re-sign';
import { Users, writeResolvedUserKey } from '../../../sdk/data/users/users';
import { GroupMemberRole } from '../../../sdk/system/levels';
import { deterministicGroupMemberId } from '../../../sdk/util/ids';
import { openGroupStore } from '../../../test/support/group-store';
import {
  addMember,
  foundGroup,
  joinGroup,
  newIdentity,
  openPerson,
  rotated,
  signedMembership,
} from '../../../test/support/people';
import { converge, forgeChange, membershipChange } from '../../../test/support/synced-stores';

const { Admin, None, Reader, Writer } = GroupMemberRole;

async function groupOfAnnAndBen() {
  const [ann, ben, eve] = [await openPerson('Ann'), await openPerson('Ben'), newIdentity('Eve')];
  const group = await foundGroup(ann);
  const groupId = group.dataContextId;
  await joinGroup(group, ben, Admin);
  await addMember(group, eve, Reader);
  const [a, b] = [await openGroupStore(ann, groupId), await openGroupStore(ben, groupId)];
  const next = rotated(ben);
  // This goes into Ann's personal context, not the group's, so `keyOfBen` still finds the old key
  // until a store takes the new one.
  await writeResolvedUserKey(ann.personal, next.user); // as once the anchors have confirmed it
  const profile = forgeChange({ tableName: 'Users', recordId: next.userId, value: next.user });
  const keyOfBen = async () => (await Users(group).get(ben.userId))?.publicKey;
  return { a, b, ben, eve, group, groupId, keyOfBen, next, profile };
}

test('what an Admin has decided stands until their device, or any other, brings what the new key has signed', async () => {
  const { a, b, ben, eve, group, groupId, keyOfBen, next, profile } = await groupOfAnnAndBen();
  const [dan, fay] = [newIdentity('Dan'), newIdentity('Fay')];
  await addMember(group, dan, Reader);
  await converge(a, b);
  await GroupMembers(b.dataContext).delete(deterministicGroupMemberId(groupId, dan.userId));
  await addMember(b.dataContext, fay, Writer);
  await converge(a, b);
  const rolesNow = () =>
    Promise.all([dan, fay].map(({ userId }) => GroupMembers(group).roleOf(userId)));

  await a.receive([profile], eve.user);
  // The new profile alone changes nothing: Ben's key is still the old one, and his removal of Dan
  // and his grant to Fay stand.
  assert.deepEqual([await keyOfBen(), await rolesNow()], [ben.keys.publicKey, [None, Writer]]);

  await writeResolvedUserKey(b.dataContext, { ...next.user });
  const change = { signedByKey: ben.keys.publicKey, secretKey: next.keys.secretKey };
  await resignGroupAuthority(b.dataContext, change);
  // Only membership rows are passed on here, so the new key can come only from the profile that
  // Eve brought before and that was held back.
  await a.receive(b.changes('active', 'GroupMembers'), eve.user);
  assert.deepEqual([await keyOfBen(), await rolesNow()], [next.keys.publicKey, [None, Writer]]);
});

test('a thief of an Admin who has signed nothing has no say any more once the device with the new key was read', async () => {
  const { a, b, ben, eve, group, groupId, keyOfBen, next, profile } = await groupOfAnnAndBen();
  const mallory = newIdentity('Mallory');
  // This goes to `a` alone, and the stores never converge in this test, so `b` has nothing to say
  // of Mallory when it is read.
  await a.receive([membershipChange(signedMembership(groupId, ben, mallory, Writer))], eve.user);
  await a.receive([profile], eve.user);

  // `b` itself is never given the new key here, so the copy states it in its place.
  const peer = { ...b.asPeerOf(a), publicKey: next.keys.publicKey };
  for (let reading = 0; reading < 2; reading++) await a.sync.pull(peer);
  assert.equal(await keyOfBen(), next.keys.publicKey);
  assert.equal(await GroupMembers(group).roleOf(mallory.userId), None);
});
