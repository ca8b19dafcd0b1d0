import assert from 'node:assert/strict';
import { test } from 'node:test';
import { foundGroup, joinGroup, openPerson } from '../../test/support/people';
import { GroupMemberRole } from '../system/levels';
import { newid } from '../util/ids';
import { GroupMembers } from './groups/members';
import { describeInviteRow, roleBeforeInvite } from './invite-standing';
import { inviteSchema } from './invites';

const { Reader, Writer } = GroupMemberRole;

test('an invite does not offer a member the role of a newcomer, unless they had been removed', async () => {
  const [ann, eve] = [await openPerson('Ann'), await openPerson('Eve')];
  const group = await foundGroup(ann, 'Choir');
  const { publicKey, publicBoxKey } = ann.keys;
  const invite = inviteSchema.parse({
    ...{ inviteId: newid(), direction: 'in', type: 'group', mode: 'direct', epoch: 0 },
    counterpart: { userId: ann.userId, publicKey, publicBoxKey, displayName: 'Ann' },
    ...{ groupId: group.dataContextId, groupName: 'Choir', role: Reader, expiresAt: new Date() },
  });
  const detail = async () =>
    describeInviteRow(invite, await roleBeforeInvite(eve.userContext, invite)).detail;
  assert.equal(await detail(), 'You would join as Reader.');
  await joinGroup(group, eve, Writer);
  assert.equal(await detail(), 'You are a member already, as Writer.');
  const members = GroupMembers(group);
  await members.delete((await members.findOne({ userId: eve.userId }))!);
  await joinGroup(group, eve, Reader);
  assert.equal(await detail(), 'You would join as Reader.');
});
