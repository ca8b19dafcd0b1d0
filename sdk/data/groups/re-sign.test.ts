/*
 * Checks that rows signed with a replaced key can be signed again without reviving a removed
 * member, handing a role to another key or changing what a row says. A shared setup leaves Ann
 * with a new key while the group's rows still carry signatures by her old one. Tests then either
 * pass the new secret key along or first switch the signers to it with signAs. The reports of
 * counts and refusals are held against the roles and rows found in the store afterwards.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { eventually } from '../../../test/support/eventually';
import { packageRow, packageVersionRow } from '../../../test/support/package-rows';
import {
  addMember,
  foundGroup,
  type Identity,
  joinGroup,
  newIdentity,
  openPerson,
  rotated,
  signAs,
  signedMembership,
} from '../../../test/support/people';
import { votesDefinition, votesTable } from '../../../test/support/signed-table';
import { signedByKey } from '../../crypto/signatures';
import type { Field } from '../../orm/types';
import { GroupMemberRole } from '../../system/levels';
import { getFullTableName } from '../../util/full-table-name';
import { newid } from '../../util/ids';
import { getGroupAuthority, getUserAccessLevel } from '../authority/authority';
import { Packages } from '../packages/packages';
import { PackageVersions } from '../packages/versions';
import { TableDefinitions } from '../table-definitions';
import { Users, writeResolvedUserKey } from '../users/users';
import { Groups } from './groups';
import { GroupMembers, membershipFilter } from './members';
import { resignGroupAuthority, resignSignedPackageRows } from './re-sign';
import { versionsSourceOf } from './versions-source';

const { None, Writer, Admin } = GroupMemberRole;

/**
 * Ann's new user row goes into both her personal store and the group, but nothing is signed again
 * yet. The returned keys select rows by her old public key and sign with the new secret key, so
 * they work without signAs.
 */
async function groupAfterRotation() {
  const [ann, bob] = [await openPerson('Ann'), newIdentity('Bob')];
  const group = await foundGroup(ann);
  const membership = await addMember(group, bob, Writer);
  await Packages(group).signAndSave(packageRow());
  await PackageVersions(group).signAndSave(packageVersionRow());
  const votes = votesTable(group);
  await votes.save({ voter: ann.userId, poll: 'p' });
  const next = rotated(ann);
  for (const store of [ann.personal, group]) await Users(store).save({ ...next.user });
  const keys = { signedByKey: ann.keys.publicKey, secretKey: next.keys.secretKey };
  return { ann, bob, group, membership, votes, next, keys };
}

/**
 * The two memberships are Ann's own and Bob's. Votes are missing here because resignGroupAuthority
 * leaves package tables to resignSignedPackageRows.
 */
const ALL = { Groups: 1, GroupMembers: 2, Packages: 1, PackageVersions: 1 };

test('after a key change, re-signing with the new key makes the group count again', async () => {
  const { ann, bob, group, keys, membership } = await groupAfterRotation();
  // Bob's membership still bears the old key's signature, which no longer counts for Ann, so his
  // role is gone until the row is signed again.
  assert.equal(await getUserAccessLevel(group, bob.userId), None);
  assert.deepEqual(await resignGroupAuthority(group, keys), { resigned: ALL, refused: [] });
  // A row signed at 1000 comes back as 1001, not as now, and so stays below a removal signed at
  // 1500.
  const { signedAt } = (await GroupMembers(group).get(membership.groupMemberId))!;
  assert.equal(signedAt, membership.signedAt! + 1, 'a later removal, unseen here, would be undone');
  assert.equal(await getUserAccessLevel(group, bob.userId), Writer);
  assert.ok((await getGroupAuthority(ann.userContext, group.dataContextId)).group);

  const none = { Groups: 0, GroupMembers: 0, Packages: 0, PackageVersions: 0 };
  // No row is left under the old key, so signedByKey skips them all. The zeros appear because each
  // table's count is set before its rows are tried.
  assert.deepEqual(await resignGroupAuthority(group, keys), { resigned: none, refused: [] });
  await assert.rejects(resignGroupAuthority(ann.personal), /needs a group context/);
  await assert.rejects(Groups(ann.personal).resignAuthority(), /from its own context/);
});

test("the host's signers grant again for each member's current key", async () => {
  const { ann, group, next } = await groupAfterRotation();
  // Without a secretKey the host's signers do the work, so they must have the new key first.
  // Memberships then go through repeat, which also puts in the member's current public key.
  signAs(next);
  assert.deepEqual(await Groups(group).resignAuthority(), { resigned: ALL, refused: [] });
  const own = membershipFilter({ groupId: group.dataContextId, userId: ann.userId });
  assert.equal((await GroupMembers(group).findOne(own))?.publicKey, next.keys.publicKey);
});

test("signing again gives nobody's role to a key that others have put in under their id", async () => {
  const [ann, bob] = [await openPerson('Ann'), newIdentity('Bob')];
  const group = await foundGroup(ann);
  const { groupMemberId } = await addMember(group, bob, Writer);
  // A second key pair under Bob's id. Since repeat prefers the key that the group's authority
  // knows for a member, this one must not get in there.
  const planted = newIdentity('Bob', bob.userId).user;
  await writeResolvedUserKey(group, planted);
  await Groups(group).resignAuthority();
  assert.equal((await GroupMembers(group).get(groupMemberId))?.publicKey, bob.keys.publicKey);
});

test('an Admin vouches for nobody on whose word they are in the group themselves', async () => {
  const [ann, cat, bob, dan] = [
    await openPerson('Ann'),
    newIdentity('Cat'),
    newIdentity('Bob'),
    newIdentity('Dan'),
  ];
  const anns = await foundGroup(ann);
  const groupId = anns.dataContextId;
  await addMember(anns, bob, Admin);
  const eve = await openPerson('Eve');
  const group = await joinGroup(anns, eve, Writer);
  // One millisecond ahead, so that these versions come after those which addMember and joinGroup
  // have just signed, such as Eve's role as Writer.
  const byBob = (member: Identity, role: GroupMemberRole) =>
    signedMembership(groupId, bob, member, role, { signedAt: Date.now() + 1 });
  // Ann let Bob in, Bob let Cat in, and Cat let Eve in.
  for (const row of [
    byBob(cat, Admin),
    byBob(dan, Writer),
    signedMembership(groupId, cat, eve, Admin, { signedAt: Date.now() + 1 }),
  ]) {
    await GroupMembers(group).save(row);
  }
  const rolesOf = (...people: Identity[]) =>
    Promise.all(people.map(({ userId }) => GroupMembers(group).roleOf(userId)));
  assert.deepEqual(await rolesOf(bob, cat, dan, eve), [Admin, Admin, Writer, Admin]);

  const { resigned, refused } = await Groups(group).resignAuthority({
    signedByKey: bob.keys.publicKey,
  });
  // Bob signed for Cat and Dan. Dan's row is signed again by Eve, but Cat's is refused: Eve is an
  // Admin by Cat's word, so vouching for Cat would leave her own role resting on itself.
  assert.deepEqual([resigned.GroupMembers, refused.length], [1, 1]);
  for (const { userId } of [bob, cat, eve]) {
    const row = (await GroupMembers(group).findOne(membershipFilter({ groupId, userId })))!;
    await assert.rejects(GroupMembers(group).signAndSave({ ...row, role: Writer }), /end your own/);
  }
  assert.deepEqual(await rolesOf(bob, cat, dan, eve), [Admin, Admin, Writer, Admin]);
  const own = (await GroupMembers(group).findOne({ userId: eve.userId }))!;
  // Leaving outright is allowed, unlike lowering a role in the chain, and costs nobody else
  // theirs.
  await GroupMembers(group).delete(own);
  assert.deepEqual(await rolesOf(bob, cat, eve), [Admin, Admin, None]);
});

test('a refused row is reported, and a member removed meanwhile stays removed', async (t) => {
  const { bob, group, membership, next, keys } = await groupAfterRotation();
  signAs(next);
  const members = GroupMembers(group);
  const listed = await members.list();
  await members.delete(membership);
  // The run gets the list from before the removal, and only reading each row again can reveal that
  // Bob is out. His removal was signed with the new key, so signedByKey passes over it and just
  // Ann's membership is counted.
  t.mock.method(members, 'list', async () => listed, { times: 1 });
  t.mock.method(Packages(group), 'save', () => Promise.reject(new Error('no')));
  const { resigned, refused } = await resignGroupAuthority(group, keys);
  assert.deepEqual(resigned, { ...ALL, GroupMembers: 1, Packages: 0 });
  const recordId = (await Packages(group).findOne())?.packageId;
  assert.deepEqual(refused, [{ table: 'Packages', recordId, error: 'no' }]);
  assert.equal(await getUserAccessLevel(group, bob.userId), None);
});

test('own rows of signed tables are re-signed, also where only the definition is known', async () => {
  const { ann, group, votes, next, keys } = await groupAfterRotation();
  await eventually(() => TableDefinitions(group).findOne({ name: votes.tableName }));
  // With the metaData of votes this row counts as a signed table and gets as far as validation,
  // where it fails. The report then names the table without a record id, and votes is still
  // signed.
  const invalid = { tableId: newid(), name: 'Bad', metaData: votes.metaData, versionNumber: 0 };
  const vote = await votes.findOne();
  await TableDefinitions(group).save(invalid);
  // A newly made context lacks the votes table that the test registered, so it has to be built
  // from the recorded definition.
  ann.userContext.removeGroupDataContext(group.dataContextId);
  const withoutPackage = ann.userContext.getDataContext(group.dataContextId);

  assert.deepEqual(await resignSignedPackageRows(withoutPackage, keys), {
    resigned: { [votes.tableName]: 1 },
    refused: [{ table: 'Bad', error: 'Invalid table definition identity' }],
  });
  const resigned = (await votes.findOne())!;
  assert.equal(signedByKey(resigned), next.keys.publicKey);
  assert.equal(
    resigned.signedAt,
    Number(vote?.signedAt) + 1,
    'a later edit, unseen here, would go',
  );
  // Here a table gets a count only with its first signed row, hence an empty object instead of
  // zeros. The invalid definition is refused again, so only resigned is compared.
  assert.deepEqual((await resignSignedPackageRows(withoutPackage, keys)).resigned, {});
});

test('a row that a release with other fields has signed is signed again as it is', async () => {
  const { ann, group, next, keys } = await groupAfterRotation();
  const { fields, ...votes } = votesDefinition();
  const mood = { name: 'mood', type: 'string', defaultValue: 'calm' } as const;
  // Looked up anew on each call, because registering with overwrite changes which definition
  // stands behind the name.
  const votesNow = () => group.tableContainer.getTableByName(getFullTableName(votesDefinition()));
  const release = (versionNumber: number, without: string, ...more: Field[]) => ({
    metaData: {
      ...votes,
      versionNumber,
      fields: [...fields.filter(({ name }) => name !== without), ...more],
    },
  });
  group.tableContainer.registerTableDefinitions([release(1, '')], { overwrite: true });
  const vote = { voter: ann.userId, poll: 'q', note: 'of the first release' };
  const { voteId } = await votesNow().save(vote);
  group.tableContainer.registerTableDefinitions([release(2, 'note', mood)], { overwrite: true });
  // The default is filled in on reading, though Ann never signed a mood. Signing the row as read
  // would add it and lose the note.
  assert.equal((await votesNow().get(String(voteId)))?.mood, 'calm');
  await group.tableContainer.whenDefinitionsRecorded();

  const { resigned, refused } = await resignSignedPackageRows(group, keys);
  // Two votes: the one for poll p from the setup and the one for poll q saved above.
  assert.deepEqual([Object.values(resigned), refused], [[2], []]);
  const [signed] = (await versionsSourceOf(votesNow())?.getVersions(String(voteId))) ?? [];
  assert.equal(signedByKey(signed!), next.keys.publicKey);
  assert.deepEqual([signed?.note, signed?.mood], [vote.note, undefined]);
});
