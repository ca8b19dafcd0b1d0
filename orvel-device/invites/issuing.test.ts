/*
 * Checks what `inviteDirectly` answers when the invited person already has a row in the group: one
 * granted by another member, one removed and signed again, and one with role None. Each test
 * records the invited person as a Known contact in the inviter's personal store and puts the
 * membership in place. The `invite` closures read the stores anew at each call, so the same
 * request can be repeated after the state has changed.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { Devices } from '../../sdk/data/devices/devices';
import { GroupMembers, membershipOf } from '../../sdk/data/groups/members';
import { setUserTrustLevel } from '../../sdk/data/users/trust-levels';
import { Users } from '../../sdk/data/users/users';
import { GroupMemberRole, TrustLevel } from '../../sdk/system/levels';
import { openGroupStore } from '../../test/support/group-store';
import { inviteContextOf } from '../../test/support/invite-context';
import {
  addMember,
  foundGroup,
  joinGroup,
  newIdentity,
  openPerson,
  withSecretsOf,
} from '../../test/support/people';
import { converge } from '../../test/support/synced-stores';
import { inviteDirectly } from './issuing';

const { Admin, None, Reader, Writer } = GroupMemberRole;

test('an Admin who invites whom another has invited is told whether these have come', async () => {
  const [ann, bob] = [await openPerson('Ann'), await openPerson('Bob')];
  const eve = newIdentity('Eve');
  // The grant gets Eve's profile without her signature, so nothing in the group yet comes from her
  // own hand.
  const { signature: _, ...unsigned } = eve.user;
  const group = await foundGroup(ann, 'Choir');
  const grant = await addMember(group, { ...eve, user: unsigned }, Writer);
  const bobs = await joinGroup(group, bob, Admin);
  await GroupMembers(bobs).save(grant);
  await Users(bob.personal).save({ ...eve.user });
  await setUserTrustLevel(eve.userId, TrustLevel.Known, bob.personal);
  const invite = () => {
    // Reader on purpose, while the grant says Writer: the expected refusals name the role held,
    // not the one asked for.
    const terms = { groupId: group.dataContextId, userId: eve.userId, role: Reader };
    return inviteDirectly(inviteContextOf(bob), terms);
  };
  await assert.rejects(invite, /^Error: Eve is already invited to this group, as Writer$/);
  await Users(bobs).save({ ...eve.user }); // which her own device brings
  await assert.rejects(
    invite,
    /^Error: Eve is already a member of this group, as Writer\. If they have lost it, send them a link\.$/,
  );
});

test('a member whom the user has let in again in the list of members cannot be invited once they are back', async () => {
  const [ann, dan] = [await openPerson('Ann'), await openPerson('Dan')];
  const group = await foundGroup(ann);
  const groupId = group.dataContextId;
  await joinGroup(group, dan, Writer);
  const [a, d] = [await openGroupStore(ann, groupId), await openGroupStore(dan, groupId)];
  await Users(d.dataContext).save({ ...dan.user });
  await Users(ann.personal).save({ ...dan.user });
  await setUserTrustLevel(dan.userId, TrustLevel.Known, ann.personal);
  const now = new Date();
  const seen = { firstSeen: now, lastSeen: now, trustLevel: TrustLevel.Known };
  // Ties Dan's device to his user id in Ann's personal store, which is where `wasReadFromSince`
  // looks up whose checkpoints to compare.
  await Devices(ann.personal).save({ deviceId: d.deviceId, userId: dan.userId, ...seen });
  await converge(a, d);
  const grant = (await membershipOf(group, dan.userId))!;
  await GroupMembers(group).delete(grant.groupMemberId);
  // The same membership is signed afresh, without the old signature and time, so the new grant is
  // later than the removal and has no invite row behind it.
  const { signature: _, signedAt: _earlier, ...role } = grant;
  await GroupMembers(group).signAndSave(role);
  const invite = () => {
    const terms = { groupId, userId: dan.userId, role: Reader };
    return withSecretsOf(ann, () => inviteDirectly(inviteContextOf(ann), terms));
  };
  // The stores converge once more, so that the removal and the new grant have reached Dan before
  // Ann invites him.
  await converge(a, d);
  await assert.rejects(
    invite,
    /^Error: Dan is already a member of this group, as Writer\. If they have lost it, send them a link\.$/,
  );
});

test('whoever is shut out can be invited once they are removed, as the refusal says', async () => {
  const [ann, eve] = [await openPerson('Ann'), newIdentity('Eve')];
  const group = await foundGroup(ann);
  await Users(ann.personal).save({ ...eve.user });
  await setUserTrustLevel(eve.userId, TrustLevel.Known, ann.personal);
  const shutOut = await addMember(group, eve, None);
  const invite = () => {
    const terms = { groupId: group.dataContextId, userId: eve.userId, role: Reader };
    return withSecretsOf(ann, () => inviteDirectly(inviteContextOf(ann), terms));
  };
  await assert.rejects(
    invite,
    /shut out of the group\. .* remove them there and invite them again/,
  );
  // Deleting the membership, not changing its role, clears the way: the same call as above then
  // gives a pending invite.
  await GroupMembers(group).delete(shutOut.groupMemberId);
  assert.equal((await invite()).status, 'pending');
});
