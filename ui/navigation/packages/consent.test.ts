/*
 * Checks who is asked before a group's screens may run, and what counts as the answer. People with
 * separate contexts found and join groups, so the same group is seen once by its founder and once
 * by a member.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { GroupMembers } from '../../../sdk/data/groups/members';
import { PERSISTENT_VAR_SCOPES } from '../../../sdk/data/settings/names';
import { PersistentVars } from '../../../sdk/data/settings/persistent-vars-table';
import { createIsolatedPackagePersistentVarGateway } from '../../../sdk/package-runtime/gateways/variable-gateways';
import { GroupMemberRole } from '../../../sdk/system/levels';
import { newid } from '../../../sdk/util/ids';
import { foundGroup, joinGroup, openPerson, signedMembership } from '../../../test/support/people';
import { consentToApps, mayRunScreens } from './consent';

test("only the user agrees to a group's screens: no member does by a setting, and no package by a variable", async () => {
  const [eve, ann] = [await openPerson('Eve'), await openPerson('Ann')];
  const [trap, other] = [await foundGroup(eve), await foundGroup(eve)];
  const [joined, joinedOther] = [
    await joinGroup(trap, ann, GroupMemberRole.Writer),
    await joinGroup(other, ann, GroupMemberRole.Writer),
  ];
  // The answers come in the order personal store, first group, second group.
  const ask = () => Promise.all([ann.personal, joined, joinedOther].map(mayRunScreens));
  assert.deepEqual(await ask(), [true, false, false]);
  assert.equal(await mayRunScreens(trap), true); // whoever chooses the apps is not asked

  const gateway = createIsolatedPackagePersistentVarGateway(joined);
  // Tries the variable's plain name and the name with the group's id, first as a group setting and
  // then as a package's variable in each scope.
  for (const name of ['consentToApps', `consentToApps_${trap.dataContextId}`]) {
    await PersistentVars(joined).save({
      persistentVarId: '',
      name,
      scope: 'group',
      value: { value: true },
    });
    for (const scope of PERSISTENT_VAR_SCOPES)
      await gateway.set({ packageId: newid(), scope, name }, true);
  }
  assert.deepEqual(await ask(), [true, false, false]);

  // Agreeing to one group leaves the other unanswered.
  consentToApps(joined)(true);
  assert.deepEqual(await ask(), [true, true, false]);
});

test('who has chosen the apps is not asked about them after a change to a lower role', async () => {
  const [ann, bob] = [await openPerson('Ann'), await openPerson('Bob')];
  const group = await foundGroup(ann);
  const joined = await joinGroup(group, bob, GroupMemberRole.Admin);
  const setRole = async (role: GroupMemberRole) => {
    const member = signedMembership(group.dataContextId, ann, bob, role);
    await GroupMembers(joined).save(member);
    // Makes sure that the lower role has arrived, or the last assertion could pass by the Admin
    // role alone.
    assert.equal(await GroupMembers(joined).roleOf(bob.userId), role);
  };
  // This call also matters for its effect: as Bob is still an Admin, it stores his consent, which
  // is what lets the check pass once he is a Writer.
  assert.equal(await mayRunScreens(joined), true);
  await setRole(GroupMemberRole.Writer);
  assert.equal(await mayRunScreens(joined), true);
});
