/*
 * Checks that devices agree on a member's row whatever the order in which signed versions reach
 * them, and which refused versions they hold. Each test founds a group, has memberships signed by
 * different Admins or for one person under two ids, and passes them between stores in a chosen
 * order. What is then compared is the role, the whole row, or the number of versions held.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  type GroupMember,
  GroupMembers,
  groupMembersTableName,
  membershipFilter,
} from '../../../sdk/data/groups/members';
import { GroupMemberRole } from '../../../sdk/system/levels';
import { newid } from '../../../sdk/util/ids';
import { openGroupStore } from '../../../test/support/group-store';
import {
  addMember,
  foundGroup,
  joinGroup,
  newIdentity,
  openPerson,
  signedMembership,
} from '../../../test/support/people';
import { converge, membershipChange, type SyncedStore } from '../../../test/support/synced-stores';

const { Reader, Writer, Admin } = GroupMemberRole;

// Both orders are run, so that the later date goes once to the lower role and once to the higher.
// Reader has to win each time.
for (const roles of [
  [Writer, Reader],
  [Reader, Writer],
] as const)
  test(`whoever is lowered to ${roles.join(' and ')} by two who are apart cannot choose`, async (t) => {
    // Read before the clock is mocked, since the mock would otherwise call itself.
    const startedAt = Date.now();
    let hour = 0;
    t.mock.method(Date, 'now', () => startedAt + hour * 3_600_000);
    const [ann, ben] = [await openPerson('Ann'), await openPerson('Ben')];
    const group = await foundGroup(ann);
    await joinGroup(group, ben, Admin);
    const mo = newIdentity('Mo');
    const row = await addMember(group, mo, Admin);
    const stores = [
      await openGroupStore(ann, group.dataContextId),
      await openGroupStore(ben, group.dataContextId),
    ];
    // Both stores have to know Mo as an Admin before they part, so that each lowers the same row.
    await converge(...stores);
    const said: GroupMember[] = [];
    // Nothing is exchanged within this loop, so neither Admin knows the other's word. The second
    // signs an hour after the first: with Writer and Reader, Ann says Writer at hour 1 and Ben
    // says Reader at hour 2.
    for (const [at, { dataContext }] of stores.entries()) {
      hour++;
      said.push(await GroupMembers(dataContext).signAndSave({ ...row, role: roles[at]! }));
    }
    const assertIsReader = async ({ dataContext }: SyncedStore) =>
      assert.equal(await GroupMembers(dataContext).roleOf(mo.userId), Reader);
    await converge(...stores);
    for (const store of stores) await assertIsReader(store);
    hour++;
    // Nobody signs the id of a change, so Mo can send the higher role again as the later.
    await stores[0]!.receive([membershipChange(said[roles.indexOf(Writer)]!)], mo.user);
    await converge(...stores);
    for (const store of stores) await assertIsReader(store);
  });

test('somebody whom an Admin has put in under two ids has the same row everywhere', async () => {
  const [ann, ben, cat] = [
    await openPerson('Ann'),
    await openPerson('Ben'),
    await openPerson('Cat'),
  ];
  const group = await foundGroup(ann);
  const groupId = group.dataContextId;
  for (const one of [ben, cat]) await joinGroup(group, one, Admin);
  const a = await openGroupStore(ann, groupId);
  const b = await openGroupStore(ben, groupId);
  const c = await openGroupStore(cat, groupId);
  await converge(a, b, c);
  const signedAt = Date.now();
  // With 0 both rows bear the same date, so the date cannot decide between them. With 20 the row
  // with the greater id is the later by 20 ms.
  for (const laterByMs of [0, 20]) {
    const dan = newIdentity('Dan');
    const [first, second] = [newid(), newid()].sort().map((groupMemberId, at) => {
      const place = { groupMemberId, signedAt: signedAt + at * laterByMs };
      return signedMembership(groupId, ann, dan, Reader, place);
    });
    await a.receive([membershipChange(first!)], ann.user);
    await b.receive([membershipChange(second!)], ann.user);
    // `b` gets the first row on top of the second, while `a` has only the first so far. `c` hears
    // of both through `b` alone.
    await b.pullFrom(a);
    await c.pullFrom(b);
    await converge(a, b, c);
    const rows = await Promise.all(
      [a, b, c].map(({ dataContext }) =>
        GroupMembers(dataContext).findOne(membershipFilter({ groupId, ...dan })),
      ),
    );
    assert.deepEqual(rows, [rows[0], rows[0], rows[0]]);
    // Three missing rows would be equal too, so one has to be there.
    assert.ok(rows[0]);
  }
});

test('a Reader brings what a removed Admin says of a member, and nothing about people whom nobody has let in', async () => {
  const ann = await openPerson('Ann');
  const group = await foundGroup(ann);
  const groupId = group.dataContextId;
  const [mo, dan, ivy] = [newIdentity('Mo'), newIdentity('Dan'), newIdentity('Ivy')];
  const admin = await addMember(group, mo, Admin);
  await addMember(group, dan, Writer);
  await addMember(group, ivy, Reader);
  await GroupMembers(group).delete(admin);
  const store = await openGroupStore(ann, groupId);
  // Read once Mo has been removed, and set 5 ms ahead, so that his words are dated after his
  // removal.
  const signedAt = Date.now() + 5;
  const words = [dan, newIdentity('Zed')].map((member) =>
    signedMembership(groupId, mo, member, Reader, { signedAt }),
  );
  await store.receive(
    words.map((word) => membershipChange(word)),
    ivy.user,
  );
  const held = words.map(
    ({ groupMemberId }) =>
      store.sync.store.log.liveChangesOf(groupMembersTableName, groupMemberId).held.length,
  );
  // Dan is a member, so Mo's word on him is held in case it comes to count. Zed was never let in,
  // and nothing is kept of him.
  assert.deepEqual(held, [1, 0]);
});
