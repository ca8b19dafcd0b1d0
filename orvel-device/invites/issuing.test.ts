import assert from 'node:assert/strict';
import { test } from 'node:test';
import { GroupMembers } from '../../sdk/data/groups/members';
import { setUserTrustLevel } from '../../sdk/data/users/trust-levels';
import { Users } from '../../sdk/data/users/users';
import { GroupMemberRole, TrustLevel } from '../../sdk/system/levels';
import { inviteContextOf } from '../../test/support/invite-context';
import {
  addMember,
  foundGroup,
  joinGroup,
  newIdentity,
  openPerson,
} from '../../test/support/people';
import { inviteDirectly } from './issuing';

const { Admin, Reader, Writer } = GroupMemberRole;

test('an Admin who invites whom another has invited is told whether these have come', async () => {
  const [ann, bob] = [await openPerson('Ann'), await openPerson('Bob')];
  const eve = newIdentity('Eve');
  const { signature: _, ...unsigned } = eve.user;
  const group = await foundGroup(ann, 'Choir');
  const grant = await addMember(group, { ...eve, user: unsigned }, Writer);
  const bobs = await joinGroup(group, bob, Admin);
  await GroupMembers(bobs).save(grant);
  await Users(bob.personal).save({ ...eve.user });
  await setUserTrustLevel(eve.userId, TrustLevel.Known, bob.personal);
  const invite = () => {
    const terms = { groupId: group.dataContextId, userId: eve.userId, role: Reader };
    return inviteDirectly(inviteContextOf(bob), terms);
  };
  await assert.rejects(invite, /^Error: Eve is already invited to this group, as Writer$/);
  await Users(bobs).save({ ...eve.user }); // which her own device brings
  await assert.rejects(invite, /^Error: Eve is already a member of this group, as Writer$/);
});
