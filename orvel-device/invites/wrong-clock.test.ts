/*
 * Lets one person's laptop sign a membership while its clock is 60 days ahead, and checks that a
 * later removal on the desk still wins on both devices once they converge. The test moves two
 * offsets, one shared by both devices and one for the laptop alone.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { Groups } from '../../sdk/data/groups/groups';
import { GroupMembers } from '../../sdk/data/groups/members';
import { GroupMemberRole } from '../../sdk/system/levels';
import { newid } from '../../sdk/util/ids';
import { openGroupStore } from '../../test/support/group-store';
import { addMember, foundGroup, newIdentity, openPerson } from '../../test/support/people';
import { converge } from '../../test/support/synced-stores';

const DAY_MS = 86_400_000;
const { None, Reader, Writer } = GroupMemberRole;

test('a removed member stays out, though a device whose clock was far ahead had let them in before', async () => {
  let [passedMs, aheadMs] = [0, 0];
  // The offsets are read at each call, so changing them also moves the clock of stores that are
  // already open.
  const now = () => Date.now() + passedMs;
  const ann = await openPerson('Ann', { storeOptions: { now } });
  const group = await foundGroup(ann);
  const { dataContextId: groupId } = group;
  const desk = await openGroupStore(ann, groupId);
  const storeId = newid();
  const startLaptop = async () => {
    const storeOptions = { now: () => now() + aheadMs };
    const person = await openPerson(ann, { storeId, storeOptions });
    await Groups(person.personal).save((await Groups(ann.personal).get(groupId))!);
    return openGroupStore(person, groupId, 'laptop');
  };

  let laptop = await startLaptop();
  await converge(desk, laptop);
  const bob = newIdentity('Bob');
  aheadMs = 60 * DAY_MS;
  await addMember(laptop.dataContext, bob, Writer);
  // The laptop closes before it has shared the grant. That is dated day 60, while the desk removes
  // Bob on day 21 and hears of the grant on day 22.
  await laptop.close();
  aheadMs = 0;
  passedMs += 21 * DAY_MS;
  const { groupMemberId } = await addMember(group, bob, Reader);
  await GroupMembers(group).delete(groupMemberId);
  passedMs += DAY_MS;
  laptop = await startLaptop();
  await converge(desk, laptop);
  for (const { dataContext } of [desk, laptop]) {
    assert.equal(await GroupMembers(dataContext).roleOf(bob.userId), None);
  }
});
