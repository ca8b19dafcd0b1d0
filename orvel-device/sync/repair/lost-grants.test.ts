/*
 * Checks that a member whose copy of a group store is empty gets the memberships back from other
 * members, and which peers are asked for them at all. The first test makes two devices disagree
 * about who was removed, then opens the group in fresh stores and compares the roles they end
 * with, depending on whose grants come first. The second gives a mock peer to the same method and
 * looks only at whether it was called.
 */
import assert from 'node:assert/strict';
import { mock, test } from 'node:test';
import type { DeviceIdentity } from '../../../sdk/data/devices/device-records';
import { Groups } from '../../../sdk/data/groups/groups';
import { GroupMembers, membershipFilter } from '../../../sdk/data/groups/members';
import { Users } from '../../../sdk/data/users/users';
import { GroupMemberRole } from '../../../sdk/system/levels';
import { newid } from '../../../sdk/util/ids';
import { eventually } from '../../../test/support/eventually';
import { openGroupStore } from '../../../test/support/group-store';
import { foundGroup, joinGroup, openPerson, type Person } from '../../../test/support/people';
import { converge, type SyncedStore } from '../../../test/support/synced-stores';

const { None, Writer, Admin } = GroupMemberRole;

/**
 * Saves the membership again with the role None, signed by the owner of the given store. The
 * person must have a membership there, as the stored row is used unchecked.
 */
async function remove({ dataContext }: SyncedStore, { userId }: Person): Promise<void> {
  const members = GroupMembers(dataContext);
  const groupId = dataContext.dataContextId;
  const stored = await members.findOne(membershipFilter({ groupId, userId }));
  await members.signAndSave({ ...stored!, role: None, deleted: true });
}

test('a founder who has lost the store gets it from an honest member, whoever came first', async () => {
  const ann = await openPerson('Ann');
  const [ben, eve] = [await openPerson('Ben'), await openPerson('Eve')];
  const group = await foundGroup(ann, 'Team');
  const groupId = group.dataContextId;
  const a = await openGroupStore(ann, groupId);
  await joinGroup(group, ben, Writer);
  await joinGroup(group, eve, Admin);
  const [b, e] = [await openGroupStore(ben, groupId), await openGroupStore(eve, groupId)];
  // Ben's store has a second turn so that what a took from Eve's store in between reaches it too.
  for (const other of [b, e, b]) await converge(a, other);
  await remove(a, eve);
  // From here the stores contradict each other: b has Ben as Writer and Eve as None, while e has
  // Ben as None and Eve as Admin.
  await b.pullFrom(a);
  await remove(e, ben); // on a device that takes no notice of the removal

  // Opens the group for Ann under a new store id, with the group's record and the two profiles
  // carried over but no memberships.
  async function beginAnew(): Promise<SyncedStore> {
    const anew = await openPerson(ann, { storeId: newid() });
    await Groups(anew.personal).save((await Groups(ann.personal).get(groupId))!);
    for (const { user } of [ben, eve]) await Users(anew.personal).save({ ...user });
    return openGroupStore(anew, groupId);
  }
  const rolesIn = ({ dataContext }: SyncedStore) =>
    Promise.all([ben, eve].map(({ userId }) => GroupMembers(dataContext).roleOf(userId)));

  const empty = await beginAnew();
  await empty.sync.fetchLostGrants(e.asPeerOf(empty));
  assert.deepEqual(await rolesIn(empty), [None, Admin]); // nothing there says otherwise
  // Ben counts as removed in this store by now, and has to be asked nevertheless for his version
  // to win.
  for (let round = 0; round < 2; round++) await empty.sync.fetchLostGrants(b.asPeerOf(empty));
  await eventually(async () => assert.deepEqual(await rolesIn(empty), [Writer, None]));

  const next = await beginAnew();
  // Eve's removal is among these grants, so her device's later offer must change nothing.
  await next.sync.takeGrants(a.sync.readGrants());
  await next.sync.fetchLostGrants(e.asPeerOf(next));
  await eventually(async () => assert.deepEqual(await rolesIn(next), [Writer, None]));
});

test('nobody learns from it which groups this device has, but those whom it knows', async () => {
  const [ann, stranger] = [await openPerson('Ann'), await openPerson('Stranger')];
  const ben = await openPerson('Ben');
  const group = await foundGroup(ann);
  const a = await openGroupStore(ann, group.dataContextId);
  await Users(ann.personal).save({ ...ben.user });
  const isAsked = async (identity: Pick<DeviceIdentity, 'userId' | 'publicKey'>) => {
    const call = mock.fn(async () => ({ excludedTableNames: [], counts: [] }));
    const [turn, pause] = [async () => {}, async () => {}];
    await a.sync.fetchLostGrants({ deviceId: newid(), ...identity, call, turn, pause });
    return call.mock.callCount() > 0;
  };
  // Ann is still the only member, so the peer need not be known.
  assert.equal(await isAsked(stranger.user), true); // who can have the id of her own group from her alone
  // With a second member the peer must be known. Ben is no member, but Ann's personal store has
  // his profile.
  await joinGroup(group, await openPerson('Eve'), Writer);
  assert.equal(await isAsked(ben.user), true);
  assert.equal(await isAsked(stranger.user), false);
  // The right id with another key does not count as known.
  const impostor = { userId: ben.userId, publicKey: stranger.user.publicKey };
  assert.equal(await isAsked(impostor), false);
});
