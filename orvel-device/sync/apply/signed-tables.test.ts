/*
 * Checks how rows that carry their voter's signature fare as they pass between the stores of
 * several group members. The tests open people, let one of them found a group that the others
 * join, and open a store for each; rows then move by pulling from another store, or by handing a
 * store changes made by hand under a chosen sender. The constants at the top describe the one
 * table that the tests share, and each test registers it in its stores itself, so no test depends
 * on the rows of another.
 */
import assert from 'node:assert/strict';
import { mock, test } from 'node:test';
import { addSignatureToObject } from '../../../sdk/crypto/signatures';
import { GroupMembers } from '../../../sdk/data/groups/members';
import { signedRowId } from '../../../sdk/data/signing/signed-row-id';
import { TableDefinitions } from '../../../sdk/data/table-definitions';
import type { ITableMetaData } from '../../../sdk/orm/types';
import { createIsolatedPackageTableGateway } from '../../../sdk/package-runtime/gateways/stored-tables';
import { GroupMemberRole } from '../../../sdk/system/levels';
import { getFullTableName } from '../../../sdk/util/full-table-name';
import { deterministicGroupMemberId } from '../../../sdk/util/ids';
import { openGroupStore } from '../../../test/support/group-store';
import { foundGroup, joinGroup, openPerson, type Person } from '../../../test/support/people';
import { votesDefinition } from '../../../test/support/signed-table';
import { converge, forgeChange } from '../../../test/support/synced-stores';

// Nothing restores these mocks, so console output stays silent for the whole file, including any
// that is added while debugging.
for (const level of ['log', 'warn', 'error'] as const) mock.method(console, level, () => {});

/**
 * Both ids are taken out of `votes`, so whoever needs full metadata has to put them back. The
 * version comes after the spread and therefore wins over one from the definition.
 */
const {
  packageId = '',
  tableId = '',
  ...votes
}: ITableMetaData = {
  ...votesDefinition(['poll']),
  versionNumber: 1,
};
const VOTES = getFullTableName({ ...votes, packageId });
/**
 * What a package itself declares: the filter drops every field whose name begins with "sign", such
 * as signedAt, and the table id is absent too.
 */
const declaration = {
  ...votes,
  packageId,
  tableName: votes.name,
  fields: votes.fields.filter(({ name }) => !/^sign/.test(name)),
};

test('who stores a signed table as an unsigned one neither forges its rows nor stops its package', async () => {
  const [founder, liar] = [await openPerson('Founder'), await openPerson('Liar')];
  const group = await foundGroup(founder);
  await joinGroup(group, liar, GroupMemberRole.Writer);
  const atFounder = await openGroupStore(founder, group.dataContextId);
  const atLiar = await openGroupStore(liar, group.dataContextId);
  await converge(atFounder, atLiar);

  // Only the two signing properties are dropped. Id, name and version stay those of the signed
  // table, so the planted definition takes its place at the founder after the pull.
  const { signedBy: _, signedKey: __, ...unsigned } = { ...votes, packageId, tableId };
  const planted = { tableId, name: VOTES, metaData: unsigned, versionNumber: 1 };
  await TableDefinitions(atLiar.dataContext).save(planted);
  await atFounder.pullFrom(atLiar);

  const voteId = signedRowId(votes.name, founder.userId, ['lunch']);
  const vote = { voteId, voter: founder.userId, poll: 'lunch', weight: 1 };
  const stamp = {
    signedAt: Date.now(),
    signedContextId: group.dataContextId,
    signedTableId: tableId,
  };
  // The founder's key signs, yet the liar is the sender below: the row must count by its
  // signature, not by who passes it on.
  const real = addSignatureToObject({ ...vote, ...stamp }, founder.keys.secretKey);
  const change = { tableName: VOTES, recordId: voteId };
  const sender = { userId: liar.userId, publicKey: liar.keys.publicKey };
  await atFounder.receive([forgeChange({ ...change, value: real }, stamp.signedAt)], sender);
  // The first reuses the signature for weight 9 and is dated one millisecond later, so by time
  // alone it would replace the real vote. The second puts the signed content under another record
  // id.
  const forged = [
    forgeChange({ ...change, value: { ...real, weight: 9 } }, stamp.signedAt + 1),
    forgeChange({ ...change, recordId: liar.userId, value: { ...real, voteId: liar.userId } }),
  ];
  await atFounder.receive(forged, sender);
  const votesBefore = await atFounder.dataContext.tableContainer.getFallbackTable(VOTES);
  // As long as the table counts as unsigned, both forgeries are stored: one over the real vote,
  // one as a row of its own, which makes two.
  assert.equal(await votesBefore?.count(), 2);

  const gateway = createIsolatedPackageTableGateway(atFounder.dataContext);
  await assert.rejects(
    gateway.registerBatch([{ ...declaration, versionNumber: 2 }], undefined, { isDraft: true }),
    /signed from its first version or never/,
  );
  // This declaration still has version 1, unlike the refused draft with version 2.
  await gateway.register(declaration);
  // The rows are compared only once sync has settled. By then weight 1 is back in place of 9, and
  // the row under the liar's id is gone.
  await atFounder.sync.settle();
  assert.deepEqual(await gateway.call(declaration, 'list', []), [real]);
  // The same voteId is written again, so the count stays at one.
  await gateway.save(declaration, { ...vote, weight: 2 });
  assert.equal(await gateway.call(declaration, 'count', []), 1);
});

test('of two votes that were signed at the same moment, everybody keeps the same one', async () => {
  const [founder, member] = [await openPerson('Founder'), await openPerson('Member')];
  const group = await foundGroup(founder);
  await joinGroup(group, member, GroupMemberRole.Writer);
  const stores = [
    await openGroupStore(founder, group.dataContextId),
    await openGroupStore(member, group.dataContextId),
  ] as const;
  await converge(...stores);
  const voteId = signedRowId(votes.name, member.userId, ['lunch']);
  const signedAt = Date.now();
  // Both votes are validly signed and share record id, signing time and change time. Only the
  // weight and what follows from it differ, so time cannot decide between them.
  const changes = [1, 2].map((weight) => {
    const vote = { voteId, voter: member.userId, poll: 'lunch', weight, signedAt };
    const stamp = { signedContextId: group.dataContextId, signedTableId: tableId };
    const value = addSignatureToObject({ ...vote, ...stamp }, member.keys.secretKey);
    return forgeChange({ tableName: VOTES, recordId: voteId, value }, signedAt);
  });
  const sender = { userId: member.userId, publicKey: member.keys.publicKey };
  // Each store first gets a different vote, the founder's weight 1 and the member's weight 2, so
  // they disagree until they converge.
  for (const [place, store] of stores.entries()) {
    await store.table({ ...votes, packageId, tableId });
    await store.receive([changes[place]], sender);
  }
  await converge(...stores);
  const [first, second] = await Promise.all(
    stores.map(({ dataContext }) => dataContext.tableContainer.getTable(VOTES).list()),
  );
  // Which weight wins is left open; only agreement is required.
  assert.deepEqual(first, second);
});

test("a vote outlives its owner's role, also for those who join later", async () => {
  const [founder, member] = [await openPerson('Founder'), await openPerson('Member')];
  const group = await foundGroup(founder);
  const { dataContextId: groupId } = group;
  await joinGroup(group, member, GroupMemberRole.Writer);
  const [atFounder, atMember] = [
    await openGroupStore(founder, groupId),
    await openGroupStore(member, groupId),
  ];
  await converge(atFounder, atMember);
  const metaData = { ...votes, packageId, tableId };
  await atFounder.table(metaData);
  await (await atMember.table(metaData)).save({ voter: member.userId, poll: 'lunch' });
  // The founder must hold the vote before the role is lowered, because those who join later pull
  // from the founder alone.
  await atFounder.pullFrom(atMember);
  const members = GroupMembers(group);
  const membershipId = deterministicGroupMemberId(groupId, member.userId);
  const { publicKey: _, ...membership } = (await members.get(membershipId))!;
  // The steps build on each other: the member first becomes a Reader, then the membership is
  // deleted. After each, a newcomer who never met the voter's store must still count one vote.
  for (const lowerRole of [
    () => members.signAndSave({ ...membership, role: GroupMemberRole.Reader }),
    () => members.delete(membershipId),
  ]) {
    await lowerRole();
    const late = await openPerson('Late');
    await joinGroup(group, late, GroupMemberRole.Writer);
    const atLate = await openGroupStore(late, groupId);
    await atLate.pullFrom(atFounder);
    assert.equal(await (await atLate.table(metaData)).count(), 1);
  }
});

test('a vote may be as large as any other row, but then reaches nobody by way of a Reader', async () => {
  const people = [
    await openPerson('Founder'),
    await openPerson('Reader'),
    await openPerson('Late'),
  ];
  const [founder, reader, late] = people as [Person, Person, Person];
  const group = await foundGroup(founder);
  await joinGroup(group, reader, GroupMemberRole.Reader);
  await joinGroup(group, late, GroupMemberRole.Writer);
  const stores = people.map((person) => openGroupStore(person, group.dataContextId));
  const [atFounder, atReader, atLate] = await Promise.all(stores);
  const metaData = { ...votes, packageId, tableId };
  // As JSON these 30,000 points come to roughly 529,000 characters.
  const details = { route: Array.from({ length: 30_000 }, (_, x) => ({ x, y: 0 })) };
  await (await atFounder!.table(metaData)).save({ voter: founder.userId, poll: 'walk', details });
  const votesAtLate = await atLate!.table(metaData);
  await atReader!.pullFrom(atFounder!);
  // The order matters: the Reader's store has pulled from the founder by now, and Late has not.
  // Had Late pulled from the founder first, the count of zero would say nothing about the way
  // through the Reader.
  await atLate!.pullFrom(atReader!);
  assert.equal(await votesAtLate.count(), 0);
  await atLate!.pullFrom(atFounder!);
  assert.deepEqual((await votesAtLate.list())[0]?.details, details);
});
