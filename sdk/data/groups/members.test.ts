/*
 * Signs, changes and removes memberships through `GroupMembers` and checks what the table itself
 * decides: the key a role is granted to, the id of the row, its `decision`, and which of two rows
 * for one member stays. Most tests found a group first, whose founder signs what follows, and
 * switch signer only where the signature matters. A removal leaves a row behind, so later steps
 * can build on it. The last test calls the conflict rule directly with made-up rows and saves
 * nothing.
 */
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
import { writeResolvedUserKey } from '../users/users';
import { type GroupMember, GroupMembers, membershipOf } from './members';
import { hasLeft } from './membership';

const { None, Reader, Writer, Admin, Founder } = GroupMemberRole;

test("a grant is for the member's signed key unless another is named", async () => {
  const ann = await openPerson();
  const group = await foundGroup(ann);
  const members = GroupMembers(group);
  const bob = newIdentity();
  // No `publicKey` is given here on purpose: each save below either names one or leaves the table
  // to find it.
  const grant = { groupMemberId: newid(), groupId: group.dataContextId, userId: bob.userId };
  await assert.rejects(members.signAndSave({ ...grant, role: Writer }), {
    message: `No signed profile for user ${bob.userId} on this device: pass the member's publicKey`,
  });
  // Taking a role away needs no key, so the call that has just failed for Writer succeeds for
  // None, and the row names no key.
  assert.equal((await members.signAndSave({ ...grant, role: None })).publicKey, undefined);
  await members.signAndSave({ ...grant, role: Reader, publicKey: bob.keys.publicKey });
  const next = rotated(bob);
  // The order matters. A profile under Bob's id with unrelated keys must leave the grant on the
  // key it already had, and only then does the profile with his rotated key move the grant to the
  // new one.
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
  // The fresh id would make a second row for the same user if it were taken as given. The table
  // puts the existing id in its place, and the new role lands on the old row.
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
  // An id without a row is passed over in silence, so deleting does not depend on the member being
  // there.
  await GroupMembers(group).delete(newid());
  const removed = (await GroupMembers(group).get(granted.groupMemberId))!;
  assert.deepEqual([removed.deleted, removed.role], [true, None]);
  // Strictly later, not merely as late: with equal times nothing would tell which of the two rows
  // is the newer word.
  assert.ok(removed.signedAt! > granted.signedAt!);
  assert.equal(signedByKey(removed), ann.keys.publicKey);
});

test('a row tells what was decided and when, also once it is signed again', async () => {
  const group = await foundGroup(await openPerson());
  const members = GroupMembers(group);
  const bob = newIdentity('Bob');
  const invite = { id: 'x' };
  const row = await members.signAndSave(
    { ...signedMembership(group.dataContextId, bob, bob, Reader) },
    { invite },
  );
  const { at } = row.decision!;
  // `change` starts at 0 for the first decision and is 1 once the role is raised to Admin, while
  // `at` and `inviteId` stay those of the first. The raise also adds `leaderSince`, which is later
  // than `at`.
  assert.deepEqual(row.decision, { inviteId: 'x', change: 0, at });
  const raised = await members.signAndSave({ ...row, role: Admin });
  const { leaderSince } = raised.decision!;
  assert.deepEqual(raised.decision, { inviteId: 'x', change: 1, at, leaderSince });
  // Signing the same row again gives it a newer `signedAt` but decides nothing, so `change` stays
  // at 1 and no time within the decision moves.
  const again = await members.repeat(raised);
  assert.deepEqual(again.decision, raised.decision);
  assert.ok(again.signedAt! > raised.signedAt! && leaderSince! > at);
  const removal = await members.signAndSave({ ...again, role: None, deleted: true });
  // A removal opens a new decision: the invite and `leaderSince` are gone, `change` is back at 0
  // and `at` is its own.
  assert.deepEqual(removal.decision, { change: 0, at: removal.decision!.at });
  const { publicKey } = bob.keys;
  // The removal names no key to carry over, so the key is passed again here. Coming back counts as
  // a further decision, with a later `at` than the removal.
  const back = await members.signAndSave({ ...removal, publicKey, role: Writer, deleted: false });
  assert.ok(back.decision!.at > removal.decision!.at && removal.decision!.at > at);
});

test('a farewell names the key that has signed it, also once that has followed another, or it would pass for a removal by others', async () => {
  const ben = await openPerson('Ben');
  const group = await joinGroup(await foundGroup(await openPerson('Ann')), ben, Admin);
  const next = rotated(ben);
  await writeResolvedUserKey(group, next.user);
  // From here on rows are signed by the new key, while the membership dates from when Ben joined
  // with the earlier one. Spreading it into the farewell as it stands is what puts the two keys at
  // odds.
  signAs(next);
  const own = (await membershipOf(group, ben.userId))!;
  const farewell = { ...own, role: None, deleted: true };
  assert.ok(hasLeft(await GroupMembers(group).signAndSave(farewell)));
});

test("nobody can take the founder's role away, which counts whatever the row says", async () => {
  const ann = await openPerson();
  const members = GroupMembers(await foundGroup(ann));
  const [own] = await members.list();
  // Both ways of lowering the role, a new signed row and a deletion, must meet the same refusal.
  const asReader = members.signAndSave({ ...own!, role: Reader });
  await assert.rejects(asReader, /founder's role cannot change/);
  await assert.rejects(members.delete(own!), /founder's role cannot change/);
  assert.deepEqual(await members.validRoles(), [[ann.userId, Founder]]);
});

test('of two memberships in which two people say the same, the derived id stays, else the smaller', async () => {
  const members = GroupMembers((await openPerson()).personal);
  const derived = signedMembership(newid(), newIdentity(), newIdentity(), Writer);
  // Each twin gets a signature of its own, since two rows with the same signature are not
  // resolved, as the last of the differences below shows.
  const twin = (groupMemberId: string, changes?: Partial<GroupMember>) => ({
    ...derived,
    groupMemberId,
    signature: `${groupMemberId}:`,
    ...changes,
  });
  // The zeros sort before the other ids, yet `derived` still wins against them, so a derived id
  // goes before a smaller one. The explicit `deleted: false` must not count as a difference in
  // what is said.
  const [small, large] = [twin('0'.repeat(25), { deleted: false }), twin(idFromKey('large'))];
  for (const [winner, loser] of [
    [derived, small],
    [small, large],
  ] as const) {
    const resolution = { winner, loserId: loser.groupMemberId };
    assert.deepEqual(members.resolveUniqueConflict(winner, loser), resolution);
    // The answer may not depend on which row is passed first, or two devices could each keep a
    // different one.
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
  // The first case sets the row against itself. Each of the others differs from a resolvable twin
  // in one respect, which alone must be enough to leave the pair undecided.
  for (const other of [derived, ...differences.map((changes) => twin(newid(), changes))]) {
    assert.equal(members.resolveUniqueConflict(derived, other), undefined);
  }
});
