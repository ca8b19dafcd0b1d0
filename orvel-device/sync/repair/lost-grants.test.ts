import assert from 'node:assert/strict';
import { mock, test } from 'node:test';
import { COUNT_CHANGES_PAGE_SIZE } from '../../../sdk/data/changes/count-changes';
import { Groups } from '../../../sdk/data/groups/groups';
import { GroupMembers, membershipFilter } from '../../../sdk/data/groups/members';
import { Users } from '../../../sdk/data/users/users';
import { GroupMemberRole } from '../../../sdk/system/levels';
import { deterministicGroupMemberId, newid } from '../../../sdk/util/ids';
import { eventually } from '../../../test/support/eventually';
import { openGroupStore } from '../../../test/support/group-store';
import {
  addMember,
  foundGroup,
  joinGroup,
  newIdentity,
  openPerson,
  type Person,
  signedMembership,
} from '../../../test/support/people';
import { converge, membershipChange, type SyncedStore } from '../../../test/support/synced-stores';
import type { PeerIdentity } from '../types';

const { None, Writer, Admin } = GroupMemberRole;

async function remove({ dataContext }: SyncedStore, { userId }: Person): Promise<void> {
  const members = GroupMembers(dataContext);
  const groupId = dataContext.dataContextId;
  const stored = await members.findOne(membershipFilter({ groupId, userId }));
  await members.signAndSave({ ...stored!, role: None, deleted: true }, { endsApprovals: true });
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
  for (const other of [b, e, b]) await converge(a, other);
  await remove(a, eve);
  await b.pullFrom(a);
  await remove(e, ben); // on a device that takes no notice of the removal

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
  for (let round = 0; round < 2; round++) await empty.sync.fetchLostGrants(b.asPeerOf(empty));
  await eventually(async () => assert.deepEqual(await rolesIn(empty), [Writer, None]));

  const next = await beginAnew();
  await next.sync.takeGrants(a.sync.readGrants());
  await next.sync.fetchLostGrants(e.asPeerOf(next));
  await eventually(async () => assert.deepEqual(await rolesIn(next), [Writer, None]));
});

test('a founder who was away takes the grant of whoever another Admin has let in since', async () => {
  const [ann, ben, cat] = await Promise.all(['Ann', 'Ben', 'Cat'].map((name) => openPerson(name)));
  const group = await foundGroup(ann!);
  const groupId = group.dataContextId;
  const a = await openGroupStore(ann!, groupId);
  await joinGroup(group, ben!, Admin);
  const laptop = await openPerson(ann!, { storeId: newid() });
  await Groups(laptop.personal).save((await Groups(ann!.personal).get(groupId))!);
  await Users(laptop.personal).save({ ...cat!.user }); // by another group
  const l = await openGroupStore(laptop, groupId);
  await l.pullFrom(a);
  await joinGroup(group, cat!, Writer);
  const c = await openGroupStore(cat!, groupId);
  await c.pullFrom(a);
  await l.sync.fetchLostGrants(c.asPeerOf(l));
  assert.equal(await GroupMembers(l.dataContext).roleOf(cat!.userId), Writer);
});

for (const [extent, length] of Object.entries({
  'in part': COUNT_CHANGES_PAGE_SIZE,
  'for nothing': 0,
})) {
  test(`a removed Admin takes nobody along where whoever removed them was first read ${extent}`, async () => {
    const [ann, ben] = [await openPerson('Ann'), await openPerson('Ben')];
    const group = await foundGroup(ann);
    const groupId = group.dataContextId;
    const [mo, dan] = [newIdentity('Mo'), newIdentity('Dan')];
    await joinGroup(group, ben, Admin);
    await addMember(group, dan, Writer);
    await addMember(group, mo, Admin);
    const [a, b] = [await openGroupStore(ann, groupId), await openGroupStore(ben, groupId)];
    await converge(a, b);
    await GroupMembers(b.dataContext).delete(deterministicGroupMemberId(groupId, mo.userId));
    for (const member of [ben, dan, mo]) {
      const word = signedMembership(groupId, mo, member, None);
      await a.receive([membershipChange(word)], { ...mo.user });
    }
    await a.meet(b, true, async (name, { tableName }, pass) => {
      if (name !== 'sync.count') return pass();
      const counts = Array.from({ length }, () => ({
        tableName,
        prefix: newid(),
        count: 1,
        sums: '0:0',
      }));
      return { excludedTableNames: [], counts };
    });
    for (let round = 0; round < 3; round++) {
      await a.meet(b, true);
      await b.meet(a, await a.sync.mayRead(b));
    }
    for (const { dataContext } of [a, b]) {
      const roles = [ben, mo, dan].map(({ userId }) => GroupMembers(dataContext).roleOf(userId));
      assert.deepEqual(await Promise.all(roles), [Admin, None, Writer]);
    }
  });
}

test('nobody learns from it which groups this device has, but those whom it knows', async () => {
  const [ann, stranger] = [await openPerson('Ann'), await openPerson('Stranger')];
  const ben = await openPerson('Ben');
  const group = await foundGroup(ann);
  const a = await openGroupStore(ann, group.dataContextId);
  await Users(ann.personal).save({ ...ben.user });
  const isAsked = async (identity: Pick<PeerIdentity, 'userId' | 'publicKey'>) => {
    const call = mock.fn(async () => ({ excludedTableNames: [], counts: [] }));
    const [turn, pause] = [async () => {}, async () => {}];
    await a.sync.fetchLostGrants({ deviceId: newid(), ...identity, call, turn, pause });
    return call.mock.callCount() > 0;
  };
  assert.equal(await isAsked(stranger.user), true); // who can have the id of her own group from her alone
  await joinGroup(group, await openPerson('Eve'), Writer);
  assert.equal(await isAsked(ben.user), true);
  assert.equal(await isAsked(stranger.user), false);
  const impostor = { userId: ben.userId, publicKey: stranger.user.publicKey };
  assert.equal(await isAsked(impostor), false);
});
