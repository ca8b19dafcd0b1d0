import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  addMember,
  foundGroup,
  joinGroup,
  newIdentity,
  openPerson,
  rotated,
  signAs,
  signedMembership,
} from '../../../test/support/people';
import { signedByKey } from '../../crypto/signatures';
import { GroupMemberRole } from '../../system/levels';
import { idFromKey, newid } from '../../util/ids';
import { authorityOf } from '../authority/authority';
import { Users, writeResolvedUserKey } from '../users/users';
import { type GroupMember, GroupMembers, membershipOf } from './members';
import { hasLeft, isBackUnheard } from './membership';
import { MembershipHistory } from './membership-history';

const { None, Reader, Writer, Admin, Founder } = GroupMemberRole;

test("a grant is for the member's signed key unless another is named", async () => {
  const ann = await openPerson();
  const group = await foundGroup(ann);
  const members = GroupMembers(group);
  const bob = newIdentity();
  const grant = { groupMemberId: newid(), groupId: group.dataContextId, userId: bob.userId };
  await assert.rejects(members.signAndSave({ ...grant, role: Writer }), {
    message: `No signed profile for user ${bob.userId} on this device: pass the member's publicKey`,
  });
  assert.equal((await members.signAndSave({ ...grant, role: None })).publicKey, undefined);
  await members.signAndSave({ ...grant, role: Reader, publicKey: bob.keys.publicKey });
  const next = rotated(bob);
  for (const [{ user }, publicKey] of [
    [newIdentity('Impostor', bob.userId), bob.keys.publicKey],
    [next, next.keys.publicKey],
  ] as const) {
    await writeResolvedUserKey(group, user);
    assert.equal((await members.signAndSave({ ...grant, role: Writer })).publicKey, publicKey);
  }

  const personal = signedMembership(ann.userId, ann, bob, Writer);
  await assert.rejects(GroupMembers(ann.personal).save(personal), {
    message: 'Group members cannot be added to personal user contexts',
  });
});

test('a member keeps their one row, whatever id a caller names', async () => {
  const group = await foundGroup(await openPerson());
  const granted = await addMember(group, newIdentity(), Writer);
  const again = { ...granted, groupMemberId: newid(), role: Reader };
  const { groupMemberId } = await GroupMembers(group).signAndSave(again);
  assert.equal(groupMemberId, granted.groupMemberId);
  assert.equal(await GroupMembers(group).roleOf(granted.userId), Reader);
});

test('a removal is a later signed row', async () => {
  const ann = await openPerson();
  const group = await foundGroup(ann);
  const granted = await addMember(group, newIdentity(), Writer);
  await GroupMembers(group).delete(granted.groupMemberId);
  await GroupMembers(group).delete(newid());
  const removed = (await GroupMembers(group).get(granted.groupMemberId))!;
  assert.deepEqual([removed.deleted, removed.role], [true, None]);
  assert.ok(removed.signedAt! > granted.signedAt!);
  assert.equal(signedByKey(removed), ann.keys.publicKey);
});

test('a new role brings back nobody who was removed before it, and a new Admin comes after the others', async () => {
  const ann = await openPerson();
  const group = await foundGroup(ann);
  const members = GroupMembers(group);
  const [ben, cleo] = [newIdentity('Ben'), newIdentity('Cleo')];
  const roleOfCleo = (role: GroupMemberRole, ageMs: number) =>
    signedMembership(group.dataContextId, ann, cleo, role, { signedAt: Date.now() - ageMs });
  await Users(group).save({ ...cleo.user });
  const granted = await members.save(roleOfCleo(Writer, 60_000));
  await members.signAndSave({ ...granted, role: Reader });
  await members.save(roleOfCleo(None, 30_000)); // it arrives only now
  assert.equal(await members.roleOf(cleo.userId), None);
  const letInAgain = await members.signAndSave({ ...granted, role: Writer });
  assert.deepEqual([await members.roleOf(cleo.userId), letInAgain.deleted], [Writer, false]);

  const { signedAt = 0 } = await addMember(group, ben, Admin);
  assert.ok((await members.signAndSave({ ...letInAgain, role: Admin })).signedAt! > signedAt);
});

test('no Admin is made in the future, whatever date another has given what a link gives', async () => {
  const ann = await openPerson();
  const group = await foundGroup(ann);
  const [cleo, zoe] = [newIdentity('Cleo'), newIdentity('Zoe')];
  const granted = await addMember(group, cleo, Writer);
  const signedAt = Date.UTC(2025, 11, 31); // 1.75e12 ms later is the year 2081
  await GroupMembers(group).save(
    signedMembership(group.dataContextId, ann, zoe, Admin, { signedAt }),
  );
  const raised = await GroupMembers(group).signAndSave({ ...granted, role: Admin });
  assert.ok(raised.signedAt! < Date.now() + 60_000);
});

test('to let in a new key of a member is no new role, but a decision of now', async () => {
  const ann = await openPerson();
  const group = await foundGroup(ann);
  const dan = newIdentity('Dan');
  const signedAt = Date.now() - 60_000;
  const grant = signedMembership(group.dataContextId, ann, dan, Writer, { signedAt });
  const { groupMemberId, groupId, userId } = await GroupMembers(group).save(grant);
  const { publicKey } = newIdentity('Dan', userId).keys;
  const recovered = { groupMemberId, groupId, userId, publicKey, role: Reader };
  const letIn = await GroupMembers(group).signAndSave(recovered);
  assert.ok(letIn.signedAt! > signedAt + 30_000);
});

test('whoever is let in again has a new grant, however soon after their removal', async (t) => {
  const ann = await openPerson();
  const group = await foundGroup(ann);
  const [dan, startedAt] = [newIdentity('Dan'), Date.now()];
  await addMember(group, dan, Writer);
  let now = startedAt;
  t.mock.method(Date, 'now', () => now);
  for (const afterMs of [1, 50, 500, 1000, 2990]) {
    now += 60_000;
    const removal = await addMember(group, dan, None);
    now += afterMs;
    const versions = [removal, await addMember(group, dan, Writer)];
    const { words } = new MembershipHistory(versions, { authority: await authorityOf(group) });
    assert.equal(words[1]?.meaning, 'grant', `${afterMs} ms after`);
  }
});

test('a farewell names the key that has signed it, also once that has followed another, or it would pass for a removal by others', async () => {
  const ben = await openPerson('Ben');
  const group = await joinGroup(await foundGroup(await openPerson('Ann')), ben, Admin);
  const next = rotated(ben);
  await writeResolvedUserKey(group, next.user);
  signAs(next);
  const own = (await membershipOf(group, ben.userId))!;
  const farewell = { ...own, role: None, deleted: true };
  assert.ok(hasLeft(await GroupMembers(group).signAndSave(farewell, { endsApprovals: true })));
});

test('whoever is let in soon after an Admin was made has a grant of now, also where their removal is yet unheard', async (t) => {
  const ann = await openPerson();
  const group = await foundGroup(ann);
  let now = Date.now() + 60_000;
  t.mock.method(Date, 'now', () => now);
  const { signedAt = 0 } = await addMember(group, newIdentity('Cleo'), Admin);
  for (const afterMs of [1000, 2990, 5004]) {
    now = signedAt + afterMs;
    const grant = await addMember(group, newIdentity('Dan'), Writer);
    const removal = { ...grant, deleted: true, role: None, signedAt: signedAt + 500 };
    const signingKey = signedByKey(grant)!;
    const counted = [removal, grant].map((version) => ({ ...version, signingKey }));
    assert.equal(isBackUnheard(counted, [signedAt]), false, `${afterMs} ms after`);
  }
});

test("nobody can take the founder's role away, which counts whatever the row says", async () => {
  const ann = await openPerson();
  const members = GroupMembers(await foundGroup(ann));
  const [own] = await members.list();
  const asReader = members.signAndSave({ ...own!, role: Reader });
  await assert.rejects(asReader, /founder's role cannot change/);
  await assert.rejects(members.delete(own!), /founder's role cannot change/);
  assert.deepEqual(await members.countedRoles(), [[ann.userId, Founder]]);
});

test('of two memberships in which two people say the same, the derived id stays, else the smaller', async () => {
  const members = GroupMembers((await openPerson()).personal);
  const derived = signedMembership(newid(), newIdentity(), newIdentity(), Writer);
  const twin = (groupMemberId: string, changes?: Partial<GroupMember>) => ({
    ...derived,
    groupMemberId,
    signature: `${groupMemberId}:`,
    ...changes,
  });
  const [small, large] = [twin('0'.repeat(25), { deleted: false }), twin(idFromKey('large'))];
  for (const [winner, loser] of [
    [derived, small],
    [small, large],
  ] as const) {
    const resolution = { winner, loserId: loser.groupMemberId };
    assert.deepEqual(members.resolveUniqueConflict(winner, loser), resolution);
    assert.deepEqual(members.resolveUniqueConflict(loser, winner), resolution);
  }
  const { signature } = derived;
  const differences = [
    { role: Reader },
    { publicKey: 'k' },
    { deleted: true },
    { userId: 'u' },
    { signature },
  ];
  for (const other of [derived, ...differences.map((changes) => twin(newid(), changes))]) {
    assert.equal(members.resolveUniqueConflict(derived, other), undefined);
  }
});

test('a removal ends a grant from a clock ahead, also where others change that who have yet to hear', async () => {
  const ann = await openPerson();
  const group = await foundGroup(ann);
  const members = GroupMembers(group);
  const signedAt = Date.now() + 180_000;
  const grant = signedMembership(group.dataContextId, ann, newIdentity(), Writer, { signedAt });
  const { groupMemberId } = await members.save(grant);
  await members.delete(groupMemberId);
  const changedAt = signedAt + 1000; // by somebody who goes by the same clock
  assert.ok((await members.get(groupMemberId))!.signedAt! > changedAt);
});

test('another role follows a grant from a clock ahead as it does any other, and seems to be signed by no program', async () => {
  const ann = await openPerson();
  const group = await foundGroup(ann);
  const signedAt = Date.now() + 120_000;
  const grant = signedMembership(group.dataContextId, ann, newIdentity(), Writer, { signedAt });
  const members = GroupMembers(group);
  const changed = await members.signAndSave({ ...(await members.save(grant)), role: Reader });
  assert.equal(changed.signedAt, signedAt + 1000);
});
