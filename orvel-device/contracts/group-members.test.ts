/*
 * Checks who is listed as a member in a founded group, in the personal store and in a group that
 * the device has joined.
 */
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import type { DataContext } from '../../sdk/context/data-context';
import {
  type GroupMembersContract,
  getGroupMembersContractDefinition,
} from '../../sdk/contracts/system/group-members';
import { GroupMemberRole } from '../../sdk/system/levels';
import { addMember, foundGroup, newIdentity } from '../../test/support/people';
import { bootDevice } from '../../test/support/running-device';
import { consumerIn } from '../../test/support/system-consumer';

const device = await bootDevice();
after(device.close);

const membersOf = (context: DataContext) =>
  consumerIn<GroupMembersContract>(context, getGroupMembersContractDefinition()).tools.getMembers();

test('the members are the founder and everybody with a role, but not the blocked', async () => {
  const group = await foundGroup(device);
  const [rita, blocked] = [newIdentity('Rita'), newIdentity('Mallory')];
  await addMember(group, rita, GroupMemberRole.Reader);
  // A row with the role None exists in the group, so leaving it out has to come from the role and
  // not from a missing row.
  await addMember(group, blocked, GroupMemberRole.None);
  // There is no name here because the device's user has none: the key must be absent, since strict
  // equality would not accept it as undefined.
  const me = { userId: device.userId, role: 'Founder', accessLevel: 100 };
  assert.deepEqual(await membersOf(group), {
    dataContextId: group.dataContextId,
    personal: false,
    members: [me, { userId: rita.userId, name: 'Rita', role: 'Reader', accessLevel: 20 }],
  });
  // The personal store has the user's own id and lists that user alone, as its founder.
  assert.deepEqual(await membersOf(device.personal), {
    dataContextId: device.userId,
    personal: true,
    members: [me],
  });
  // In a joined group the founder is somebody else, and the device's user appears with the role
  // that it was given.
  const { members } = await membersOf(await device.joinAs(GroupMemberRole.Reader));
  assert.deepEqual(
    members.map(({ role }) => role),
    ['Founder', 'Reader'],
  );
});
