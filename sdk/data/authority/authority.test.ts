/*
 * Asks for roles and access levels in real stores opened by the test helpers, and checks that the
 * answers follow the rows. Each test opens its own people, so no group or role passes from one to
 * the next. Several ask once before they change a row, make a read fail or replace the data
 * context, because what they test is how an authority that is already built catches up.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  addMember,
  foundGroup,
  joinGroup,
  newIdentity,
  openPerson,
} from '../../../test/support/people';
import { AccessLevel, GroupMemberRole, TrustLevel } from '../../system/levels';
import { newid } from '../../util/ids';
import { Groups } from '../groups/groups';
import { GroupMembers } from '../groups/members';
import { setUserTrustLevel } from '../users/trust-levels';
import { Users } from '../users/users';
import {
  getCurrentUserAccessLevel,
  getGroupAuthority,
  getUserAccessLevel,
  getUserRole,
} from './authority';

const { None, Reader, Writer, Founder } = GroupMemberRole;

test('founder and member see the same roles, each from their own stores', async () => {
  const [ann, bob] = [await openPerson('Ann'), await openPerson('Bob')];
  const group = await foundGroup(ann);
  const joined = await joinGroup(group, bob, Writer);
  for (const store of [group, joined]) {
    assert.equal(await getUserAccessLevel(store, ann.userId), AccessLevel.Self);
    assert.equal(await getUserAccessLevel(store, bob.userId, bob.keys.publicKey), Writer);
    // A role counts only together with its holder's key: Bob's id with Ann's key gives nothing.
    assert.equal(await getUserAccessLevel(store, bob.userId, ann.keys.publicKey), None);
  }
  assert.equal(await getCurrentUserAccessLevel(joined), Writer);
});

test('the personal store belongs to its user and to those trusted as the user', async () => {
  const { userId, userContext, personal } = await openPerson();
  const [twin, friend] = [newid(), newid()];
  await setUserTrustLevel(twin, TrustLevel.Self, personal);
  await setUserTrustLevel(friend, TrustLevel.Trusted, personal);
  // The user's own id names the personal store here. Trust `Self` makes the twin a Founder there,
  // while `Trusted` gives the friend no role.
  const roles = [userId, twin, friend].map((id) => getUserRole(userId, id, userContext));
  assert.deepEqual(await Promise.all(roles), [Founder, Founder, None]);
  await assert.rejects(getUserRole(userId, userId), { message: 'User context is not available' });
});

test('after a change only the changed row is read, and without one nothing', async (t) => {
  const ann = await openPerson();
  const group = await foundGroup(ann);
  const authority = () => getGroupAuthority(ann.userContext, group.dataContextId);
  // Strict equality on objects compares identity, so the second call must hand back the very same
  // authority.
  assert.equal(await authority(), await authority());

  const tables = [GroupMembers(group), Users(group), Users(ann.personal)];
  const bob = newIdentity();
  await addMember(group, bob, Reader);
  // The mocks come after the row is added, so that they count only the reads made by the next
  // question.
  const lists = tables.map((table) => t.mock.method(table, 'list'));
  assert.equal((await authority()).roles.get(bob.userId), Reader);
  assert.deepEqual(
    lists.map(({ mock }) => mock.callCount()),
    [0, 0, 0],
  );
});

test('a caller is answered while rows keep changing under every read', async (t) => {
  const ann = await openPerson();
  const group = await foundGroup(ann);
  const members = GroupMembers(group);
  const bob = newIdentity();
  const dataObject = await addMember(group, bob, Writer);
  // Each read announces another change before it returns, so waiting for a quiet moment would
  // never end. The row itself stays as it was, which is why Writer is the right answer.
  t.mock.method(members, 'get', (id: string) => {
    void members.dataChangedEmitter.emit({ dataObject, op: 'update', source: 'remote' });
    return members.dataSource.get(id);
  });
  assert.equal(await getUserAccessLevel(group, bob.userId), Writer);
});

test('a failed read loses no change', async (t) => {
  const ann = await openPerson();
  const group = await foundGroup(ann);
  const bob = newIdentity();
  const { groupMemberId } = await addMember(group, bob, Writer);
  assert.equal(await getUserAccessLevel(group, bob.userId), Writer);
  await GroupMembers(group).delete(groupMemberId);
  // Only the first read after the deletion fails. Had that failure used up the change, the last
  // question would still get the Writer remembered from before.
  t.mock.method(GroupMembers(group), 'get', () => Promise.reject(new Error('busy')), { times: 1 });
  await assert.rejects(getUserAccessLevel(group, bob.userId), /busy/);
  assert.equal(await getUserAccessLevel(group, bob.userId), None);
});

test('a group is followed in its new data context, and a lost personal copy ends it', async () => {
  const ann = await openPerson();
  const { dataContextId: groupId } = await foundGroup(ann);
  await getGroupAuthority(ann.userContext, groupId);
  ann.userContext.removeGroupDataContext(groupId);
  const bob = newIdentity();
  // Bob is added through the context that replaces the removed one, so an authority still
  // listening to the old context would miss him.
  await addMember(ann.userContext.getDataContext(groupId), bob, Writer);
  assert.equal(await getUserRole(groupId, bob.userId, ann.userContext), Writer);
  // Without the group's row in Ann's personal store even its founder has no role.
  await Groups(ann.personal).delete(groupId);
  assert.equal(await getUserRole(groupId, ann.userId, ann.userContext), None);
});

test('a removed group does not come back because somebody still asks about its members', async () => {
  const ann = await openPerson();
  const { userContext, userId } = ann;
  const group = await foundGroup(ann);
  userContext.removeGroupDataContext(group.dataContextId);
  // `group` is still the removed context, and a question asked through it must not register the
  // group again.
  await getUserAccessLevel(group, userId);
  assert.deepEqual(userContext.groupIds(), []);
});
