/*
 * Runs group admission from end to end: an approver signs and boxes an approval for a joiner's
 * public keys, the joiner imports it, and the test then reads roles, secrets and rows from the
 * stores of whoever is concerned. Most tests are built from `approve` followed by `take`, and
 * those about false approvals spread changes over a valid one between the two steps. People do not
 * share a store, so a change made by one reaches another only by an approval, by a row that the
 * test saves by hand, or by converging synced stores. The anchor fetcher is shared by the whole
 * process, so tests that set it also register a reset.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { anchorAt, anchored, listing } from '../../test/support/anchors';
import { approveJoiner } from '../../test/support/approve-joiner';
import { openGroupStore } from '../../test/support/group-store';
import {
  addMember,
  foundGroup,
  type Identity,
  newIdentity,
  openPerson,
  type Person,
  rotated,
  signedMembership,
  withSecretsOf,
} from '../../test/support/people';
import { converge, membershipChange, SyncedStore } from '../../test/support/synced-stores';
import { boxDataWithKeys } from '../crypto/boxes';
import { newKeys } from '../crypto/keys';
import { signObjectWithSecretKey } from '../crypto/signatures';
import { getGroupAuthority, getUserRole } from '../data/authority/authority';
import { Devices, deviceOwnerStatement } from '../data/devices/devices';
import { Groups } from '../data/groups/groups';
import { removeGroup, restoreGroup } from '../data/groups/lifecycle';
import { GroupMembers } from '../data/groups/members';
import { readGroupSecretKey } from '../data/groups/secret-key';
import { generateGroupShare } from '../data/groups/share';
import { keySucceeds, signUserObject } from '../data/users/signing';
import { setUserTrustLevel } from '../data/users/trust-levels';
import { Users, writeResolvedUserKey } from '../data/users/users';
import { getTrustLevelFn } from '../device-links/trust';
import { setAnchorFetcher } from '../identity/anchor-hooks';
import { acceptRecovery } from '../key-resolution/accept-recovery';
import { MAX_LETTER_LENGTH } from '../services/mail';
import { GroupMemberRole, TrustLevel } from '../system/levels';
import { newid } from '../util/ids';
import { type GroupApproval, groupApprovalSchema } from './approval-message';
import { importGroupApproval } from './import-approval';
import { bumpInviteEpoch, currentInviteEpoch } from './invite-epoch';

/**
 * `None` counts as a role: `getUserRole` returns it for an id or key to which the group grants
 * nothing, so the tests compare with it and not with undefined.
 */
const { None, Reader, Writer, Admin, Owner, Founder } = GroupMemberRole;

/**
 * Hands over nothing but the joiner's public half, so a plain Identity without an open store will
 * do as joiner. The approver's device id is new on each call, so two approvals by one person name
 * different devices.
 */
async function approve(by: Person, groupId: string, joiner: Identity, role: GroupMemberRole) {
  const { userId, publicKey, publicBoxKey } = joiner.user;
  const approval = await approveJoiner(by.userContext, {
    groupId,
    role,
    joiner: { userId, publicKey, publicBoxKey },
    approverKeys: by.keys,
    approverDeviceId: newid(),
  });
  // Parsing makes a message that the approver built but the schema refuses fail here, before a
  // joiner sees it.
  return groupApprovalSchema.parse(approval);
}

/**
 * Needs a joiner with an open store, since the import writes there. It runs inside `withSecretsOf`
 * for that same joiner.
 */
function take(joiner: Person, approval: GroupApproval) {
  return withSecretsOf(joiner, () =>
    importGroupApproval(joiner.userContext, approval, joiner.keys),
  );
}

/**
 * Reads with the person's own secret key. Equal results for two people therefore show that both
 * can open their own copy, not merely that a row exists.
 */
function secretOf({ userContext, keys }: Person, groupId: string) {
  return readGroupSecretKey(userContext, groupId, keys.secretKey);
}

/** What a handshake leaves of a user. */
function placeholderOf({ user: { signature: _, ...row } }: Identity) {
  return row;
}

/** A handshake with one of the person's devices. */
function meet(person: Person, { userId, keys: { publicKey, publicBoxKey } }: Identity) {
  // The name is 'Ann' for whoever is met and the device id is new, so two meetings of one person
  // differ in user id and keys alone. The result is the trust level, which callers compare.
  const rate = getTrustLevelFn(person.user, undefined, person.userContext);
  return rate({ userId, deviceId: newid(), publicKey, publicBoxKey, userName: 'Ann' }, true);
}

/**
 * Ann founds the group and is its one member at first. Bob and Cat have open stores but do not
 * belong to it yet. `group` is Ann's own view of the data; another member's view comes from their
 * own `userContext.getDataContext(groupId)`.
 */
async function newGroup(founderName = 'Ann') {
  const [ann, bob, cat] = [await openPerson(founderName), await openPerson(), await openPerson()];
  const group = await foundGroup(ann);
  return { ann, bob, cat, group, groupId: group.dataContextId };
}

test('a joiner counts, holds the secret, and may approve up to their own role', async () => {
  const { ann, bob, cat, groupId } = await newGroup('A'.repeat(128));
  await take(bob, await approve(ann, groupId, bob, Admin));
  await bob.userContext.syncMyUserToAllGroups();
  // Bob is an Admin, so Owner is above him and refused, while Writer in the next step is below him
  // and granted.
  await assert.rejects(
    approve(bob, groupId, cat, Owner),
    /Cannot grant a role higher than your own/,
  );
  await take(cat, await approve(bob, groupId, cat, Writer));

  assert.equal(await getUserRole(groupId, cat.userId, cat.userContext), Writer);
  // The secret has gone from Ann to Bob and from Bob to Cat, boxed anew for each, and must come
  // out unchanged.
  assert.equal(await secretOf(cat, groupId), await secretOf(ann, groupId));
  // Cat offers Writer, which is her own role, so it is the minimum rank for approving that stops
  // her and not the comparison with the role on offer.
  await assert.rejects(approve(cat, groupId, ann, Writer), /Only Admin or higher members/);
  await assert.rejects(approve(ann, newid(), cat, Writer), /Group not found/);
});

test('whoever was only invited does not seem to have come once somebody else joins', async () => {
  const { ann, bob, cat, group, groupId } = await newGroup();
  await Users(ann.personal).save({ ...cat.user }); // as she knows him from another group
  // Cat does not take this approval, so she stays invited. The signed row that Ann holds in her
  // personal store must not be copied into the group on that account.
  await approve(ann, groupId, cat, Writer);
  await take(bob, await approve(ann, groupId, bob, Writer));
  const bobsGroup = bob.userContext.getDataContext(groupId);
  // Ann's row serves as the counterpart: a member who is really there has a signature in Bob's
  // copy. Without this check, a seed that dropped all signatures would pass the loop below.
  assert.ok((await Users(bobsGroup).get(ann.userId))?.signature);
  for (const one of [group, bobsGroup]) {
    assert.equal((await Users(one).get(cat.userId))?.signature, undefined);
  }
});

test('a group with more Admins than a message holds can still admit', async () => {
  const { ann, bob, cat, group, groupId } = await newGroup();
  const crowd = Array.from({ length: 25 }, () => newIdentity());
  // Bob joins before the crowd does, so his approval cannot contain them. That is why the loop
  // saves each of their rows into his store as well as into Ann's.
  await take(bob, await approve(ann, groupId, bob, Admin));
  const bobsGroup = bob.userContext.getDataContext(groupId);
  for (const admin of crowd) {
    const membership = await addMember(group, admin, Owner);
    await Users(bobsGroup).save({ ...admin.user });
    await GroupMembers(bobsGroup).save(membership);
  }
  // An ordinary Admin approves here, with 25 Owners beside him, so the message has to leave some
  // of them out and still let Cat's store work out that Bob's grant counts.
  await take(cat, await approve(bob, groupId, cat, Writer));
  assert.equal(await getUserRole(groupId, cat.userId, cat.userContext), Writer);
});

test('an approval fits into a letter, whatever a member has written into their profile', async () => {
  const { ann, bob, group, groupId } = await newGroup();
  const eve = newIdentity('Eve');
  await addMember(group, eve, Reader);
  // The key in this one link is already MAX_LETTER_LENGTH characters long, so an approval that
  // copied Eve's profile whole could not fit.
  const link = { publicKey: 'x'.repeat(MAX_LETTER_LENGTH), issuedAt: '', signature: '' };
  // Eve signs the oversized profile with her own key, so it cannot be left out merely for a bad
  // signature.
  const profile = signUserObject({ ...eve.user, keySuccession: [link] }, eve.keys.secretKey);
  await Users(group).save(profile);
  const approval = await approve(ann, groupId, bob, Writer);
  assert.ok(JSON.stringify(approval).length < MAX_LETTER_LENGTH / 2);
  // Importing the result shows that what was left out for size is not needed for joining.
  await take(bob, approval);
});

test('an approval names the device that was heard of last of each other member who writes', async () => {
  const { ann, bob, cat, group, groupId } = await newGroup();
  const [wim, rio] = [newIdentity('Wim'), newIdentity('Rio')];
  await addMember(group, cat, Admin);
  await addMember(group, wim, Writer);
  await addMember(group, rio, Reader);
  const now = new Date();
  // The owner signs a statement over device id and user id, so the signature does not carry over
  // to another device. With `isSigned` false the spread adds nothing and the row has no
  // `ownerSignature` at all.
  const deviceOf = ({ userId, keys }: Identity, lastSeen: Date, isSigned = true) => {
    const deviceId = newid();
    const statement = deviceOwnerStatement({ deviceId, userId });
    const ownerSignature = signObjectWithSecretKey(statement, keys.secretKey).signature;
    const row = { deviceId, userId, firstSeen: now, lastSeen, trustLevel: TrustLevel.NewDevice };
    return { ...row, ...(isSigned && { ownerSignature }) };
  };
  const latest = deviceOf(cat, now);
  // Two rivals to Cat's `latest`: one signed but last seen in 1970, one at least 9 ms newer but
  // unsigned. Choosing by time alone would take the second, so a device needs its owner's
  // signature before its time counts.
  const others = [deviceOf(cat, new Date(0)), deviceOf(cat, new Date(Date.now() + 9), false)];
  const ofWriter = deviceOf(wim, now);
  // The wanted row is saved between its rivals, so neither the first nor the last one stored is
  // the right answer by accident.
  for (const row of [others[0]!, latest, others[1]!, ofWriter, deviceOf(rio, now)]) {
    await Devices(group).save(row);
  }
  const { seed, approverDeviceId } = await approve(ann, groupId, bob, Writer);
  const deviceIds = seed.devices.map(({ deviceId }) => deviceId);
  // The approver's own device comes first, then one for Cat and one for Wim. Cat's three rows
  // shrink to one, and Rio's is missing because a Reader does not write.
  assert.deepEqual(deviceIds, [approverDeviceId, latest.deviceId, ofWriter.deviceId]);

  // Whoever approves may name devices that there are not.
  const approval = await approve(ann, groupId, bob, Writer);
  // Dropping the first entry leaves Cat's and Wim's. The invented one copies Cat's and changes the
  // device id, which is part of the statement that an owner signs.
  const claimed = approval.seed.devices.slice(1);
  const devices = [{ ...claimed[0]!, deviceId: newid() }, ...claimed];
  await take(bob, { ...approval, seed: { ...approval.seed, devices } });
  const noted = await Devices(bob.userContext.getDataContext(groupId)).list({
    userId: { $in: [cat.userId, wim.userId] },
  });
  const notedIds = noted.map(({ deviceId }) => deviceId);
  assert.deepEqual(new Set(notedIds), new Set([latest.deviceId, ofWriter.deviceId]));
  // The devices are noted in the group's store alone. An approval for one group adds nothing about
  // Cat's devices to Bob's personal store.
  assert.equal(await Devices(bob.personal).count({ userId: cat.userId }), 0);
});

test('a removed member is admitted again, and the group comes back to their list', async () => {
  const { ann, bob, group, groupId } = await newGroup();
  const first = await approve(ann, groupId, bob, Writer);
  await take(bob, first);
  await GroupMembers(group).delete(first.membership);
  // A deleted membership can still be read, as a row that records the removal. Saving that row in
  // Bob's store stands in for a sync, so he knows that he was removed before he is approved again.
  const removal = (await GroupMembers(group).get(first.membership.groupMemberId))!;
  await GroupMembers(bob.userContext.getDataContext(groupId)).save(removal);
  await removeGroup(bob.userContext, groupId);
  await take(bob, await approve(ann, groupId, bob, Writer));
  // Both views are checked, because the new grant has to outweigh the recorded removal in Ann's
  // store and in Bob's.
  for (const { userContext } of [ann, bob]) {
    assert.equal(await getUserRole(groupId, bob.userId, userContext), Writer);
  }
  assert.deepEqual(bob.userContext.groupIds(), [groupId]);
});

test('an Admin lets the founder, or an Owner, back in after the loss of their only device', async () => {
  const { ann, bob, cat, groupId } = await newGroup();
  await take(bob, await approve(ann, groupId, bob, Admin));
  const olga = await openPerson('Olga');
  const toOlga = await approve(ann, groupId, olga, Owner);
  // Olga was approved after Bob had joined, so he learns of her Owner role by this row. Without it
  // he would have no reason to give her more than he grants.
  await GroupMembers(bob.userContext.getDataContext(groupId)).save(toOlga.membership);
  for (const [person, role] of [
    [ann, Founder],
    [olga, Owner],
  ] as const) {
    const newDevice = await openPerson(person);
    // Bob can offer no more than Admin, yet the role read afterwards is Founder for Ann and Owner
    // for Olga. Under an unchanged key, an approval from below gives access back and does not
    // lower the role.
    await take(newDevice, await approve(bob, groupId, person, Admin));
    assert.equal(await getUserRole(groupId, person.userId, newDevice.userContext), role);
    assert.equal(await secretOf(newDevice, groupId), await secretOf(bob, groupId));
  }

  // Cat's keys under Ann's user id. No anchor speaks for the change of key, so Bob's side refuses
  // before anything is granted.
  const impostor = { ...cat, user: { ...cat.user, userId: ann.userId } };
  await assert.rejects(approve(bob, groupId, impostor, Admin), /Key change is not confirmed/);
});

/**
 * Brings the group's data to the same state for the people named, then ends the syncing. Later
 * changes do not spread between them until this is called again.
 */
async function meetInGroup(groupId: string, ...people: Person[]): Promise<void> {
  const stores = await Promise.all(people.map((person) => openGroupStore(person, groupId)));
  await converge(...stores);
  for (const { sync } of stores) await sync.dispose();
}

/** Ann has founded a group and lost all devices. Bob has let her in again, under the key that her anchors list now. */
async function newGroupOfRecovered(t: TestContext) {
  // Set before any step that may look at the delay. The reset is registered right after it, so it
  // also runs when a later step of the setup throws.
  process.env.ORVEL_RECOVERY_DELAY_MS = '0';
  t.after(() => {
    delete process.env.ORVEL_RECOVERY_DELAY_MS;
    setAnchorFetcher(undefined);
  });
  const lost = await openPerson(anchored(newIdentity('Ann'), anchorAt('ann')));
  const groupId = (await foundGroup(lost)).dataContextId;
  const bob = await openPerson('Bob');
  await take(bob, await approve(lost, groupId, bob, Owner));
  await meetInGroup(groupId, lost, bob);
  // Signed while the lost key is still the founder's key in use. It belongs to a second group and
  // is returned so that a test can take it after the recovery.
  const inviteToOther = await approve(lost, (await foundGroup(lost)).dataContextId, bob, Writer);
  // Same user id and same anchor as before, but new keys and no link from the old ones. Only what
  // the anchors list connects the two.
  const recovered = anchored(newIdentity('Ann', lost.userId), anchorAt('ann'));
  const ann = await openPerson(recovered, { storeId: newid() });
  // The fetcher has to list the new key before Bob meets Ann, since the anchors are what confirms
  // it to him. After that he can approve her.
  setAnchorFetcher(async () => listing(ann));
  await meet(bob, ann);
  await take(ann, await approve(bob, groupId, ann, Admin));
  return { ann, bob, groupId, inviteToOther };
}

test('whoever has met the founder only since she recovered can join by her own invite', async (t) => {
  const { ann, bob, groupId } = await newGroupOfRecovered(t);
  const dan = await openPerson('Dan');
  // Dan has Ann as a Known contact under the new key alone, while the group was founded under the
  // lost one. The two keys look unrelated to him.
  await Users(dan.personal).save({ ...ann.user });
  await setUserTrustLevel(ann.userId, TrustLevel.Known, dan.personal);
  // Anybody else could have made up that she founded it.
  const byBob = await approve(bob, groupId, dan, Writer);
  await assert.rejects(
    take(dan, byBob),
    /founder has another key.* Or ask the founder for an invite/,
  );
  // Group, joiner and role are the same as in the refused approval. The difference is that Ann
  // signs, with the very key that Dan knows her by.
  await take(dan, await approve(ann, groupId, dan, Writer));
  const { publicKey } = ann.keys;
  // Admin is what Bob granted to the new key. The recovered key does not become Founder in Dan's
  // view.
  assert.equal(await getUserRole(groupId, ann.userId, dan.userContext, publicKey), Admin);
});

test("a founder who has recovered stays a member on another's new computer, and on the old one", async (t) => {
  const { ann, bob, groupId, inviteToOther } = await newGroupOfRecovered(t);
  const second = await openPerson(bob, { storeId: newid() });
  const computers = [bob, second];
  const open = (user: Person) => SyncedStore.open({ user, groupId: null });
  const personalStores = await Promise.all(computers.map(open));
  // The personal stores go first, so that the second computer hears of the group before it opens
  // the group's store. The pass after the group sync lets them exchange whatever that has changed.
  await converge(...personalStores);
  await meetInGroup(groupId, ...computers);
  await converge(...personalStores);
  for (const { userContext } of computers) {
    const { publicKey } = ann.keys;
    assert.equal(await getUserRole(groupId, ann.userId, userContext, publicKey), Admin);
  }
  await take(second, inviteToOther); // which names the lost key
});

test('a founder who has returned and was blocked gets a role for the new key alone', async () => {
  const { ann, bob, groupId } = await newGroup();
  await take(bob, await approve(ann, groupId, bob, Admin));
  const returned = newIdentity('Ann', ann.userId);
  await writeResolvedUserKey(bob.personal, returned.user); // as once the anchors have confirmed it
  const { membership } = await approve(bob, groupId, returned, Writer);
  // The key is split off, so `grant` names the member but no key. The saves below must find the
  // key in the row that is already there.
  const { publicKey, ...grant } = membership;
  const members = GroupMembers(bob.userContext.getDataContext(groupId));
  // Two ways of blocking: by role alone, and with the row deleted as well. After either, raising
  // the role to Reader must bring back the same public key, or the role would no longer be tied to
  // the returned founder's new key.
  for (const change of [{ role: None }, { role: None, deleted: true }]) {
    await members.signAndSave({ ...grant, ...change });
    assert.equal(await members.roleOf(ann.userId), None);
    await members.signAndSave({ ...grant, role: Reader });
    assert.equal((await members.get(grant.groupMemberId))?.publicKey, publicKey);
    assert.equal(await members.roleOf(ann.userId), Reader);
  }
});

test('a joiner takes the real group row from an approver who once put the group aside', async () => {
  const { ann, bob, group, groupId } = await newGroup();
  const founded = (await Groups(group).get(groupId))!;
  // The inner call signs the row in the group's store first, then a copy goes to the personal
  // store. The next step changes the group's row to None, which leaves the personal copy out of
  // date with Reader.
  await Groups(ann.personal).save(
    await Groups(group).signAndSave({ ...founded, publicRole: Reader }),
  );
  const closed = await Groups(group).signAndSave({ ...founded, publicRole: None });
  await removeGroup(ann.userContext, groupId);
  await restoreGroup(ann.userContext, groupId);

  await take(bob, await approve(ann, groupId, bob, Writer));
  // A fresh id belongs to nobody, so its role is the public one. Reader here would mean that Bob
  // had received the outdated copy.
  assert.equal(await getUserRole(groupId, newid(), bob.userContext), None);
  await Groups(bob.userContext.getDataContext(groupId)).save(closed);
  assert.deepEqual((await generateGroupShare(groupId, ann.userContext)).group, closed);
});

test("a joiner under a member's id needs that member's key, or the anchors' word", async (t) => {
  const { ann, group, groupId } = await newGroup();
  const dan = anchored(newIdentity('Dan'), anchorAt('dan'));
  await addMember(group, dan, Admin);
  // Two people claim one user id here, so the role is asked for together with a key. By the id
  // alone, the member and the impostor could not be told apart.
  const roleOf = ({ userId, keys }: Identity) =>
    getUserRole(groupId, userId, ann.userContext, keys.publicKey);

  const impostor = newIdentity('Dan', dan.userId);
  await assert.rejects(approve(ann, groupId, impostor, Writer), /Key change is not confirmed/);
  assert.deepEqual([await roleOf(dan), await roleOf(impostor)], [Admin, None]);

  t.after(() => setAnchorFetcher(undefined));
  // The anchors list this key, but nothing links it to Dan's former one. Their word alone is not
  // enough for a recovery: Ann is sent to accept it herself first.
  const recovered = newIdentity('Dan', dan.userId);
  setAnchorFetcher(async () => listing(recovered));
  await assert.rejects(approve(ann, groupId, recovered, Writer), /recovered .* Identity → Account/);

  // A rotated key is linked to the one before it, and the anchors list it too, so no acceptance is
  // needed. Ann ranks above Dan, so her Writer replaces his Admin.
  const next = rotated(dan);
  setAnchorFetcher(async () => listing(next));
  await approve(ann, groupId, next, Writer);
  assert.equal(await roleOf(next), Writer);
});

// With a removed member, the deleted membership is what is left of Dan in the group. Both states
// must lead to the same refusal and the same way out.
for (const [state, isRemoved] of [
  ['removed', true],
  ['present', false],
] as const)
  test(`an Admin who knows a ${state} member through the group alone can accept the key that they recovered with`, async (t) => {
    const { ann, group, groupId } = await newGroup();
    const dan = anchored(newIdentity('Dan'), anchorAt('dan'));
    const membership = await addMember(group, dan, Writer);
    if (isRemoved) await GroupMembers(group).delete(membership);
    const recovered = newIdentity('Dan', dan.userId);
    t.after(() => setAnchorFetcher(undefined));
    setAnchorFetcher(async () => listing(recovered));
    await assert.rejects(
      approve(ann, groupId, recovered, Writer),
      /recovered .* Identity → Account/,
    );
    // The same approval that was refused above goes through after this call, so acceptance is the
    // one thing that was lacking.
    await acceptRecovery(ann.personal, dan.userId, recovered.keys.publicKey);
    await approve(ann, groupId, recovered, Writer);
    const { publicKey } = recovered.keys;
    assert.equal(await getUserRole(groupId, dan.userId, ann.userContext, publicKey), Writer);
    // The role moves to the new key instead of being shared: whoever still holds the lost one gets
    // None.
    const byLostKey = getUserRole(groupId, dan.userId, ann.userContext, dan.keys.publicKey);
    assert.equal(await byLostKey, None);
  });

test('whoever approves of somebody above them leaves that member the role and the profile by which the group goes', async (t) => {
  const { ann, bob, group, groupId } = await newGroup();
  const dan = anchored(newIdentity('Dan'), anchorAt('dan'));
  await addMember(group, dan, Owner);
  await take(bob, await approve(ann, groupId, bob, Admin));

  t.after(() => setAnchorFetcher(undefined));
  const next = rotated(dan);
  setAnchorFetcher(async () => listing(next));
  // Dan is an Owner and Bob an Admin, so Reader would be a demotion by somebody of lower rank. The
  // rotated key is confirmed, so the approval itself goes through.
  await approve(bob, groupId, next, Reader);
  assert.equal(await getUserRole(groupId, dan.userId, ann.userContext), Owner);
  const profile = await Users(bob.userContext.getDataContext(groupId)).get(dan.userId);
  // The group knows Dan by the key in his membership. The profile in Bob's copy has to connect to
  // that key, or the two could not be matched.
  assert.ok(profile && keySucceeds(profile, dan.keys.publicKey));
});

test("an impostor who was met first, and taken for a contact, does not take a member's place", async () => {
  const { ann, group, groupId } = await newGroup();
  const dan = newIdentity('Dan');
  const impostor = newIdentity('Dan', dan.userId);
  // The order matters: the impostor is met and marked Known while Ann has no other key for this
  // id. The real member is added afterwards, and his membership still has to win.
  await meet(ann, impostor);
  await setUserTrustLevel(dan.userId, TrustLevel.Known, ann.personal);
  await addMember(group, dan, Admin);
  await assert.rejects(approve(ann, groupId, impostor, Reader), /under another key/);
  assert.equal(await getUserRole(groupId, dan.userId, ann.userContext, dan.keys.publicKey), Admin);
});

test("another group's approval passes nobody off as a fellow member", async () => {
  const { ann, bob, cat, group, groupId } = await newGroup();
  await addMember(group, cat, Admin);
  const impostor = await openPerson(newIdentity('Cat', cat.userId));
  // Each call founds another group and invites Ann to it, so the approvals have nothing to do with
  // the group in which Cat is an Admin.
  const approvalBy = async (founder: Person) =>
    approve(founder, (await foundGroup(founder)).dataContextId, ann, Writer);

  await assert.rejects(take(ann, await approvalBy(impostor)), /founder has another key/);
  const approval = await approvalBy(bob);
  // Bob is an honest founder, so this import succeeds. The extra row for Cat's id must simply have
  // no effect on the key that Ann knows her by.
  const users = [...approval.seed.users, impostor.user];
  await take(ann, { ...approval, seed: { ...approval.seed, users } });
  assert.equal(await getUserRole(groupId, cat.userId, ann.userContext, cat.keys.publicKey), Admin);
  assert.ok((await meet(ann, cat)) > TrustLevel.Unknown);
});

test('whoever shows a user id first keeps its owner out of nothing', async () => {
  // Each entry puts Dan's user id before Ann with a key that is not his. The loop then brings the
  // real Dan and expects him to be neither distrusted nor kept out.
  const ways: Record<string, (ann: Person, impostor: Identity) => Promise<unknown>> = {
    'by a handshake': meet,
    async 'in the approval of another group'(ann, { user }) {
      const founder = await openPerson();
      const approval = await approve(
        founder,
        (await foundGroup(founder)).dataContextId,
        ann,
        Reader,
      );
      const users = [...approval.seed.users, user];
      await take(ann, { ...approval, seed: { ...approval.seed, users } });
    },
    // Saves the full signed row directly, without a group or a meeting that could explain it.
    async 'and is left over from a removed group'(ann, { user }) {
      await Users(ann.personal).save(user);
    },
  };
  for (const [way, show] of Object.entries(ways)) {
    const { ann, groupId } = await newGroup();
    const dan = newIdentity('Dan');
    await show(ann, newIdentity('Dan', dan.userId));
    // Unknown is good enough for somebody whom Ann has not met before, but anything lower would
    // mean that the earlier key had counted against him. `way` names the case that failed.
    assert.ok((await meet(ann, dan)) >= TrustLevel.Unknown, way);
    await approve(ann, groupId, dan, Writer);
    const { publicKey } = dan.keys;
    assert.equal(await getUserRole(groupId, dan.userId, ann.userContext, publicKey), Writer, way);
  }
});

test('an approval that does not hold together writes nothing', async () => {
  const { ann, bob, cat, groupId } = await newGroup();
  const approval = await approve(ann, groupId, bob, Writer);
  const { membership, seed } = approval;
  // Seals any value for Bob, by default from Ann. It can thus make a box that opens properly but
  // holds the wrong thing, or one with the right secret from the wrong sender.
  const boxed = (value: unknown, from = ann) => ({
    boxedSecret: boxDataWithKeys(value, bob.keys.publicBoxKey, from.keys.secretKey),
  });
  // Each case replaces parts of one valid approval and names the check that must stop it. Where
  // the group id becomes Bob's own user id, it changes in the membership too, as the check that
  // both match would otherwise refuse it first. A box with 7 opens but holds no secret, while one
  // with fresh keys holds a secret that fits another group.
  const cases: [Partial<GroupApproval>, RegExp][] = [
    [{ membership: { ...membership, userId: cat.userId } }, /is for a different user/],
    [{ membership: { ...membership, groupId: newid() } }, /does not match the group$/],
    [boxed(await secretOf(ann, groupId), cat), /approver identity is inconsistent/],
    [{ seed: { ...seed, users: [] } }, /approver identity is inconsistent/],
    [
      { group: { ...approval.group, founderUserId: cat.userId } },
      /does not name the founder's key/,
    ],
    [{ seed: { ...seed, users: [placeholderOf(ann)] } }, /does not name the founder's key/],
    [
      {
        group: { ...approval.group, groupId: bob.userId },
        membership: { ...membership, groupId: bob.userId },
      },
      /names your personal store/,
    ],
    [boxed(7), /did not contain a usable group secret/],
    [boxed(newKeys().secretKey), /does not match the group's public keys/],
  ];
  for (const [damage, text] of cases)
    await assert.rejects(take(bob, { ...approval, ...damage }), text);
  // Counted once after all the refusals: no group, and one user, who is Bob himself. A case that
  // wrote something before it threw would show here.
  assert.deepEqual([await Groups(bob.personal).count(), await Users(bob.personal).count()], [0, 1]);
});

test("an approval replaces neither a known group's key nor the joiner's own profile", async () => {
  const { ann, bob, groupId } = await newGroup();
  const approval = await approve(ann, groupId, bob, Writer);
  // A second profile under Bob's own id rides along in the seed. The import succeeds, and the
  // comparison below shows that his own row has stayed as it was.
  const users = [...approval.seed.users, newIdentity('Not Bob', bob.userId).user];
  await take(bob, { ...approval, seed: { ...approval.seed, users } });
  assert.deepEqual(await Users(bob.personal).get(bob.userId), bob.user);

  const { secretKey, ...publicKeys } = newKeys();
  // The new secret fits the new public keys and is boxed by the real approver, so the message
  // agrees with itself. Only a comparison with the group that Bob has already joined can tell that
  // it is wrong.
  const boxedSecret = boxDataWithKeys(secretKey, bob.keys.publicBoxKey, ann.keys.secretKey);
  const swapped = { ...approval, group: { ...approval.group, ...publicKeys }, boxedSecret };
  await assert.rejects(take(bob, swapped), /does not match the group's public keys/);
  assert.equal(await secretOf(bob, groupId), await secretOf(ann, groupId));
});

test("a member's imitation of a group does not pass for the real one afterwards", async () => {
  const { ann, bob, cat, groupId } = await newGroup();
  const approval = await approve(ann, groupId, bob, Writer);
  const group = { ...approval.group, founderUserId: cat.userId };
  // Cat's row has to be in the seed, or the import would stop because the founder's key is not
  // named. With it the imitation is coherent and gets in, and the real approval then meets a group
  // with another founder.
  const users = [...approval.seed.users, cat.user];
  await take(bob, { ...approval, group, seed: { ...approval.seed, users } });
  await assert.rejects(take(bob, approval), /another founder/);
});

test('a group joined under a false key of its founder can be removed, and joined anew', async () => {
  const { ann, bob, cat, groupId } = await newGroup();
  const mallory = await openPerson('Mallory');
  for (const admin of [bob, mallory]) await take(admin, await approve(ann, groupId, admin, Admin));
  const approval = await approve(mallory, groupId, cat, Writer);
  const impostor = newIdentity('Ann', ann.userId);
  // Five minutes ahead of now, so the forged rows look newer than the honest grants to the same
  // people.
  const signedAt = Date.now() + 300_000;
  // Under the false founder key, Mallory becomes an Admin and Bob gets None. Bob's grants would
  // then count for nothing in Cat's store.
  const groupMembers = [
    signedMembership(groupId, impostor, mallory, Admin),
    signedMembership(groupId, impostor, bob, None, { signedAt }),
  ];
  const membership = signedMembership(groupId, mallory, cat, Writer, { signedAt });
  const falseApproval = {
    ...approval,
    group: { ...approval.group, founderKey: impostor.keys.publicKey },
    membership,
    seed: { ...approval.seed, groupMembers, users: [impostor.user, mallory.user] },
  };
  await take(cat, falseApproval);
  const imitation = await openGroupStore(cat, groupId);
  const changes = [...groupMembers, membership].map(membershipChange);
  // The same memberships arrive once more by sync from Mallory, so Cat's store holds them both
  // from the approval and as received changes.
  await imitation.receive(changes, { userId: mallory.userId, publicKey: mallory.keys.publicKey });
  await imitation.sync.dispose();
  const rolesOf = (...people: Identity[]) =>
    Promise.all(
      people.map(({ userId, keys }) =>
        getUserRole(groupId, userId, cat.userContext, keys.publicKey),
      ),
    );
  assert.deepEqual(await rolesOf(impostor, ann, bob, cat), [Founder, None, None, Writer]);

  const honest = await approve(bob, groupId, cat, Writer);
  // Two obstacles are met one after the other. Cat's contact for Ann has the false key, and once
  // that is deleted, the group row still names it. Each error tells her the next step.
  await assert.rejects(take(cat, honest), /delete that person under People and accept it again/);
  await Users(cat.personal).delete(ann.userId);
  await assert.rejects(take(cat, honest), /remove the group from your list, and accept it again/);
  await removeGroup(cat.userContext, groupId);
  await take(cat, honest);
  assert.deepEqual(await rolesOf(impostor, ann, bob, cat), [None, Founder, Admin, Writer]);
  await converge(await openGroupStore(bob, groupId), await openGroupStore(cat, groupId));
  const [ofBob, ofCat] = await Promise.all(
    [bob, cat].map(({ userContext }) => getGroupAuthority(userContext, groupId)),
  );
  // Bob and Cat must work out the same roles once their stores have converged. The maps are spread
  // into arrays, so the order of the entries is compared as well.
  assert.deepEqual([...ofCat!.roles], [...ofBob!.roles]);

  // The other way round, the group that was removed is the real one.
  await removeGroup(cat.userContext, groupId);
  // Cat has left the group, yet she still knows Ann under the true key, which is enough to refuse
  // the imitation. The honest approval then works again without deleting anything.
  await assert.rejects(take(cat, falseApproval), /another key of its founder than you know/);
  await take(cat, honest);
  assert.deepEqual(await rolesOf(impostor, ann), [None, Founder]);

  await removeGroup(ann.userContext, groupId);
  const toAnn = await approve(bob, groupId, ann, Admin);
  const founderKey = impostor.keys.publicKey;
  // Ann is the founder herself, so she can tell a false founder key by her own, even after she has
  // removed the group from her list.
  const forged = { ...toAnn, group: { ...toAnn.group, founderKey } };
  await assert.rejects(take(ann, forged), /it is false/);
  await take(ann, toAnn);
  assert.equal(await getUserRole(groupId, ann.userId, ann.userContext), Founder);
});

test("a false contact under the founder's id stops the join, until he is deleted", async () => {
  const { ann, bob, groupId } = await newGroup();
  const stranger = newIdentity('Ann', ann.userId);
  await meet(bob, stranger);
  await setUserTrustLevel(ann.userId, TrustLevel.Known, bob.personal);
  const approval = await approve(ann, groupId, bob, Writer);
  await assert.rejects(take(bob, approval), /for "Ann".*delete that person under People/);
  // The refusal comes before anything is written: there is no group row, and nothing new in Bob's
  // list.
  assert.deepEqual([await Groups(bob.personal).count(), bob.userContext.groupIds()], [0, []]);

  await Users(bob.personal).delete(ann.userId);
  // The very same approval works now, so a refused import does not use it up.
  await take(bob, approval);
  const roleOf = ({ keys }: Identity) =>
    getUserRole(groupId, ann.userId, bob.userContext, keys.publicKey);
  assert.deepEqual([await roleOf(ann), await roleOf(stranger)], [GroupMemberRole.Founder, None]);
  assert.ok((await meet(bob, ann)) > TrustLevel.Unknown);
  // After the join, the founder's key is the one that counts for this id, and the stranger's is
  // rated Untrusted instead of merely Unknown.
  assert.equal(await meet(bob, stranger), TrustLevel.Untrusted);
});

test("a stranger whom the member's second device met first does not replace the founder", async () => {
  // Bob's row for Ann may come from the join alone or from an earlier meeting. In both cases it
  // has to win over the stranger's row when the personal stores merge.
  for (const hasMetFounder of [false, true]) {
    const { ann, bob, groupId } = await newGroup();
    const second = await openPerson(bob, { storeId: newid() });
    await meet(second, newIdentity('Ann', ann.userId));
    if (hasMetFounder) await meet(bob, ann);
    await take(bob, await approve(ann, groupId, bob, Writer));
    const stores = [bob, second].map((user) => SyncedStore.open({ user, groupId: null }));
    await converge(...(await Promise.all(stores)));
    for (const { personal } of [bob, second]) {
      assert.deepEqual(await Users(personal).get(ann.userId), ann.user);
    }
  }
});

test("an approver who has not heard of the founder's new key can still admit", async () => {
  const { ann, bob, groupId } = await newGroup();
  // Bob already has Ann's next key, which carries a link from the present one. That link lets him
  // accept an approval that still names the older key.
  await Users(bob.personal).save({ ...rotated(ann).user });
  await take(bob, await approve(ann, groupId, bob, Writer));
  assert.deepEqual(bob.userContext.groupIds(), [groupId]);
  // The join must not set Bob's row back to the older key that the approval carries.
  assert.notEqual((await Users(bob.personal).get(ann.userId))?.publicKey, ann.keys.publicKey);
});

test("an approver who has not heard of the founder's new key can also admit whoever has met the founder under that alone", async (t) => {
  t.after(() => setAnchorFetcher(undefined));
  const first = anchored(newIdentity('Ann'), anchorAt('ann'));
  const ann = await openPerson(first);
  const groupId = (await foundGroup(ann)).dataContextId;
  const present = rotated(first);
  setAnchorFetcher(async () => listing(present));
  const [bob, thief] = [await openPerson('Bob'), newIdentity('Ann', ann.userId)];
  // Without the succession, Bob's row does not show that the new key follows the first. The
  // profile is anchored anew after the change, and the link is left to what the anchors list.
  const { keySuccession: _, ...met } = present.user;
  const known = anchored({ ...present, user: met }, anchorAt('ann')).user;
  await Users(bob.personal).save(known);
  await setUserTrustLevel(ann.userId, TrustLevel.Known, bob.personal);
  const approval = await withSecretsOf(ann, () => approve(ann, groupId, bob, Writer));
  const { publicKey: founderKey } = thief.keys;
  // The founder key and the founder's profile are swapped together, so the message is consistent.
  // It fails because no chain listed by the anchors leads to this key.
  const users = approval.seed.users.map((user) => (user.userId === ann.userId ? thief.user : user));
  const group = { ...approval.group, founderKey };
  await assert.rejects(
    take(bob, { ...approval, group, seed: { ...approval.seed, users } }),
    /another key/,
  );
  await take(bob, approval);
});

test('an approver may be one key change of the founder behind the anchors, and the joiner two', async (t) => {
  t.after(() => setAnchorFetcher(undefined));
  const first = anchored(newIdentity('Ann'), anchorAt('ann'));
  const ann = await openPerson(rotated(first));
  const groupId = (await foundGroup(ann)).dataContextId;
  // In the first round the anchors list another successor of the first key, which does not lead to
  // Ann's, so the import fails. In the second the chain runs from the first key through Ann's to
  // the present one, two links in all, and Ann's key is found on the way.
  for (const present of [rotated(first), rotated(ann)]) {
    const bob = await openPerson('Bob');
    await Users(bob.personal).save({ ...first.user });
    await setUserTrustLevel(ann.userId, TrustLevel.Known, bob.personal);
    setAnchorFetcher(async () => listing(present));
    const taken = withSecretsOf(ann, () => approve(ann, groupId, bob, Writer)).then((approval) =>
      take(bob, approval),
    );
    // A thief of the first key can hand it over too, but the anchors name no such key.
    if (present.user.keySuccession?.length === 1) await assert.rejects(taken, /another key/);
    else await taken;
  }
});

test('the invite epoch only grows, and survives a restart', async () => {
  const ann = await openPerson();
  assert.equal(await currentInviteEpoch(ann.userContext), 0);
  // Both start before either has finished. If they read the same epoch and each added to it, they
  // would return equal values and the strict comparison would fail.
  const bumps = [bumpInviteEpoch(ann.userContext), bumpInviteEpoch(ann.userContext)];
  const [first = 0, second = 0] = await Promise.all(bumps);
  assert.ok(second > first && first > 0);
  // Closed and opened again, the store must give the second value, so the epoch is kept in storage
  // and not just in memory.
  ann.close();
  assert.equal(await currentInviteEpoch((await openPerson(ann)).userContext), second);
});
