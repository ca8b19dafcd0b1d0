/*
 * Runs one case over three people's stores of the same group: two Admins sign the group row in
 * turn, the later one leaves, and the stores that remain must still show what the leaver had
 * signed. Each change is saved on one store and then converged over all three, so that the next
 * row is built on the one before it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setTimeout as delay } from 'node:timers/promises';
import { type Group, Groups } from '../../../sdk/data/groups/groups';
import { GroupMembers, membershipOf } from '../../../sdk/data/groups/members';
import { GroupMemberRole } from '../../../sdk/system/levels';
import { openGroupStore } from '../../../test/support/group-store';
import { foundGroup, joinGroup, openPerson } from '../../../test/support/people';
import { converge, type SyncedStore } from '../../../test/support/synced-stores';

const { Admin, None, Writer } = GroupMemberRole;

test('a group stays closed to strangers, and keeps its name, when the Admin leaves who had seen to that', async () => {
  const [ann, bob, cat] = [
    await openPerson('Ann'),
    await openPerson('Bob'),
    await openPerson('Cat'),
  ];
  const group = await foundGroup(ann, 'Team');
  await joinGroup(group, bob, Admin);
  await joinGroup(group, cat, Writer);
  const [a, b, c] = [
    await openGroupStore(ann, group.dataContextId),
    await openGroupStore(bob, group.dataContextId),
    await openGroupStore(cat, group.dataContextId),
  ];
  const change = async ({ dataContext }: SyncedStore, changes: Partial<Group>) => {
    const groups = Groups(dataContext);
    const row = await groups.get(group.dataContextId);
    await delay(2); // nobody decides in the very millisecond in which another has
    await groups.signAndSave({ ...row!, ...changes });
    await converge(a, b, c);
  };
  const rowAt = async ({ dataContext }: SyncedStore) => {
    const { name, publicRole = None } = (await Groups(dataContext).get(group.dataContextId))!;
    return { name, publicRole };
  };

  // Ann's opening has to come first. If Bob's row simply fell with him, hers would stand again,
  // and both stores would read Team with Writer instead of Choir with None.
  await change(a, { publicRole: Writer });
  await change(b, { publicRole: None, name: 'Choir' });
  const own = (await membershipOf(b.dataContext, bob.userId))!;
  const farewell = { ...own, role: None, deleted: true };
  await GroupMembers(b.dataContext).signAndSave(farewell, { endsApprovals: true });
  await a.pullFrom(b);
  // b is left out from here on, so Ann's and Cat's stores must reach the result from what a has
  // pulled.
  for (let round = 0; round < 2; round++) await converge(a, c);
  for (const store of [a, c]) {
    assert.deepEqual(await rowAt(store), { name: 'Choir', publicRole: None });
  }
});
