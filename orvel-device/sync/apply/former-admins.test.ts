/*
 * Checks that a group comes to rest on the right roles once an Admin has left, been lowered or
 * been removed while devices have heard different things. Ann founds each group and lets in people
 * with a store or bare identities, whose words the test signs for them. These words are handed to
 * one store or passed on by `converge`, `meet` and `pullFrom`, so it is laid down which device
 * knows what at which moment. The roles are then compared with the expected ones. The order of
 * steps matters: a converge moved up or left out changes who has heard of a removal before a later
 * word arrives.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { addSignatureToObject } from '../../../sdk/crypto/signatures';
import { Devices, deviceOwnerStatement } from '../../../sdk/data/devices/devices';
import { GroupMembers, membershipFilter } from '../../../sdk/data/groups/members';
import { GroupMemberRole, TrustLevel } from '../../../sdk/system/levels';
import { deterministicGroupMemberId, newid } from '../../../sdk/util/ids';
import { openGroupStore } from '../../../test/support/group-store';
import {
  addMember,
  foundGroup,
  type Identity,
  joinGroup,
  newIdentity,
  openPerson,
  type Person,
  signedMembership,
} from '../../../test/support/people';
import { converge, membershipChange, type SyncedStore } from '../../../test/support/synced-stores';
import { noteReading } from './next-keys';

const { None, Reader, Writer, Admin } = GroupMemberRole;

/** It stands still until hours are to pass. */
function startClock(t: TestContext) {
  const startedAt = Date.now();
  let passed = 0;
  // The mock builds on `startedAt`, which was read before it was in place: after `pass()` and
  // `pass(25)` the clock shows 26 * 3,600,000 ms more. The test's context takes it back at the
  // end, so no hours carry over into the next test.
  t.mock.method(Date, 'now', () => startedAt + passed * 3_600_000);
  const pass = (hours = 1) => {
    passed += hours;
  };
  return { pass, startedAt };
}

/** Each reads the other, as far as it is let. */
async function meet(...stores: [SyncedStore, SyncedStore]): Promise<void> {
  // With (a, b) first a reads b, then b reads a. What the second may read is asked when its turn
  // comes, so a removal that the first reading has brought in can already count.
  for (const [one, other] of [stores, stores.toReversed()] as [SyncedStore, SyncedStore][]) {
    await one.meet(other, await other.sync.mayRead(one));
    await one.sync.settle();
  }
}

/** Each is what `mo` or `eve` says of somebody, both of whom Ben has removed. */
const vainWords: Record<string, ['mo' | 'eve', 'ben' | 'mo' | 'eve', GroupMemberRole][]> = {
  'who has made his judge an Admin again': [['mo', 'ben', Admin]],
  'who has lowered his judge': [['mo', 'ben', Reader]],
  'who has removed his judge': [['mo', 'ben', None]],
  'whose judge was removed by a friend, whom he has removed': [
    ['eve', 'ben', None],
    ['mo', 'eve', None],
  ],
  'who says farewell twice': [['mo', 'mo', None]],
  'who removes a friend after his farewell': [
    ['mo', 'mo', None],
    ['mo', 'eve', None],
  ],
  'who gives a friend her role after his farewell': [
    ['mo', 'mo', None],
    ['mo', 'eve', Admin],
  ],
};
for (const [who, words] of Object.entries(vainWords))
  test(`a removed Admin ${who}, takes nobody along by the founder's only device`, async (t) => {
    const { pass } = startClock(t);
    const [ann, ben] = [await openPerson('Ann'), await openPerson('Ben')];
    const group = await foundGroup(ann);
    const groupId = group.dataContextId;
    const [mo, eve, dan] = [newIdentity(), newIdentity(), newIdentity()];
    await joinGroup(group, ben, Admin);
    await addMember(group, dan, Writer);
    for (const admin of [mo, eve]) {
      pass();
      await addMember(group, admin, Admin);
    }
    const [a, b] = [await openGroupStore(ann, groupId), await openGroupStore(ben, groupId)];
    await converge(a, b);
    pass();
    // Ben removes both at his own store after the last converge. Ann's store still has Mo and Eve
    // as Admins while it receives the words below, and hears of the removals at the first meeting.
    for (const { userId } of [mo, eve]) {
      await GroupMembers(b.dataContext).delete(deterministicGroupMemberId(groupId, userId));
    }

    const people = { ben, mo, eve, dan };
    // Every history ends in the same two words: Mo removes Dan and then says farewell. Dan's role
    // at the end shows whether the words before them have lent that removal any weight.
    for (const [signer, member, role] of [
      ...words,
      ['mo', 'dan', None] as const,
      ['mo', 'mo', None] as const,
    ]) {
      pass();
      const word = signedMembership(groupId, people[signer], people[member], role);
      await a.receive([membershipChange(word)], dan.user);
      await a.sync.settle();
    }
    // One meeting may not be enough: what a store signs while it settles is read by the other in a
    // later turn, and can call for an answer there.
    for (let round = 0; round < 3; round++) await meet(a, b);
    for (const { dataContext } of [a, b]) {
      const roles = Object.values(people).map(({ userId }) =>
        GroupMembers(dataContext).roleOf(userId),
      );
      assert.deepEqual(await Promise.all(roles), [Admin, None, None, Writer]);
    }
  });

test('a removed Admin who says farewell takes nobody along whom they had let in and others have kept', async (t) => {
  const { pass } = startClock(t);
  const [ann, ben] = [await openPerson('Ann'), await openPerson('Ben')];
  const group = await foundGroup(ann);
  const groupId = group.dataContextId;
  const [mo, dan] = [newIdentity(), newIdentity()];
  await joinGroup(group, ben, Admin);
  const admin = await addMember(group, mo, Admin);
  const [a, b] = [await openGroupStore(ann, groupId), await openGroupStore(ben, groupId)];
  await converge(a, b);
  pass();
  await a.receive([membershipChange(signedMembership(groupId, mo, dan, Writer))], mo.user);
  await converge(a, b);
  pass();
  await GroupMembers(group).delete(admin);
  // Ben's store gets the farewell while it has not yet heard that Ann has removed Mo, and no hour
  // passes between the two. The converge then has to bring a removal and a farewell of the same
  // person together without touching Dan.
  await b.receive([membershipChange(signedMembership(groupId, mo, mo, None))], mo.user);
  await b.sync.settle();
  await converge(a, b);
  for (const { dataContext } of [a, b]) {
    const roles = [mo, dan].map(({ userId }) => GroupMembers(dataContext).roleOf(userId));
    assert.deepEqual(await Promise.all(roles), [None, Writer]);
  }
});

test('a device that was gone long before an Admin leaves is not waited for, before what they had decided holds', async (t) => {
  const { pass, startedAt } = startClock(t);
  const people = ['Ann', 'Ben', 'Cat', 'Dan'].map((name) => openPerson(name));
  const [ann, ben, cat, dan] = (await Promise.all(people)) as [Person, Person, Person, Person];
  const group = await foundGroup(ann);
  const groupId = group.dataContextId;
  for (const one of [ben, cat, dan]) {
    pass();
    await joinGroup(group, one, Admin);
  }
  const [a, b, c, d] = [
    await openGroupStore(ann, groupId),
    await openGroupStore(ben, groupId),
    await openGroupStore(cat, groupId),
    await openGroupStore(dan, groupId),
  ];
  await converge(a, b, c, d);
  // Both dates are counted from `startedAt` and not from the mocked clock, which stands at three
  // hours by now. `longAgo` is 60 * 86,400,000 ms earlier, so 60 days.
  const [now, longAgo] = [new Date(startedAt), new Date(startedAt - 60 * 86_400_000)];
  for (const owner of [ann, cat]) {
    const seen = { firstSeen: longAgo, lastSeen: longAgo, trustLevel: TrustLevel.Known };
    // The ids are new and no store is opened for them: a further device of Ann's and one of Cat's,
    // last seen 60 days back. They will not answer, so waiting for them would keep Ben's decision
    // open.
    await Devices(ann.personal).save({ deviceId: newid(), userId: owner.userId, ...seen });
  }
  const isHere = { firstSeen: longAgo, lastSeen: now, trustLevel: TrustLevel.Known };
  await Devices(ann.personal).save({ deviceId: c.deviceId, userId: cat.userId, ...isHere });
  // Any Writer can note that a device was seen.
  const laptop = { deviceId: newid(), userId: cat.userId };
  // The statement is signed with Cat's own secret key, so that the claim to the laptop can be
  // checked. Of the signature, the second of the parts divided by colons is stored.
  const { signature } = addSignatureToObject(deviceOwnerStatement(laptop), cat.keys.secretKey);
  const claimed = { ...laptop, ownerSignature: signature.split(':')[1], ...isHere };
  await Devices(c.dataContext).save(claimed);

  pass(25); // Ann's own device was not off until a moment ago
  const atBen = GroupMembers(b.dataContext);
  const his = (await atBen.findOne(membershipFilter({ groupId, ...dan })))!;
  await atBen.signAndSave({ ...his, role: Writer });
  await converge(a, b, c, d);
  pass();
  const own = (await atBen.findOne(membershipFilter({ groupId, ...ben })))!;
  await atBen.signAndSave({ ...own, role: None, deleted: true });
  // One way, and to Ann's store alone. Cat and Dan hear of the farewell from Ann in the meetings
  // below, after all four stores have held Dan as a Writer.
  await a.pullFrom(b);
  pass();
  for (const other of [c, d]) await meet(a, other);
  assert.equal(await GroupMembers(group).roleOf(dan.userId), Writer);
});

test('a removed member is not back because the founder has heard of nothing but the farewell of whoever had removed them', async (t) => {
  const { pass } = startClock(t);
  const [ann, ben, cat] = [
    await openPerson('Ann'),
    await openPerson('Ben'),
    await openPerson('Cat'),
  ];
  const group = await foundGroup(ann);
  const groupId = group.dataContextId;
  const dan = newIdentity();
  const { groupMemberId } = await addMember(group, dan, Writer);
  for (const admin of [ben, cat]) {
    pass();
    await joinGroup(group, admin, Admin);
  }
  const a = await openGroupStore(ann, groupId);
  const [b, c] = [await openGroupStore(ben, groupId), await openGroupStore(cat, groupId)];
  await converge(a, b, c);
  pass();
  const atCat = GroupMembers(c.dataContext);
  await atCat.delete(groupMemberId);
  await converge(b, c);
  pass();
  const own = (await atCat.findOne(membershipFilter({ groupId, ...cat })))!;
  const farewell = await atCat.signAndSave({ ...own, role: None, deleted: true });
  await b.receive([membershipChange(farewell)], cat.user);
  await a.receive([membershipChange(farewell)], dan.user);
  // Ann's store has to draw its conclusions here, knowing the farewell and not the removal before
  // it. Whatever it makes of Dan now must still give way once Ben's store tells of the removal.
  await a.sync.settle();
  for (let round = 0; round < 3; round++) await meet(a, b);
  for (const { dataContext } of [a, b]) {
    const roles = [cat, dan].map(({ userId }) => GroupMembers(dataContext).roleOf(userId));
    assert.deepEqual(await Promise.all(roles), [None, None]);
  }
});

test('whoever leaves takes along nobody whose role they had changed, though the other Admins are away', async () => {
  const [ann, ben, cat] = [await openPerson('Ann'), await openPerson('Ben'), await openPerson()];
  const group = await foundGroup(ann);
  const groupId = group.dataContextId;
  const dan = await addMember(group, newIdentity(), Writer);
  for (const one of [ben, cat]) await joinGroup(group, one, Admin);
  const a = await openGroupStore(ann, groupId);
  const [b, c] = [await openGroupStore(ben, groupId), await openGroupStore(cat, groupId)];
  await converge(a, b, c);
  const [atBen, atCat] = [b, c].map(({ dataContext }) => GroupMembers(dataContext));
  await atBen!.signAndSave({ ...dan, role: Reader });
  await converge(a, b, c);
  const own = await atBen!.findOne(membershipFilter({ groupId, ...ben }));
  const farewell = { ...own!, role: None, deleted: true };
  await atBen!.signAndSave(farewell);
  // Cat's store hears of the farewell and Ann's does not, so it has to come to the roles by
  // itself. Falling back on what Ann had given would make Dan a Writer again.
  await c.pullFrom(b);
  const roles = [ben, dan].map(({ userId }) => atCat!.roleOf(userId));
  assert.deepEqual(await Promise.all(roles), [None, Reader]);
});

test('whoever leaves takes along nobody of whom a former Admin says so', async () => {
  const [ann, ben] = [await openPerson('Ann'), await openPerson('Ben')];
  const group = await foundGroup(ann);
  const groupId = group.dataContextId;
  const [mo, dan] = [newIdentity(), newIdentity()];
  const letIn = await addMember(group, dan, Writer);
  await joinGroup(group, ben, Admin);
  const admin = await addMember(group, mo, Admin);
  const [a, b] = [await openGroupStore(ann, groupId), await openGroupStore(ben, groupId)];
  await converge(a, b);
  const atBen = GroupMembers(b.dataContext);
  await atBen.signAndSave({ ...admin, role: Writer });
  await atBen.signAndSave({ ...letIn, role: Reader });
  await converge(a, b);
  // One millisecond after Dan was let in, so the word is dated back, though it arrives when Mo has
  // already been lowered. Mo says that Dan is out, Ben has said Reader, and Ben's word has to
  // hold.
  const signedAt = letIn.signedAt! + 1;
  await a.receive(
    [membershipChange(signedMembership(groupId, mo, dan, None, { signedAt }))],
    mo.user,
  );
  const own = await atBen.findOne(membershipFilter({ groupId, ...ben }));
  await atBen.signAndSave({ ...own!, role: None, deleted: true });
  await a.pullFrom(b);
  await a.sync.settle();
  assert.equal(await GroupMembers(group).roleOf(dan.userId), Reader);
});

test('whoever leaves decides nothing after their first farewell, and has made nobody an Admin for longer than themself', async (t) => {
  const { pass } = startClock(t);
  const ann = await openPerson('Ann');
  const group = await foundGroup(ann);
  const groupId = group.dataContextId;
  const [ben, mo, dan, eve] = [newIdentity(), newIdentity(), newIdentity(), newIdentity()];
  for (const one of [dan, eve]) await addMember(group, one, Writer);
  await addMember(group, ben, Admin); // he is away, and may have removed whoever leaves
  pass();
  const signedAt = Date.now();
  pass();
  const admin = await addMember(group, mo, Admin);
  const a = await openGroupStore(ann, groupId);
  // These are functions because each word is to be signed after its own `pass()`. Made here at
  // once, the three without a date would share one hour instead of being signed at hours 4, 5 and
  // 6.
  for (const word of [
    () => signedMembership(groupId, mo, eve, Admin, { signedAt }),
    () => signedMembership(groupId, mo, mo, None),
    () => signedMembership(groupId, mo, dan, None),
    () => signedMembership(groupId, mo, mo, None),
  ]) {
    pass();
    await a.receive([membershipChange(word())], eve.user);
  }
  pass(8 * 24);
  noteReading(a.sync.store, { publicKey: 'dan' }, 0);
  for (let round = 0; round < 2; round++) await a.sync.settle();
  const members = GroupMembers(group);
  const roles = [mo, dan, eve].map(({ userId }) => members.roleOf(userId));
  assert.deepEqual(await Promise.all(roles), [None, Writer, Admin]);
  const eves = await members.findOne(membershipFilter({ groupId, ...eve }));
  // Mo had dated Eve's role at hour 1, though he became an Admin himself at hour 2. The row in
  // force must be later than his own, or Eve would have been an Admin for longer than him.
  assert.ok(eves!.signedAt! > admin.signedAt!);
});

test('whom a removed Admin has put in under a second id is in as before once that is heard', async () => {
  const [ann, ben] = [await openPerson('Ann'), await openPerson('Ben')];
  const group = await foundGroup(ann);
  const groupId = group.dataContextId;
  const [mo, dan, eve] = [newIdentity(), newIdentity(), newIdentity()];
  await joinGroup(group, ben, Admin);
  await addMember(group, mo, Admin);
  for (const one of [dan, eve]) await addMember(group, one, Writer);
  const [a, b] = [await openGroupStore(ann, groupId), await openGroupStore(ben, groupId)];
  await converge(a, b);
  await GroupMembers(group).delete(deterministicGroupMemberId(groupId, mo.userId));

  const signedAt = Date.now() + 1;
  // Each gets a new id, so these rows stand beside the real memberships instead of replacing them,
  // and the old roles are still there to fall back on. Ben himself is among the three.
  const forged = [ben, dan, eve].map((member) =>
    signedMembership(groupId, mo, member, None, { groupMemberId: newid(), signedAt }),
  );
  await b.receive(forged.map(membershipChange), { ...mo.user });
  const [atAnn, atBen] = [GroupMembers(group), GroupMembers(b.dataContext)];
  const agreeOn = async (expected: GroupMemberRole[]) => {
    await converge(a, b);
    for (const members of [atAnn, atBen]) {
      const roles = [mo, ben, dan, eve].map(({ userId }) => members.roleOf(userId));
      assert.deepEqual(await Promise.all(roles), expected);
    }
  };
  // The removal has to take hold first. Without this check the test would pass even if Ben's store
  // had ignored the words.
  assert.equal(await atBen.roleOf(dan.userId), None);
  await agreeOn([None, Admin, Writer, Writer]);
  const membershipOf = async (member: Identity) =>
    (await atBen.findOne(membershipFilter({ groupId, ...member })))!;
  await atBen.signAndSave({ ...(await membershipOf(dan)), role: Reader });
  await atBen.delete(await membershipOf(eve));
  await agreeOn([None, Admin, Reader, None]);
});

test('what an Admin has decided of a member stays when that Admin is lowered or removed, though a former one has a word on it too', async (t) => {
  const { pass } = startClock(t);
  // Dan's first role, what Ben makes of it, and what then becomes of Ben. In the second case Dan
  // is an Admin, Ben makes him a Reader, Eve's word says Admin, and Ben is lowered to Writer: Dan
  // must end as a Reader.
  for (const [first, then, after] of [
    [Writer, None, Writer],
    [Admin, Reader, Writer],
    [Reader, Admin, None],
    [Writer, None, None],
  ] as const) {
    const [ann, ben] = [await openPerson('Ann'), await openPerson('Ben')];
    const group = await foundGroup(ann);
    const groupId = group.dataContextId;
    await joinGroup(group, ben, Admin);
    const [eve, dan] = [newIdentity('Eve'), newIdentity('Dan')];
    pass();
    const former = await addMember(group, eve, Admin);
    await addMember(group, dan, first);
    await GroupMembers(group).delete(former);
    const [a, b] = [await openGroupStore(ann, groupId), await openGroupStore(ben, groupId)];
    await converge(a, b);
    pass();
    const atBen = GroupMembers(b.dataContext);
    const seen = (await atBen.findOne(membershipFilter({ groupId, ...dan })))!;
    const { signedAt: decidedAt = 0 } = await atBen.signAndSave({
      ...seen,
      role: then,
      deleted: then === None,
    });
    await converge(a, b);
    // Ann's device signs Ben's word again below. That would pass for an answer to this one.
    const forged = signedMembership(groupId, eve, dan, first, { signedAt: decidedAt - 499 });
    // The word is dated 499 ms before Ben's and names the role that Ben had changed. It arrives
    // after his, so going by the order of arrival would give Dan his first role back.
    await a.receive([membershipChange(forged)], { ...eve.user });
    pass();
    const bens = (await GroupMembers(group).findOne(membershipFilter({ groupId, ...ben })))!;
    await GroupMembers(group).signAndSave({ ...bens, role: after, deleted: after === None });
    await a.sync.settle();
    assert.equal(await GroupMembers(group).roleOf(dan.userId), then, `${first}, ${then}, ${after}`);
  }
});

/** Each step comes an hour after the last. Ann has founded the group; Ben, Cat and Eve are Admins. */
const histories = {
  'cat removes eve, ben+cat, cat+ann, cat leaves, ben+cat, ann+ben': { cat: None, eve: None },
  'cat leaves, ann lowers cat, ben+cat, cat+ann': { cat: None },
  'cat lowers ben, ben leaves, ben+ann': { ben: None },
  'cat removes eve, ann+cat, cat leaves, ann+cat, ann letsIn cat': { cat: Writer, eve: None },
  'ben removes cat, cat removes ben, ann+cat': { ben: Admin, cat: None },
  'ben removes cat, cat removes eve, ann+cat, ann+ben, ann letsIn cat, ben+ann, ben leaves': {
    eve: Admin,
  },
  'cat removes eve, ben+cat, cat leaves, ann+cat, ben+cat': { cat: None, eve: None },
};
// In the second history Ann lowers Cat without having heard the farewell, and Cat still ends with
// None, although Ann signed later. In the fourth Ann has met Cat after it, so letting Cat in again
// counts and gives Writer.
for (const [steps, expected] of Object.entries(histories))
  test(`whoever left or was removed stays out: ${steps}`, async (t) => {
    const { pass } = startClock(t);
    const hosts = { ann: await openPerson(), ben: await openPerson(), cat: await openPerson() };
    type Host = keyof typeof hosts;
    const people = { ...hosts, eve: newIdentity() };
    const group = await foundGroup(hosts.ann);
    const groupId = group.dataContextId;
    for (const admin of [hosts.ben, hosts.cat]) {
      pass();
      await joinGroup(group, admin, Admin);
    }
    pass();
    await addMember(group, people.eve, Admin);
    const open = (host: Host) => openGroupStore(hosts[host], groupId);
    const stores = { ann: await open('ann'), ben: await open('ben'), cat: await open('cat') };
    const all = async () => {
      for (let round = 0; round < 4; round++) {
        await meet(stores.ann, stores.ben);
        await meet(stores.ben, stores.cat);
        await meet(stores.cat, stores.ann);
      }
    };
    await all();
    for (const step of steps.split(', ')) {
      pass();
      // 'cat removes eve' gives all three words. In 'cat leaves' the third is missing, so `whom`
      // is Cat. 'ben+cat' has no verb, so `does` is empty and the two meet.
      const [by = '', does = '', whom = by] = step.split(' ');
      if (does) {
        // The row comes from the store of whoever acts, so it shows what that person knows, which
        // may be behind. Ann's store would give them news that has not reached them.
        const members = GroupMembers(stores[by as Host].dataContext);
        const member = people[whom as keyof typeof people];
        const row = (await members.findOne(membershipFilter({ groupId, ...member })))!;
        // Both 'lowers' and 'letsIn' end in the last branch, which makes the member a Writer.
        // `deleted: false` is needed there for somebody whose row is a removal.
        if (does === 'removes') await members.delete(row);
        else if (does === 'leaves') {
          const farewell = { ...row, role: None, deleted: true };
          await members.signAndSave(farewell);
        } else await members.signAndSave({ ...row, deleted: false, role: Writer });
      } else {
        const [one, other] = by.split('+').map((host) => stores[host as Host]);
        await meet(one!, other!);
      }
    }
    await all();
    for (const [name, role] of Object.entries(expected)) {
      const { userId } = people[name as keyof typeof people];
      assert.equal(await GroupMembers(group).roleOf(userId), role, name);
    }
    // Whole rows are compared and not just roles. Devices that kept answering each other with new
    // signatures could agree on the roles and still change this list in the further rounds.
    const agreed = await GroupMembers(group).list();
    await all();
    assert.deepEqual(await GroupMembers(group).list(), agreed, 'they go on signing');
  });
