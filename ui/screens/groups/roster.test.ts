/*
 * Checks whom the roster lists, with which profile, role and order, and who counts as invited. The
 * tests found groups through the support helpers and write rows straight into the stores,
 * including states that would otherwise take several devices. Several wrap the reading in a small
 * function and call it before and after a change, so that each result comes from the stores as
 * they are then.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { Groups } from '../../../sdk/data/groups/groups';
import { GroupMembers } from '../../../sdk/data/groups/members';
import { Invites, inviteSchema } from '../../../sdk/data/invites';
import { Users, writeResolvedUserKey } from '../../../sdk/data/users/users';
import { GroupMemberRole } from '../../../sdk/system/levels';
import { newid } from '../../../sdk/util/ids';
import { damageStore } from '../../../test/support/database';
import {
  addMember,
  foundGroup,
  joinGroup,
  newIdentity,
  openPerson,
  signedMembership,
} from '../../../test/support/people';
import { readRoster } from './roster';

test("a member's profile comes from another group only under the key that has the role", async () => {
  const [me, member] = [await openPerson(), newIdentity('Bob')];
  const [group, other] = [await foundGroup(me), await foundGroup(me)];
  const { userId, keys } = member;
  const grant = { groupId: group.dataContextId, userId, publicKey: keys.publicKey };
  // Bob gets a row for his key but no profile in this group, so the roster has to look for one in
  // the user's other stores.
  await GroupMembers(group).signAndSave({
    ...grant,
    groupMemberId: newid(),
    role: GroupMemberRole.Writer,
  });
  // The role is checked along with the name, because taking in a profile with the wrong key would
  // end the role.
  const nameAndRole = async () => {
    const { entries } = await readRoster(group);
    const user = entries.find((entry) => entry.member.userId === userId)?.user;
    return [user?.name, await GroupMembers(group).roleOf(userId)];
  };
  // The profile has Bob's user ID but keys of its own. It does not fit the key in the row, so it
  // is not copied and the name stays undefined.
  await Users(other).save(newIdentity('Impostor', userId).user);
  assert.deepEqual(await nameAndRole(), [undefined, GroupMemberRole.Writer]);
  // Now the other group has the key that was let in, and the same lookup brings the name over.
  await writeResolvedUserKey(other, member.user);
  assert.deepEqual(await nameAndRole(), ['Bob', GroupMemberRole.Writer]);
});

test('a member is listed without the role that ended when whoever gave it was removed unheard', async () => {
  const [me, admin, friend] = [await openPerson(), await openPerson(), newIdentity('Cat')];
  const group = await foundGroup(me);
  // Two stores of one group: `group` is the founder's and `adminsCopy` the Admin's. Cat's role is
  // given in the latter, so her profile and row are put into the former by hand.
  const adminsCopy = await joinGroup(group, admin, GroupMemberRole.Admin);
  const grant = await addMember(adminsCopy, friend, GroupMemberRole.Writer);
  await Users(group).save({ ...friend.user });
  await GroupMembers(group).save(grant);
  const listedRole = async () => {
    const { entries } = await readRoster(group);
    return entries.find(({ member }) => member.userId === friend.userId)?.member.role;
  };
  assert.equal(await listedRole(), GroupMemberRole.Writer);

  // Cat's row is not touched and still says Writer. Her role ends because the Admin who gave it
  // has lost theirs, and the founder, who may edit, sees her with None.
  const removal = signedMembership(group.dataContextId, me, admin, GroupMemberRole.None, {
    deleted: true,
  });
  for (const copy of [group, adminsCopy]) await GroupMembers(copy).save(removal);
  assert.equal(await listedRole(), GroupMemberRole.None);

  // Others than Admins would take them for shut out.
  const { entries } = await readRoster(adminsCopy);
  // In this store the reader is the removed Admin. Their own row is deleted, and Cat's is held
  // back from somebody who is no longer an Admin, which leaves the founder.
  assert.deepEqual(
    entries.map(({ member }) => member.userId),
    [me.userId],
  );
});

test('a founder who lost their key and was let in again is listed with the role they have now', async () => {
  const [ann, bob] = [await openPerson(), await openPerson()];
  const group = await joinGroup(await foundGroup(ann), bob, GroupMemberRole.Admin);
  const copy = (await Groups(bob.personal).get(group.dataContextId))!;
  // Bob's own copy of the group keeps the key that Ann founded it with, so her new key below is
  // not the founder's.
  await Groups(bob.personal).save({ ...copy, founderKey: ann.keys.publicKey });
  const { user } = newIdentity('Ann', ann.userId);
  await writeResolvedUserKey(bob.personal, user); // as once the anchors have confirmed it
  const own = (await GroupMembers(group).findOne({ userId: ann.userId }))!;
  const { publicKey } = user;
  // Bob, as an Admin, signs Ann's row for her new key. The roster must show the Writer of this
  // row, not the founder's role that went with the old key.
  await GroupMembers(group).signAndSave({ ...own, publicKey, role: GroupMemberRole.Writer });
  const { entries } = await readRoster(group);
  const listed = entries.find(({ member }) => member.userId === ann.userId);
  assert.equal(listed?.member.role, GroupMemberRole.Writer);
});

test('members are listed also while the store of another group is damaged', async () => {
  const me = await openPerson('Ann');
  const [group, other] = [await foundGroup(me), await foundGroup(me)];
  await addMember(group, newIdentity('Bob'), GroupMemberRole.Reader);
  // The roster may search the user's other stores for profiles and trust. One that cannot be read
  // must not keep this group's members from being listed.
  damageStore(me, other.dataContextId);
  const { entries } = await readRoster(group);
  const names = entries.map(({ user }) => user?.name);
  assert.deepEqual(names, ['Ann', 'Bob']);
});

test('members are listed by name', async () => {
  const group = await foundGroup(await openPerson('Cat'));
  // The names are added out of order, and "dan" is in lower case: comparing by character codes
  // would put it last, after "Eve". The founder, Cat, is sorted in like the others.
  for (const name of ['dan', 'Bob', 'Eve', 'Ann']) {
    await addMember(group, newIdentity(name), GroupMemberRole.Reader);
  }
  const { entries } = await readRoster(group);
  const names = entries.map(({ user }) => user?.name);
  assert.deepEqual(names, ['Ann', 'Bob', 'Cat', 'dan', 'Eve']);
});

test('whoever was let in is listed as invited until they have come, and those who come back until they accept', async () => {
  const [me, eve] = [await openPerson(), newIdentity('Eve')];
  const group = await foundGroup(me);
  // Without its signature the profile stands for one that whoever invited Eve has put in. A role
  // together with an unsigned profile is what makes her count as invited.
  const { signature: _, ...unsigned } = eve.user;
  await addMember(group, { ...eve, user: unsigned }, GroupMemberRole.Writer);
  const invited = async () => {
    const { entries } = await readRoster(group);
    // Gives the names of those invited and drops the others, since flatMap adds nothing for an
    // empty array.
    return entries.flatMap(({ user, isInvited }) => (isInvited ? user?.name : []));
  };
  assert.deepEqual(await invited(), ['Eve']);
  await Users(group).save({ ...eve.user }); // which their own device brings
  assert.deepEqual(await invited(), []);
  const { publicKey, publicBoxKey } = eve.keys;
  const invite = inviteSchema.parse({
    ...{ inviteId: newid(), direction: 'out', type: 'group', mode: 'direct', epoch: 0 },
    counterpart: { userId: eve.userId, publicKey, publicBoxKey },
    ...{ groupId: group.dataContextId, expiresAt: new Date() },
  });
  // Eve's profile is signed by now, so this outgoing invite is what makes her count as invited
  // again. That also takes a member row signed with the user's own key, which she has from being
  // added above.
  await Invites(me.personal).save(invite);
  assert.deepEqual(await invited(), ['Eve']);
});
