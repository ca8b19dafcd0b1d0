/*
 * Tests how a group's rows reach somebody whose own store of the group is empty or out of date.
 * The first test makes a share and checks its form, the second seeds a newcomer's store with good
 * and bad rows, and the third seeds the store of a member who already has later decisions. Each
 * test sets up its own people and group, so they don't depend on each other. The results are read
 * back through access levels, roles and stored rows.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  addMember,
  foundGroup,
  newIdentity,
  openPerson,
  signedMembership,
} from '../../../test/support/people';
import { addSignatureToObject } from '../../crypto/signatures';
import { GroupMemberRole } from '../../system/levels';
import { newid } from '../../util/ids';
import { getUserAccessLevel } from '../authority/authority';
import { Users } from '../users/users';
import { Groups } from './groups';
import { GroupMembers } from './members';
import { generateGroupShare, seedGroupContextFromShare, validateGroupShare } from './share';

const { None, Reader, Writer, Admin, Owner } = GroupMemberRole;

test('a share holds the five Admins with the highest ids', async () => {
  const ann = await openPerson();
  const group = await foundGroup(ann);
  // With the founder that makes seven who lead. One is removed below, which leaves six, so the
  // limit of five still cuts one off.
  for (let count = 0; count < 6; count++) await addMember(group, newIdentity(), Admin);
  const admins = await GroupMembers(group).list({}, { sortBy: ['-groupMemberId'] });
  const highest = admins.findIndex(({ userId }) => userId !== ann.userId); // the founder must stay
  // At index 0 or 1, this one would be among the five if deleted rows were not left out. The
  // splice also takes it from the list that the share is compared with.
  const [removed] = admins.splice(highest, 1);
  await GroupMembers(group).signAndSave({ ...removed!, deleted: true });
  const writer = await addMember(group, newIdentity(), Writer);

  const share = await generateGroupShare(group.dataContextId, ann.userContext);
  assert.deepEqual(share.groupMembers, admins.slice(0, 5));
  assert.ok(validateGroupShare(share));
  // The last of these has the right shape but a Writer's role, which is below the minimum of
  // Admin.
  for (const wrong of [
    null,
    'text',
    { group: share.group },
    { ...share, groupMembers: [writer] },
  ]) {
    assert.equal(validateGroupShare(wrong), false);
  }
  await assert.rejects(generateGroupShare(newid(), ann.userContext), /Group not found/);
});

test('seeding fills gaps, counts at once, and replaces nothing but an older group row', async () => {
  const [ann, bob] = [await openPerson(), await openPerson()];
  const { dataContextId: groupId } = await foundGroup(ann);
  const share = await generateGroupShare(groupId, ann.userContext);
  const store = bob.userContext.getDataContext(groupId);
  await Groups(bob.personal).save(share.group);
  await Users(store).save(ann.user);
  // Asked before the seeding on purpose: if this answer were kept, the check for Reader below
  // would fail.
  assert.equal(await getUserAccessLevel(store, bob.userId), None);

  const own = signedMembership(groupId, ann, bob, Reader);
  const former = newIdentity();
  // In order: a removal, a second id for Bob, Bob's id for somebody else, a row of another group,
  // and a date an hour ahead. The second and third clash only with a row that is already there, so
  // `own` has to be seeded first.
  const unwanted = [
    signedMembership(groupId, former, former, None, { deleted: true }), // would let in whomever they sign for
    signedMembership(groupId, ann, bob, Owner, { groupMemberId: newid() }),
    signedMembership(groupId, ann, newIdentity(), Owner, { groupMemberId: own.groupMemberId }),
    signedMembership(newid(), ann, newIdentity(), Owner),
    signedMembership(groupId, ann, bob, Writer, { signedAt: Date.now() + 3_600_000 }),
  ];
  const heardOf = new Set<string>();
  const changes = GroupMembers(store).dataChanged.subscribe(({ dataObject }) => {
    heardOf.add(dataObject.userId);
  });
  await seedGroupContextFromShare(bob.userContext, share, [own, ...unwanted]);
  changes.unsubscribe();
  assert.deepEqual(heardOf, new Set([ann.userId, bob.userId])); // as a window has to, which keeps who counts
  assert.equal(await getUserAccessLevel(store, bob.userId), Reader);
  // Ann's row from the share and Bob's own, with nothing added by the five others.
  assert.equal(await GroupMembers(store).count(), 2);

  // Signs the shared group row again under another name and date, seeds it without members, and
  // returns the name that is stored then.
  const nameAfterSeeding = async (name: string, laterMs: number, signer = ann) => {
    const row = { ...share.group, name, signedAt: share.group.signedAt! + laterMs };
    const group = addSignatureToObject(row, signer.keys.secretKey);
    await seedGroupContextFromShare(bob.userContext, { group, groupMembers: [] });
    return (await Groups(store).get(groupId))?.name;
  };
  // An equal date is not a later one, so the stored row stays.
  assert.equal(await nameAfterSeeding('Same time', 0), 'Group');
  assert.equal(await nameAfterSeeding('By a Reader', 2, bob), 'Group');
  // Only 1 ms later than the stored row, while Bob's was 2 ms later. It would lose if his refused
  // row had left its date behind.
  assert.equal(await nameAfterSeeding('Later', 1), 'Later');
});

test('an invite brings nobody back into a group that the user is in, though whoever removed them has left', async () => {
  const ann = await openPerson('Ann');
  const group = await foundGroup(ann);
  const { dataContextId: groupId } = group;
  const [ben, gus] = [newIdentity('Ben'), newIdentity('Gus')];
  const grants = [await addMember(group, ben, Admin), await addMember(group, gus, Writer)];
  const before = (await Groups(group).get(groupId))!;
  // The 10 ms put the removals and the new name after the grants and the old group row, whatever
  // the speed of the test.
  const end = { deleted: true, signedAt: Date.now() + 10 };
  const renamed = { ...before, name: 'Renamed', signedAt: end.signedAt };
  await Groups(group).save(addSignatureToObject(renamed, ben.keys.secretKey));
  const members = GroupMembers(group);
  // Gus goes first, while Ben is still an Admin. Ben then signs his own removal.
  for (const member of [gus, ben]) {
    await members.save(signedMembership(groupId, ben, member, None, end));
  }

  // Ann has a role and a row of her own, so her stored rows are compared by date even though Ben,
  // who signed them, no longer counts.
  await seedGroupContextFromShare(ann.userContext, { group: before, groupMembers: grants });
  for (const { userId } of [ben, gus]) assert.equal(await members.roleOf(userId), None);
  assert.equal((await Groups(group).get(groupId))?.name, 'Renamed');
});
