/*
 * Runs `inviteDirectly` for people who already hold a role in the group, are shut out of it, or
 * have let an earlier invite run out. The tests wrap the call in a local `invite` and read the
 * outcome from the error, the row's status or the role in the group. No invited person answers
 * here, so only the inviting side is covered.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { GroupMembers } from '../../sdk/data/groups/members';
import { setUserTrustLevel } from '../../sdk/data/users/trust-levels';
import { Users } from '../../sdk/data/users/users';
import { ASKED } from '../../sdk/orm/unasked';
import { GroupMemberRole, TrustLevel } from '../../sdk/system/levels';
import { inviteContextOf } from '../../test/support/invite-context';
import {
  addMember,
  foundGroup,
  joinGroup,
  newIdentity,
  openPerson,
  withSecretsOf,
} from '../../test/support/people';
import { inviteDirectly } from './direct-invite';
import { tidyInvites } from './upkeep';

const { Admin, None, Reader, Writer } = GroupMemberRole;

test('an Admin who invites whom another has let in is told so', async () => {
  const [ann, bob] = [await openPerson('Ann'), await openPerson('Bob')];
  const eve = newIdentity('Eve');
  const group = await foundGroup(ann, 'Choir');
  const grant = await addMember(group, eve, Writer);
  const bobs = await joinGroup(group, bob, Admin);
  // Ann's grant is put into Bob's copy of the group by hand. Bob has no invite row for Eve, so the
  // refusal must say "a member of" and not "invited to".
  await GroupMembers(bobs).save(grant);
  await Users(bob.personal).save({ ...eve.user });
  await setUserTrustLevel(eve.userId, TrustLevel.Known, bob.personal);
  const invite = () => {
    const terms = { groupId: group.dataContextId, userId: eve.userId, role: Reader };
    return inviteDirectly(inviteContextOf(bob), terms);
  };
  await assert.rejects(invite, /^Error: Eve is already a member of this group, as Writer$/);
});

test('whoever is shut out, and no contact, can be invited once they are removed, as the refusal says', async () => {
  const [ann, eve] = [await openPerson('Ann'), newIdentity('Eve')];
  const group = await foundGroup(ann);
  const shutOut = await addMember(group, eve, None);
  const invite = () => {
    const terms = { groupId: group.dataContextId, userId: eve.userId, role: Reader };
    return withSecretsOf(ann, () => inviteDirectly(inviteContextOf(ann), terms));
  };
  await assert.rejects(
    invite,
    /shut out of the group\. .* remove them there and invite them again/,
  );
  // Does what the refusal advised. The same call must then go through, though the test never saved
  // Eve as a contact.
  await GroupMembers(group).delete(shutOut.groupMemberId);
  assert.equal((await invite()).status, 'pending');
});

test('an invite that runs out takes no role from whom it may have let in, and can be sent again with another', async () => {
  const [ann, eve] = [await openPerson('Ann'), newIdentity('Eve')];
  const context = inviteContextOf(ann);
  const group = await foundGroup(ann);
  await Users(ann.personal).save({ ...eve.user });
  await setUserTrustLevel(eve.userId, TrustLevel.Known, ann.personal);
  const invite = (role: GroupMemberRole) =>
    inviteDirectly(context, { groupId: group.dataContextId, userId: eve.userId, role });
  const roleOfEve = () => GroupMembers(group).roleOf(eve.userId);

  const first = await invite(Admin);
  // With the same role and an invite that is not overdue, the earlier row comes back and no second
  // one is written.
  assert.equal((await invite(Admin)).inviteId, first.inviteId);
  // `isOverdue` counts the very moment of expiry, so a date of now is enough.
  await context.rows.change(first, { expiresAt: new Date() }, ASKED);
  await tidyInvites(context.rows);
  assert.equal((await context.rows.get(first.inviteId))?.status, 'expired');
  assert.equal(await roleOfEve(), Admin);
  // Before the expiry, asking for Reader would have been refused with "already invited to this
  // group, as Admin". Now the overdue row is revoked first, and a new one gives Reader.
  const next = await invite(Reader);
  assert.deepEqual([next.status, await roleOfEve()], ['pending', Reader]);
  assert.equal((await context.rows.get(first.inviteId))?.status, 'revoked');
});
