import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setTimeout as delay } from 'node:timers/promises';
import {
  type GroupMember,
  GroupMembers,
  groupMembersTableName,
  membershipFilter,
} from '../../../sdk/data/groups/members';
import { GroupMemberRole } from '../../../sdk/system/levels';
import { deterministicGroupMemberId, newid } from '../../../sdk/util/ids';
import { openGroupStore } from '../../../test/support/group-store';
import {
  addMember,
  foundGroup,
  joinGroup,
  newIdentity,
  openPerson,
  signedMembership,
} from '../../../test/support/people';
import { converge, forgeChange } from '../../../test/support/synced-stores';

const { None, Reader, Writer, Admin } = GroupMemberRole;

test('the last word on a member stands everywhere, though an Admin had put them in under a second id', async () => {
  const [ann, ben] = [await openPerson('Ann'), await openPerson('Ben')];
  const group = await foundGroup(ann);
  const groupId = group.dataContextId;
  const a = await openGroupStore(ann, groupId);
  const eve = newIdentity('Eve');
  await addMember(group, eve, Admin);
  await joinGroup(group, ben, Admin);
  const b = await openGroupStore(ben, groupId);
  await converge(a, b);
  const changeTo = (value: GroupMember) => {
    const about = { tableName: groupMembersTableName, recordId: value.groupMemberId };
    return forgeChange({ ...about, value, createdAt: value.signedAt });
  };
  const rolesOf = (userId: string) =>
    Promise.all([a, b].map(({ dataContext }) => GroupMembers(dataContext).roleOf(userId)));

  const dan = newIdentity('Dan');
  const second = signedMembership(groupId, eve, dan, Reader, { groupMemberId: newid() });
  await b.receive([changeTo(second)], eve.user);
  await delay(5);
  await addMember(group, dan, Writer); // Ann has not heard of that
  const bens = GroupMembers(b.dataContext);
  const { publicKey: _, ...seen } = (await bens.findOne(membershipFilter({ groupId, ...dan })))!;
  await bens.signAndSave({ ...seen, role: Admin });
  const groupMemberId = deterministicGroupMemberId(groupId, dan.userId);
  await delay(1000); // a new role is dated as long after the grant
  await GroupMembers(group).delete(groupMemberId);
  await converge(a, b);
  assert.deepEqual(await rolesOf(dan.userId), [None, None]);

  // A Writer can delete what is there twice, but not the removal.
  const wim = newIdentity('Wim');
  await addMember(group, wim, Writer);
  const { signedAt = 0 } = (await GroupMembers(group).get(groupMemberId))!;
  const third = signedMembership(groupId, eve, dan, Reader, {
    groupMemberId: newid(),
    signedAt: 1,
  });
  const about = { tableName: groupMembersTableName, recordId: groupMemberId };
  const end = forgeChange({ ...about, op: 'delete', createdAt: signedAt + 1 });
  await a.receive([changeTo(third), end], wim.user);
  await converge(a, b);
  assert.deepEqual(await rolesOf(dan.userId), [None, None]);
});
