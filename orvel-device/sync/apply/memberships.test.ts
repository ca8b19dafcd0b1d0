/*
 * Checks that group stores on several devices settle on the right role for each member when signed
 * membership versions conflict, come late or are made up. A test founds a group as Ann, adds
 * members through her data context and opens a store for whoever needs a device. Words that no
 * ordinary save would write are built with signedMembership and handed to one store with receive,
 * together with the user who brings them, so signer and bearer can differ. Roles are compared
 * after the stores have exchanged changes or settled. Some words bear a signedAt of their own,
 * which sets their date apart from their arrival.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setTimeout as delay } from 'node:timers/promises';
import {
  GroupMembers,
  groupMembersTableName,
  membershipFilter,
} from '../../../sdk/data/groups/members';
import { resignGroupAuthority } from '../../../sdk/data/groups/re-sign';
import { Users, writeResolvedUserKey } from '../../../sdk/data/users/users';
import { setAnchorFetcher } from '../../../sdk/identity/anchor-hooks';
import { GroupMemberRole } from '../../../sdk/system/levels';
import { deterministicGroupMemberId, newid } from '../../../sdk/util/ids';
import { anchorAt, anchored, listing } from '../../../test/support/anchors';
import { openGroupStore } from '../../../test/support/group-store';
import {
  addMember,
  foundGroup,
  type Identity,
  joinGroup,
  newIdentity,
  openPerson,
  rotated,
  signedMembership,
} from '../../../test/support/people';
import { converge, forgeChange, membershipChange } from '../../../test/support/synced-stores';

const { None, Reader, Writer, Admin, Founder } = GroupMemberRole;

test('the last word on a member stands everywhere, though an Admin had put them in under a second id', async () => {
  const [ann, ben] = [await openPerson('Ann'), await openPerson('Ben')];
  const group = await foundGroup(ann);
  const groupId = group.dataContextId;
  const a = await openGroupStore(ann, groupId);
  const eve = newIdentity('Eve');
  await addMember(group, eve, Admin);
  await joinGroup(group, ben, Admin);
  const b = await openGroupStore(ben, groupId);
  await converge(a, b);
  const rolesOf = (userId: string) =>
    Promise.all([a, b].map(({ dataContext }) => GroupMembers(dataContext).roleOf(userId)));

  const dan = newIdentity('Dan');
  // Eve's grant gets a random id, while Ann's removal below goes by the id derived from group and
  // user. Dan thus has two records under one user id, and so far only Ben's store holds this one.
  const second = signedMembership(groupId, eve, dan, Reader, { groupMemberId: newid() });
  await b.receive([membershipChange(second)], eve.user);
  // Without the pause both grants could fall in the same millisecond, and Ann's would not surely
  // be the later one.
  await delay(5);
  await addMember(group, dan, Writer); // Ann has not heard of that
  const bens = GroupMembers(b.dataContext);
  // The stores have not met since Eve's grant, so the row found here is the one with the random
  // id. The spread keeps that id, and Ben's new role for Dan is therefore written to the second
  // record, not to Ann's.
  const { publicKey: _, ...seen } = (await bens.findOne(membershipFilter({ groupId, ...dan })))!;
  await bens.signAndSave({ ...seen, role: Admin });
  const groupMemberId = deterministicGroupMemberId(groupId, dan.userId);
  await delay(1000); // a new role is dated as long after the grant
  // Ann's store knows neither Eve's grant nor Ben's, so this removal names the first record only.
  // Once the stores meet, it must end Dan's role under the other id as well.
  await GroupMembers(group).delete(groupMemberId);
  await converge(a, b);
  assert.deepEqual(await rolesOf(dan.userId), [None, None]);

  // A Writer can delete what is there twice, but not the removal.
  const wim = newIdentity('Wim');
  await addMember(group, wim, Writer);
  // The row can still be read after its deletion, and its signedAt is now the date of the removal.
  const { signedAt = 0 } = (await GroupMembers(group).get(groupMemberId))!;
  const third = signedMembership(groupId, eve, dan, Reader, {
    groupMemberId: newid(),
    signedAt: 1,
  });
  const about = { tableName: groupMembersTableName, recordId: groupMemberId };
  // At signedAt + 1 the delete is newer than the removal it aims at, so its date alone is no
  // reason to pass it over. If it took the removal away, an older grant under another id could
  // bring Dan back.
  const end = forgeChange({ ...about, op: 'delete', createdAt: signedAt + 1 });
  await a.receive([membershipChange(third), end], wim.user);
  await converge(a, b);
  assert.deepEqual(await rolesOf(dan.userId), [None, None]);
});

test('a removed Admin stays out, though they had put in themselves under a second id', async () => {
  const [ann, ben] = [await openPerson('Ann'), await openPerson('Ben')];
  const group = await foundGroup(ann);
  const groupId = group.dataContextId;
  const eve = newIdentity('Eve');
  await addMember(group, eve, Admin);
  await joinGroup(group, ben, Admin);
  const [a, b] = [await openGroupStore(ann, groupId), await openGroupStore(ben, groupId)];
  const asWriter = (changes?: object) =>
    membershipChange(signedMembership(groupId, eve, eve, Writer, changes));
  // The word is dated a millisecond ahead, later than the grant that made Eve an Admin. If the
  // latest date alone decided, Eve would now be a Writer. The lower role is what makes that
  // visible in the assertion below.
  await a.receive([asWriter({ groupMemberId: newid(), signedAt: Date.now() + 1 })], ben.user);
  await converge(a, b);
  const bens = GroupMembers(b.dataContext);
  const seen = (await bens.findOne(membershipFilter({ groupId, ...eve })))!;
  assert.equal(seen.role, Admin); // nobody gives themselves a role
  await bens.delete(seen);
  const { signedAt = 0 } = (await bens.get(seen.groupMemberId))!;
  // Again Eve's word is the newest, one millisecond after the removal. Ben brings it and is still
  // an Admin, so what counts against it is who signed it, not who passes it on.
  await a.receive([asWriter({ signedAt: signedAt + 1 })], ben.user);
  // The stores exchange before each of the two looks, so the second also shows that a further
  // round brings nothing back.
  for (const members of [GroupMembers(group), bens]) {
    await converge(a, b);
    assert.equal(await members.roleOf(eve.userId), None);
  }
});

test('a removed Admin decides nothing more, though they had put the key of whoever removes them on their own row', async () => {
  const [ann, ben] = [await openPerson('Ann'), await openPerson('Ben')];
  const group = await foundGroup(ann);
  const groupId = group.dataContextId;
  const [eve, dan] = [newIdentity('Eve'), newIdentity('Dan')];
  await joinGroup(group, ben, Admin);
  await addMember(group, eve, Admin);
  await addMember(group, dan, Writer);
  const [a, b] = [await openGroupStore(ann, groupId), await openGroupStore(ben, groupId)];
  const { publicKey } = ben.keys;
  const says = (member: Identity, role: GroupMemberRole, changes = {}) =>
    membershipChange(signedMembership(groupId, eve, member, role, changes));
  // Eve signs their own row with Ben's public key on it, so that one key now leads to two user
  // ids. Eve's removal, which Ben signs next, must still count as Ben's decision.
  await a.receive([says(eve, Admin, { publicKey })], ben.user);
  await converge(a, b);
  await GroupMembers(b.dataContext).delete(deterministicGroupMemberId(groupId, eve.userId));
  await converge(a, b);
  // Both devices know of Eve's removal by now. Ann let Dan in, so Dan has to stay a Writer
  // whatever Eve signs.
  await a.receive([says(dan, None, { deleted: true })], ben.user);
  await converge(a, b);
  for (const { dataContext } of [a, b]) {
    const roles = [eve, dan].map(({ userId }) => GroupMembers(dataContext).roleOf(userId));
    assert.deepEqual(await Promise.all(roles), [None, Writer]);
  }
});

test('a role that no row can keep as it was signed counts for nobody, who would decide on unseen', async () => {
  const ann = await openPerson('Ann');
  const group = await foundGroup(ann);
  const groupId = group.dataContextId;
  const [eve, dan] = [newIdentity('Eve'), newIdentity('Dan')];
  await addMember(group, eve, Admin);
  await addMember(group, dan, Writer);
  const a = await openGroupStore(ann, groupId);
  // The cast lets through what the types would refuse: a role half a step below Admin, and a
  // membership with a field too many. Eve is an Admin at this point, so it is the form of the word
  // that must keep it from counting.
  for (const odd of [{ role: Admin - 0.5 }, { role: Admin, more: 1 }] as object[]) {
    await a.receive([membershipChange(signedMembership(groupId, eve, dan, Admin, odd))], eve.user);
    const row = await GroupMembers(group).findOne(membershipFilter({ groupId, ...dan }));
    // The stored row and the role worked out for the user are compared separately, since a bad
    // version might change one and not the other.
    assert.deepEqual([row?.role, await GroupMembers(group).roleOf(dan.userId)], [Writer, Writer]);
  }
});

test('nobody is back because whoever had removed them has a new key, or because they have left and have one', async () => {
  const identities = ['Ann', 'Ben', 'Eve'].map((name) =>
    anchored(newIdentity(name), anchorAt(name)),
  );
  // The fetcher below looks into this map at every call. Replacing an entry later is therefore
  // enough for devices to be told of a new key.
  const latest = new Map(identities.map((identity) => [identity.userId, identity]));
  setAnchorFetcher(async (_anchor, userId) => listing(latest.get(userId)!, 0));
  const [ann, ben, eve] = [
    await openPerson(identities[0]),
    await openPerson(identities[1]),
    await openPerson(identities[2]),
  ];
  const group = await foundGroup(ann);
  const groupId = group.dataContextId;
  const a = await openGroupStore(ann, groupId);
  await joinGroup(group, ben, Admin);
  await joinGroup(group, eve, Admin);
  const [b, e] = [await openGroupStore(ben, groupId), await openGroupStore(eve, groupId)];
  const [dan, fay] = [newIdentity('Dan'), newIdentity('Fay')];
  for (const one of [dan, fay]) await addMember(group, one, Writer);
  for (const one of [b, e]) await one.pullFrom(a);
  const idOf = ({ userId }: Identity) => deterministicGroupMemberId(groupId, userId);
  await GroupMembers(b.dataContext).delete(idOf(dan));
  await GroupMembers(e.dataContext).delete(idOf(fay));
  // Eve leaves by signing None and the deleted mark on their own row. Their present key then
  // stands behind both this and Fay's removal, and both must outlast the change of key below.
  const farewell = {
    ...(await GroupMembers(e.dataContext).get(idOf(eve)))!,
    role: None,
    deleted: true,
  };
  await GroupMembers(e.dataContext).signAndSave(farewell);
  for (const one of [b, e, b]) await a.pullFrom(one);
  const members = GroupMembers(group);
  const rolesNow = () => Promise.all([dan, fay, eve].map(({ userId }) => members.roleOf(userId)));
  assert.deepEqual(await rolesNow(), [None, None, None]);

  for (const [store, before] of [
    [b, ben],
    [e, eve],
  ] as const) {
    const next = rotated(before);
    // The anchor has to list the new key before Ann's device asks for it, so the map is changed
    // ahead of the rounds below.
    latest.set(next.userId, next);
    await writeResolvedUserKey(store.dataContext, { ...next.user });
    // The public key tells whose signatures are to be replaced, and the secret key is the new one
    // that signs in their place.
    const change = { signedByKey: before.keys.publicKey, secretKey: next.keys.secretKey };
    await resignGroupAuthority(store.dataContext, change);
    const isMember = store === b;
    // Ben is still a member and comes in under the new key. Eve has left, so their peer stays as
    // asPeerOf gives it.
    const peer = { ...store.asPeerOf(a), ...(isMember && { publicKey: next.keys.publicKey }) };
    // The anchors are asked beside the first try.
    for (let round = 0; round < 3; round++) {
      await a.sync.fetchRekeyedProfile(peer);
      await a.sync.fetchLostGrants(peer);
      await delay(50);
      await a.sync.settle();
    }
    const known = await Users(group).get(next.userId);
    // Eve's as well, since Ann's device has signed for what rested on her former key.
    assert.equal(known?.publicKey, next.keys.publicKey);
    assert.deepEqual(await rolesNow(), [None, None, None]);
  }
  // A fresh grant to Eve's new key works, so the None above came from the leaving and is no
  // lasting bar.
  await addMember(group, latest.get(eve.userId)!, Reader);
  assert.equal(await members.roleOf(eve.userId), Reader);
});

test('whom somebody had made an Admin under an early date outranks no earlier Admin once that word is signed for', async (t) => {
  const startedAt = Date.now();
  let hour = 0;
  // Time stands still between steps and jumps by 3,600,000 ms with each hour++. The hour is not
  // set back for the second pass, so the dates of its group lie after those of the first.
  t.mock.method(Date, 'now', () => startedAt + hour * 3_600_000);
  for (const leaves of [false, true]) {
    const [ann, ben, mo] = [await openPerson('Ann'), await openPerson('Ben'), newIdentity('Mo')];
    const group = await foundGroup(ann);
    const groupId = group.dataContextId;
    const sam = newIdentity('Sam');
    const { signedAt = 0 } = await addMember(group, sam, Writer);
    hour++;
    await joinGroup(group, ben, Admin);
    hour++;
    await addMember(group, mo, Admin);
    const [a, b] = [await openGroupStore(ann, groupId), await openGroupStore(ben, groupId)];
    const tell = (by: Identity, member: Identity, role: GroupMemberRole, changes = {}) =>
      a.receive([membershipChange(signedMembership(groupId, by, member, role, changes))], by.user);
    // Mo dates Sam's promotion one second after Sam was let in. Ben became an Admin an hour after
    // that and Mo two hours after, so by this date Sam would have led before either of them.
    await tell(mo, sam, Admin, { signedAt: signedAt + 1000 });
    await converge(a, b);
    hour++;
    if (leaves) await tell(mo, mo, None, { deleted: true });
    else await GroupMembers(group).delete(deterministicGroupMemberId(groupId, mo.userId));
    await converge(a, b);
    await converge(a, b);
    // Sam must still be an Admin with Mo gone, or the contest with Ben below would prove nothing.
    assert.equal(await GroupMembers(group).roleOf(sam.userId), Admin);

    hour++;
    await GroupMembers(b.dataContext).delete(deterministicGroupMemberId(groupId, sam.userId));
    // Ann's device hears this before it learns that Ben has removed Sam, since the stores meet
    // only afterwards. If Sam's early date counted, Sam would outrank Ben and this word would
    // stand.
    await tell(sam, ben, None);
    await a.meet(b, true);
    await b.meet(a, await a.sync.mayRead(b));
    for (const { dataContext } of [a, b]) {
      const roles = [ben, sam].map(({ userId }) => GroupMembers(dataContext).roleOf(userId));
      assert.deepEqual(await Promise.all(roles), [Admin, None], `leaves: ${leaves}`);
    }
  }
});

test('whoever was removed stays out when whoever removed them goes, or somebody on whose word they were an Admin', async (t) => {
  const startedAt = Date.now();
  let hour = 0;
  t.mock.method(Date, 'now', () => startedAt + hour * 3_600_000);
  // Each case names who goes, the role they are left with, and whether Dan had already left by
  // their own word. Cat made Dan an Admin, and Dan removed Gus, so Gus's removal rests on Dan
  // directly and on Cat at one remove.
  for (const [goes, roleLeft, hasLeft] of [
    ['cat', None, false],
    ['cat', Writer, false],
    ['cat', None, true],
    ['dan', None, true],
  ] as const) {
    const ann = await openPerson('Ann');
    const [cat, dan, gus] = [newIdentity('Cat'), newIdentity('Dan'), newIdentity('Gus')];
    const group = await foundGroup(ann);
    const groupId = group.dataContextId;
    const { signedAt = 0 } = await addMember(group, dan, Writer);
    await addMember(group, gus, Reader);
    hour++;
    const catsRow = await addMember(group, cat, Admin);
    const a = await openGroupStore(ann, groupId);
    const tell = (by: Identity, member: Identity, role: GroupMemberRole, changes = {}) =>
      a.receive([membershipChange(signedMembership(groupId, by, member, role, changes))], by.user);
    // The date is one second after Dan was let in, though Cat became an Admin only an hour later.
    await tell(cat, dan, Admin, { signedAt: signedAt + 1000 });
    hour++;
    await tell(dan, gus, None, { deleted: true });
    hour++;
    if (hasLeft) await tell(dan, dan, None, { deleted: true });
    const members = GroupMembers(a.dataContext);
    const rolesNow = () => Promise.all([dan, gus].map(({ userId }) => members.roleOf(userId)));
    assert.deepEqual(await rolesNow(), [hasLeft ? None : Admin, None]);
    hour++;
    const row = goes === 'cat' ? catsRow : (await members.findOne({ userId: dan.userId }))!;
    // Only a full removal carries the deleted mark. With Writer, Cat loses the right to decide but
    // stays in the group.
    const change = { role: roleLeft, ...(roleLeft === None && { deleted: true }) };
    await members.signAndSave({ ...row, ...change });
    await a.sync.settle();
    // The roles are the same as before the change: Gus stays out, and Dan keeps whatever they had.
    assert.deepEqual(await rolesNow(), [hasLeft ? None : Admin, None], `${goes}, ${roleLeft}`);
  }
});

test('nobody goes with an Admin or comes back, whoever is looked at first, and also if the program ends meanwhile', async (t) => {
  const startedAt = Date.now();
  let hour = 0;
  t.mock.method(Date, 'now', () => startedAt + hour * 3_600_000);
  const ann = await openPerson('Ann');
  const [cat, eve, fay] = [newIdentity('Cat'), newIdentity('Eve'), newIdentity('Fay')];
  const [dan, gus, hal] = [newIdentity('Dan'), newIdentity('Gus'), newIdentity('Hal')];
  const [ivy, jan] = [newIdentity('Ivy'), newIdentity('Jan')];
  const group = await foundGroup(ann);
  const groupId = group.dataContextId;
  for (const member of [gus, hal, ivy, jan]) await addMember(group, member, Reader);
  await addMember(group, dan, Writer);
  hour++;
  const { signedAt = 0, ...catsRow } = await addMember(group, cat, Admin);
  const a = await openGroupStore(ann, groupId);
  const out = { deleted: true };
  const back = { deleted: false };
  // The words build a chain: Cat makes Eve an Admin, Eve makes Fay one, and both Fay and Cat
  // promote Dan. Hal and Ivy are each removed by one of Cat and Fay and let back in by the other,
  // so both directions are covered when Cat goes.
  for (const [by, member, role, changes] of [
    [cat, eve, Admin],
    [eve, fay, Admin],
    [fay, dan, Admin, { signedAt: signedAt + 1000 }], // neither has heard of the other
    [cat, dan, Admin, { signedAt: signedAt + 1300 }],
    [dan, gus, None, out],
    [cat, hal, None, out],
    [fay, hal, Reader, back],
    [fay, ivy, None, out],
    [cat, ivy, Reader, back],
    [fay, jan, None, out],
  ] as const) {
    // Each word is signed an hour after the one before, except the two on Dan, which are dated
    // 1000 and 1300 ms after Cat's own grant.
    hour++;
    const word = signedMembership(groupId, by, member, role, changes);
    await a.receive([membershipChange(word)], by.user);
  }
  const members = GroupMembers(a.dataContext);
  const rolesNow = () =>
    Promise.all([dan, gus, hal, ivy].map((member) => members.roleOf(member.userId)));
  assert.deepEqual(await rolesNow(), [Admin, None, Reader, Reader]);
  hour++;
  // Recording starts only now, so the list holds just what Cat's removal sets off.
  const written: string[] = [];
  members.dataChanged.subscribe(({ dataObject }) => written.push(dataObject.userId));
  await members.signAndSave({ ...catsRow, role: None, deleted: true });
  await a.sync.settle();
  assert.deepEqual(await rolesNow(), [Admin, None, Reader, Reader]);
  const inOrder = written.filter((id) => [jan, fay, eve, cat].some(({ userId }) => userId === id));
  // Jan passes the filter but is missing here, so any write to Jan's row fails the test. Comparing
  // sets leaves open in which order Fay and Eve come and whether a row is written twice.
  assert.deepEqual(new Set(inOrder), new Set([fay, eve, cat].map(({ userId }) => userId)));
  // Cat's row has to be the last of these. If the program ends earlier, Cat's removal is not yet
  // stored, and the work can begin again from there.
  assert.equal(inOrder.at(-1), cat.userId);
});

test('whoever leaves, and is let in again as a Reader, has made nobody an Admin, and takes along nobody whom others had let in', async (t) => {
  const startedAt = Date.now();
  let hour = 0;
  t.mock.method(Date, 'now', () => startedAt + hour * 3_600_000);
  const ann = await openPerson('Ann');
  const [mo, gus, dan] = [newIdentity('Mo'), newIdentity('Gus'), newIdentity('Dan')];
  const group = await foundGroup(ann);
  const groupId = group.dataContextId;
  for (const one of [gus, dan]) await addMember(group, one, Reader);
  const a = await openGroupStore(ann, groupId);
  const members = GroupMembers(a.dataContext);
  // Both passes use the same group, so in the second one Mo is raised from Reader to Admin again
  // and the words of the first are still in the store. Ben gets no store here and is never heard
  // from.
  for (const isBenAway of [false, true]) {
    // He may have removed Mo.
    if (isBenAway) await addMember(group, newIdentity('Ben'), Admin);
    const { signature: _, signedAt = 0, ...grant } = await addMember(group, mo, Admin);
    hour++;
    // The last word makes Gus an Admin as of three seconds after Mo's own grant, yet it arrives
    // after Mo's leaving. Its date falls in Mo's time as an Admin, and it must not count even so.
    for (const word of [
      signedMembership(groupId, mo, { ...ann, userId: newid() }, Admin), // made up, under her key
      signedMembership(groupId, mo, gus, Founder, { signedAt: signedAt + 2000 }),
      signedMembership(groupId, mo, mo, None, { deleted: true }),
      signedMembership(groupId, mo, gus, Admin, { signedAt: signedAt + 3000 }),
    ]) {
      await a.receive([membershipChange(word)], gus.user);
      hour++;
    }
    await members.signAndSave({ ...grant, role: Reader, signature: '' });
    await a.sync.settle();
    const roles = [mo, gus, dan].map(({ userId }) => members.roleOf(userId));
    // Dan appears in none of Mo's words and shows that members let in by Ann are left alone.
    assert.deepEqual(await Promise.all(roles), [Reader, Reader, Reader], `${isBenAway}`);
  }
});
