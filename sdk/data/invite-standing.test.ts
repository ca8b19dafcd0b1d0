/*
 * Follows one invite from Ann to Eve, for the role of Reader, while Eve's place in the group
 * changes, and checks the detail text after each change. The steps build on one another through
 * the grants and accepted invites they leave in the stores, so their order matters.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { addMember, foundGroup, joinGroup, openPerson } from '../../test/support/people';
import { GroupMemberRole } from '../system/levels';
import { newid } from '../util/ids';
import { GroupMembers } from './groups/members';
import { describeInviteRow, roleBeforeInvite } from './invite-standing';
import { Invites, inviteSchema } from './invites';

const { Admin, Reader, Writer } = GroupMemberRole;

test('an invite does not offer a member the role of a newcomer, unless it is what brings them back', async () => {
  const [ann, bob, eve] = [
    await openPerson('Ann'),
    await openPerson('Bob'),
    await openPerson('Eve'),
  ];
  const group = await foundGroup(ann, 'Choir');
  const bobs = await joinGroup(group, bob, Admin);
  const { publicKey, publicBoxKey } = ann.keys;
  // Parsed but not saved: the schema fills in the status 'pending' and the creation time, and the
  // same object is described at each step.
  const invite = inviteSchema.parse({
    ...{ inviteId: newid(), direction: 'in', type: 'group', mode: 'direct', epoch: 0 },
    counterpart: { userId: ann.userId, publicKey, publicBoxKey, displayName: 'Ann' },
    ...{ groupId: group.dataContextId, groupName: 'Choir', role: Reader, expiresAt: new Date() },
  });
  const detail = async () =>
    describeInviteRow(invite, await roleBeforeInvite(eve.userContext, invite)).detail;
  assert.equal(await detail(), 'You would join as Reader.');
  const joined = await joinGroup(bobs, eve, Writer);
  assert.equal(await detail(), 'You are a member already, as Writer.');
  // The grant is made in the given admin's store, then saved in Eve's own, which is the one that
  // the text is worked out from.
  const letInBy = async (admins: typeof group) => {
    await GroupMembers(joined).save(await addMember(admins, eve, Reader));
  };
  await letInBy(group); // as after the role that Bob had given ended with his own
  assert.equal(await detail(), 'You would join as Reader.');
  const invites = Invites(eve.personal);
  // The accepted copy has an id of its own, so it is a different invite from the one described,
  // though also from Ann.
  const { inviteId } = await invites.save({ ...invite, inviteId: newid(), status: 'accepted' });
  assert.equal(await detail(), 'You are a member already, as Reader.');
  await invites.delete(inviteId);
  const members = GroupMembers(bobs);
  // Bob removes Eve and then lets her in again, so she has a new grant and no accepted invite to
  // go with it.
  await members.delete((await members.findOne({ userId: eve.userId }))!);
  await letInBy(bobs);
  assert.equal(await detail(), 'You would join as Reader.');
  // A second ahead, so that the answer falls after the grant just made.
  const resolvedAt = new Date(Date.now() + 1000);
  const counterpart = { ...invite.counterpart!, userId: bob.userId, publicKey: bob.keys.publicKey };
  const answered = { inviteId: newid(), counterpart, resolvedAt, status: 'accepted' } as const;
  await invites.save({ ...invite, ...answered }); // both had invited her, and she has joined by the other invite
  assert.equal(await detail(), 'You are a member already, as Reader.');
});
