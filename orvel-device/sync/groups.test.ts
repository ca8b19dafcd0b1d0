/*
 * Puts several stores of one group in one process and checks what they hold after members,
 * profiles, devices and apps have changed on them in awkward orders. Most tests begin with
 * groupOf, where `a` is Ann's store, `b` is Bob's, and `group` reads and writes the same data as
 * `a`. A write to one store is unheard of by the others until pullFrom carries it one way or
 * converge evens them out, and the tests place these calls with care to make a device act on old
 * knowledge. Made-up changes skip that road and go in through receive, with a named sender. Part
 * of the outcome comes after a write has returned, so some checks first await sync.settle() or
 * retry by eventually.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setTimeout as delay } from 'node:timers/promises';
import type { DataContext } from '../../sdk/context/data-context';
import { addSignatureToObject } from '../../sdk/crypto/signatures';
import { getUserAccessLevel } from '../../sdk/data/authority/authority';
import { DeviceSyncInfos } from '../../sdk/data/changes/device-sync-infos';
import {
  Devices,
  deviceOwnerStatement,
  MAX_DEVICES_OF_A_USER,
} from '../../sdk/data/devices/devices';
import { Groups } from '../../sdk/data/groups/groups';
import { removeGroup } from '../../sdk/data/groups/lifecycle';
import { type GroupMember, GroupMembers } from '../../sdk/data/groups/members';
import { Packages } from '../../sdk/data/packages/packages';
import { PackageVersions } from '../../sdk/data/packages/versions';
import { PersistentVars } from '../../sdk/data/settings/persistent-vars-table';
import { signUserObject } from '../../sdk/data/users/signing';
import { Users } from '../../sdk/data/users/users';
import { setAnchorFetcher } from '../../sdk/identity/anchor-hooks';
import { ASKED, UNASKED } from '../../sdk/orm/unasked';
import { isOwnBuild } from '../../sdk/package-loading/users-choice';
import { AccessLevel, GroupMemberRole, TrustLevel } from '../../sdk/system/levels';
import { newid } from '../../sdk/util/ids';
import { anchorAt, anchored, listing } from '../../test/support/anchors';
import { approveJoiner } from '../../test/support/approve-joiner';
import { eventually } from '../../test/support/eventually';
import { openGroupStore } from '../../test/support/group-store';
import { notesMetaData } from '../../test/support/notes-table';
import { packageRow, packageVersionRow } from '../../test/support/package-rows';
import {
  addMember,
  foundGroup,
  type Identity,
  joinGroup,
  newIdentity,
  openPerson,
  type Person,
  rotated,
  signedMembership,
  withSecretsOf,
} from '../../test/support/people';
import { votesDefinition, votesTable } from '../../test/support/signed-table';
import {
  converge,
  forgeChange,
  membershipChange,
  SyncedStore,
} from '../../test/support/synced-stores';
import type { SyncPeer } from './types';

/**
 * These are also compared strictly with what getUserAccessLevel returns, so the tests rely on both
 * scales giving the same number to a role and its access level.
 */
const { None, Reader, Writer, Admin, Owner } = GroupMemberRole;
/**
 * Spelled out because one test asks a store for the table by name, without its definition at hand,
 * and another drops the opened instance under this name.
 */
const VOTES = `Votes_${votesDefinition().packageId}`;

const openStore = (person: Person, group: DataContext) =>
  openGroupStore(person, group.dataContextId);

/**
 * Ann founds the group and Bob joins with the given role. Only Ann's store gets the clock `now`,
 * so a test that shifts it makes her dates wrong and leaves Bob's right. The closing converge lets
 * both stores start from the same members; what a test does later is unheard of by the other side
 * until it syncs again.
 */
async function groupOf(role: GroupMemberRole, now?: () => number) {
  const [ann, bob] = [await openPerson('Ann', { storeOptions: { now } }), await openPerson('Bob')];
  const group = await foundGroup(ann);
  const a = await openStore(ann, group);
  const b = await openStore(bob, await joinGroup(group, bob, role));
  await converge(a, b);
  return { ann, bob, a, b, group };
}

// The note is saved once, while Bob is a Reader, and not touched again. The second pull therefore
// has to bring in a change that an earlier exchange had already passed over: both counts go from 0
// to 1 merely because Bob's role has changed.
test("a Reader's unsigned changes count only once the Reader has become a Writer", async () => {
  const { bob, a, b, group } = await groupOf(Reader);
  const notes = await a.table(notesMetaData());
  await (await b.table(notesMetaData())).save({ noteId: newid(), title: 'too early' });
  await converge(a, b);
  assert.deepEqual([await notes.count(), await DeviceSyncInfos(group).count()], [0, 0]);
  await addMember(group, bob, Writer);
  await a.pullFrom(b);
  assert.deepEqual([await notes.count(), await DeviceSyncInfos(group).count()], [1, 1]);
});

// A Reader's rows don't count by his role, so a device row needs its owner's signature over that
// very device. Two rows of the same user, one signed rightly and one not, show that the statement
// is tied to the device and not just to the user.
test("a Reader's device row counts when its owner's signature holds", async () => {
  const { bob, a, b, group } = await groupOf(Reader);
  const devices = Devices(b.dataContext);
  const seen = { firstSeen: new Date(0), lastSeen: new Date(0), trustLevel: TrustLevel.Self };
  const [own, claimed] = [newid(), newid()].map((deviceId) => ({
    ...seen,
    deviceId,
    userId: bob.userId,
  }));
  // Both rows go out unsigned first. The pull below thus meets them once without a signature, and
  // the later one has to take up the signed state of a row that it already passed over.
  for (const row of [own!, claimed!]) await devices.save({ ...row });
  await a.pullFrom(b);
  // One signature, made for the first device, is put on both rows. On the second it covers another
  // device id, so that row must stay out although the key and the user are right.
  const { signature } = addSignatureToObject(deviceOwnerStatement(own!), bob.keys.secretKey);
  for (const row of [own!, claimed!]) {
    await devices.save({ ...row, ownerSignature: signature.split(':')[1] });
  }
  await a.pullFrom(b);
  assert.deepEqual(
    (await Devices(group).list()).map(({ deviceId }) => deviceId),
    [own?.deviceId],
  );
});

// Carol is unknown to `a` when her signed device row first comes, so the key that signed it can't
// be matched to a member. The test makes her known between two steps of a later pull, where a list
// of waiting rows made at the start of that pull would already be out of date.
test("a Reader's device row is read again when its owner becomes known in the middle of a pull", async () => {
  const { bob, a, b, group } = await groupOf(Reader);
  const carol = newIdentity('Carol');
  const seen = { firstSeen: new Date(0), lastSeen: new Date(0), trustLevel: TrustLevel.Self };
  const row = { ...seen, deviceId: newid(), userId: carol.userId };
  const { signature } = addSignatureToObject(deviceOwnerStatement(row), carol.keys.secretKey);
  await Devices(b.dataContext).save({ ...row, ownerSignature: signature.split(':')[1] });
  await a.pullFrom(b);
  // A fresh row gives the second pull something new to fetch; Carol's own row is unchanged since
  // the first one.
  await Devices(b.dataContext).save({ ...seen, deviceId: newid(), userId: bob.userId });
  let joining: Promise<unknown> | undefined;
  // The hook runs before a request is passed on, and may run for several. `??=` starts the grant
  // once, while each request waits for it, so no answer reaches `a` before Carol is a member.
  await a.pullFrom(b, async (_name, _request, pass) => {
    joining ??= addMember(group, carol, Reader);
    await joining;
    return pass();
  });
  assert.equal((await Devices(group).get(row.deviceId))?.userId, carol.userId);
});

// Somebody in the group, a Reader in one round and a Writer in the other, spreads a profile with
// Carol's user id and a key that isn't hers. When Ann then approves the real Carol, both Ann's
// store and Dan's must accept the real key. Dan's store matters because it only hears of the
// approval through a pull, with the planted profile already there.
test('a profile under the id of somebody who has yet to join does not shut them out', async () => {
  for (const role of [Reader, Writer]) {
    const { ann, a, b, group } = await groupOf(role);
    const [carol, dan] = [await openPerson('Carol'), await openPerson('Dan')];
    const d = await openStore(dan, await joinGroup(group, dan, Reader));
    await converge(a, d);
    // Same user id, fresh key pair: the planted profile is signed properly by its own key, so its
    // signature alone doesn't give it away.
    const { user } = newIdentity('Carol', carol.userId);
    const planted = forgeChange({ tableName: 'Users', recordId: carol.userId, value: user });
    for (const store of [a, d]) await store.receive([planted], b);

    await withSecretsOf(ann, () =>
      approveJoiner(ann.userContext, {
        groupId: group.dataContextId,
        role: Writer,
        joiner: { userId: carol.userId, ...carol.keys },
        approverKeys: ann.keys,
        approverDeviceId: a.deviceId,
      }),
    );
    await d.pullFrom(a);
    for (const { dataContext } of [a, d]) {
      const level = await getUserAccessLevel(dataContext, carol.userId, carol.keys.publicKey);
      assert.equal(level, AccessLevel.Writer);
    }
  }
});

// Four profiles claim one user id, and the grant names the key that Carol had before she changed
// it. Whatever comes first, her present key must win and inherit the Writer role given to the
// former one. The anchor listing, which shows the present key, is what tells her own change of key
// from the one made with the stolen key.
test("made-up and outdated profiles make way for a member's own, in whatever order the grant comes", async () => {
  const { ann, a, b, group } = await groupOf(Writer);
  const { userId, publicKey } = b;
  // Each digit is a place in `changes` below. '40312' delivers the profile made with the stolen
  // key, Carol's own, the grant, Mallory's, and last the outdated one.
  const orders = '01234 01432 40312 10243 12403 41230 13420 21304 34012 43120'.split(' ');
  for (const order of orders) {
    const former = anchored(newIdentity('Carol'), anchorAt('carol'));
    const carol = rotated(former);
    setAnchorFetcher(async () => listing(carol, 0));
    const grant = signedMembership(group.dataContextId, ann, former, Writer);
    const profileAt = (createdAt: number, { user }: Identity) =>
      forgeChange({ tableName: 'Users', recordId: user.userId, value: user, createdAt });
    // Carol's own profile has the earliest date of the four; the others are 60, 70 and 80 seconds
    // ahead. A plain rule that the latest wins would pick the stolen key in each order.
    const changes = [
      profileAt(Date.now(), carol),
      profileAt(Date.now() + 60_000, newIdentity('Mallory', carol.userId)),
      profileAt(Date.now() + 70_000, former),
      forgeChange({
        ...{ tableName: 'GroupMembers', recordId: grant.groupMemberId, value: grant },
        createdAt: grant.signedAt,
      }),
      profileAt(Date.now() + 80_000, rotated(former)), // by somebody who has stolen that key
    ];
    // One change per call, so that each is judged with no more than what came before it. Handed
    // over together, they could be sorted or weighed as one batch and the order would prove
    // nothing.
    for (const place of order) await a.receive([changes[+place]], { userId, publicKey });
    await eventually(async () => {
      assert.equal((await Users(group).get(carol.userId))?.publicKey, carol.keys.publicKey, order);
      const level = await getUserAccessLevel(group, carol.userId, carol.keys.publicKey);
      assert.equal(level, AccessLevel.Writer, order);
    });
  }
});

// The flood is repeated at each stage: before the true profile is there, after it has come, and
// after a grant has named its key. At each stage fewer than five profiles may be held, and the
// true row must come out unchanged at the end.
test('however many profiles somebody makes up for one user, few wait, and the true one stands', async () => {
  const { a, b, group } = await groupOf(Writer);
  const { userId: recordId, user } = newIdentity('Carol');
  const receive = (values: object[], createdAt = Date.now()) =>
    a.receive(
      values.map((value) => forgeChange({ tableName: 'Users', recordId, value, createdAt })),
      { userId: b.userId, publicKey: b.publicKey },
    );
  // Sends 25 pages of 5, so 125 profiles with different keys for one user id. The dates fall by 5
  // seconds a page, from 60 seconds ahead down to 60 seconds ago (60 - 24 * 5 = -60), so they lie
  // on both sides of the true profile's date.
  const flood = async () => {
    for (let page = 0; page < 25; page++) {
      const made = Array.from({ length: 5 }, () => newIdentity('Mallory', recordId).user);
      await receive(made, Date.now() + 60_000 - page * 5000);
    }
    assert.ok(a.changes('held', 'Users').length < 5);
  };
  await flood();
  await receive([user]);
  await flood();
  // From here on the group itself says which key belongs to this user. The grant is saved straight
  // into the table, so it brings no word of the profile beyond that key.
  await GroupMembers(group).signAndSave({
    ...{ groupMemberId: newid(), groupId: group.dataContextId },
    ...{ userId: recordId, publicKey: user.publicKey, role: Reader },
  });
  await a.sync.settle();
  await flood();
  // The true profile once more, with one added field and a date of 1 ms after the epoch. It has
  // the right key, yet the row must still equal `user` exactly, without that field.
  await receive([{ ...user, keySuccession: 'none' }], 1);
  assert.deepEqual(await Users(group).get(recordId), user);
});

for (const [name, role] of Object.entries({ Reader, Writer })) {
  // Runs for a Reader and a Writer, since a Writer's rows could count by role alone and so get
  // round a limit that is tied to the signature.
  test(`a ${name} can sign for no more devices than anybody has`, async () => {
    const { bob, a, b } = await groupOf(role);
    const seen = { firstSeen: new Date(), lastSeen: new Date(), trustLevel: TrustLevel.Self };
    const claim = () => {
      const device = { deviceId: newid(), userId: bob.userId };
      const { signature } = addSignatureToObject(deviceOwnerStatement(device), bob.keys.secretKey);
      return { ...device, ...seen, ownerSignature: signature.split(':')[1] };
    };
    // What others note under the member's id takes none of that room.
    const note = () => ({ deviceId: newid(), userId: bob.userId, ...seen });
    // These rows are saved by Ann and carry no owner's signature. They fill a whole allowance
    // under Bob's id before he signs for anything, which would leave him no room if both kinds
    // were counted together.
    await Devices(a.dataContext).bulkSave(Array.from({ length: MAX_DEVICES_OF_A_USER }, note));
    // The first batch stops 20 short of the limit and the second offers 50, so the limit falls
    // inside a batch: 20 are taken and 30 are not. With Ann's notes the table then has twice the
    // maximum.
    for (const count of [MAX_DEVICES_OF_A_USER - 20, 50]) {
      await Devices(b.dataContext).bulkSave(Array.from({ length: count }, claim));
      await a.pullFrom(b);
    }
    assert.equal(await Devices(a.dataContext).count(), 2 * MAX_DEVICES_OF_A_USER);
  });
}

// Two ways to a new key for the same user. `rotated` derives the new identity from the earlier
// one; `recovered` makes a new key pair under the old user id, with nothing taken over from the
// earlier key. The property names end up in the test titles.
for (const [name, withNewKey] of Object.entries({
  rotated,
  recovered: ({ userId }: Identity) => newIdentity('Carol', userId),
})) {
  test(`nobody who joins later is asked about a lost device that a ${name} key has claimed`, async () => {
    const { a, b, group } = await groupOf(Reader);
    const earlier = newIdentity('Carol');
    const carol = withNewKey(earlier);
    const at = '__DATE 1970-01-01T00:00:00.000Z';
    const seen = { firstSeen: at, lastSeen: at, trustLevel: TrustLevel.Self };
    // The lost device is signed for with the earlier key, the present one with the new key. At
    // this time `b` knows neither key, so both rows wait, and neither may show up in the recovery
    // list.
    const [lost, present] = [earlier, carol].map(({ userId, keys }) => {
      const device = { deviceId: newid(), userId };
      const { signature } = addSignatureToObject(deviceOwnerStatement(device), keys.secretKey);
      const value = { ...device, ...seen, ownerSignature: signature.split(':')[1] };
      return forgeChange({ tableName: 'Devices', recordId: device.deviceId, value });
    });
    await b.receive([lost!, present!], a);
    assert.deepEqual(await b.sync.recovery.list(), []);
    // What the present key has signed only waits for that key to be heard of.
    await addMember(group, carol, Reader);
    await b.pullFrom(a);
    const devices = Devices(b.dataContext);
    const counted = [await devices.get(present!.recordId), await devices.get(lost!.recordId)];
    assert.deepEqual([counted.map(Boolean), await b.sync.recovery.list()], [[true, false], []]);
  });
}

test('a signed row that comes before its grant is written when the grant comes', async () => {
  const { a, b, group } = await groupOf(Reader);
  const carol = await openPerson('Carol');
  const c = await openStore(carol, await joinGroup(group, carol, Writer));
  await converge(a, c);
  await votesTable(c.dataContext).save({ voter: carol.userId, poll: 'lunch' });
  await a.pullFrom(c);
  // What `a` has in force, less the memberships. `b` thus gets Carol's vote without the grant that
  // entitles her to write it.
  const grantless = a.changes('active').filter(({ tableName }) => tableName !== 'GroupMembers');
  await b.receive(grantless, a);
  // The vote is parked with its reason and not dropped. That matters because the pull below has to
  // write it from there or fetch it anew, and must leave the list empty.
  assert.equal((await b.sync.recovery.list())[0]?.parkedReason, 'authorization');
  await b.pullFrom(a);
  const votes = b.dataContext.tableContainer.getTable(VOTES);
  assert.deepEqual([await votes.count(), await b.sync.recovery.list()], [1, []]);
});

// The list is turned round on purpose: Dan's grant, signed by Carol, comes before the one that
// makes Carol an Admin. Judged strictly in turn, Dan's would fail. The sender is a Reader, so the
// grants count by their signers and not by who brings them.
test('a grant that a Reader passes on before the grant of its signer counts all the same', async () => {
  const { ann, a, b, group } = await groupOf(Reader);
  const [carol, dan] = [newIdentity('Carol'), newIdentity('Dan')];
  const grants = [
    signedMembership(group.dataContextId, carol, dan, Writer),
    signedMembership(group.dataContextId, ann, carol, Admin),
  ].map((value) =>
    forgeChange(
      { tableName: 'GroupMembers', recordId: value.groupMemberId, value },
      value.signedAt,
    ),
  );
  await a.receive(grants, { userId: b.userId, publicKey: b.publicKey });
  assert.equal(await getUserAccessLevel(group, dan.userId), Writer);
});

// `late` first syncs with `a` after the setting is gone, so it gets a delete for a record it has
// no row of. It must still keep that delete and hand it on, or the Reader, who pulled the setting
// earlier, would keep it for good. The equal digests show that `late` knows as much as `a`.
test('the delete of a setting travels through a device that never had the setting', async () => {
  const { a, b: reader, group } = await groupOf(Reader);
  const setting = { persistentVarId: newid(), name: 'theme', value: { value: 'dark' } };
  await PersistentVars(group).save({ ...setting, scope: 'group' });
  const carol = await openPerson('Carol');
  const late = await openStore(carol, await joinGroup(group, carol, Writer));
  await reader.pullFrom(a);
  await PersistentVars(group).delete(setting.persistentVarId);
  await converge(a, late);
  const settings = PersistentVars(reader.dataContext);
  assert.equal(await settings.count(), 1);

  await converge(reader, late);
  assert.deepEqual([await settings.count(), await late.digest()], [0, await a.digest()]);
});

test('a Writer who has added an app that was there already can still describe the one that counts', async (t) => {
  // Only Date is mocked, so real timers still drive the syncing. The ticks of 10 seconds put a
  // clear distance between the three signatures, and their order doesn't hang on how fast the test
  // runs.
  t.mock.timers.enable({ apis: ['Date'], now: Date.now() });
  const { ann, bob, a, b } = await groupOf(Writer);
  const added = packageRow({ createdBy: ann.userId });
  await Packages(a.dataContext).signAndSave(added);
  t.mock.timers.tick(10_000);
  // Bob adds the same package id without having heard of Ann's row, and 10 seconds later. After
  // the exchange Ann's row is the one that counts on his store too, and he has to build his
  // description on that one: a row naming himself as creator would be the losing one again.
  await Packages(b.dataContext).signAndSave({ ...added, createdBy: bob.userId });
  await converge(a, b);
  t.mock.timers.tick(10_000);
  const app = await Packages(b.dataContext).get(added.packageId);
  assert.equal(app?.createdBy, ann.userId);
  await Packages(b.dataContext).signAndSave({ ...app!, description: 'For all' });
  await converge(a, b);
  for (const { dataContext } of [a, b]) {
    assert.equal((await Packages(dataContext).get(added.packageId))?.description, 'For all');
  }
});

// Bob adds the app as an Admin, then becomes a Writer without hearing of it, and `a` takes the app
// in after that change. His choice of a version is then one that he may no longer make. It must be
// turned down on both stores without taking the row beneath it along.
test('an app stays when whoever added it selects a version, not knowing that they are no Admin any more', async () => {
  const { bob, a, b, group } = await groupOf(Admin);
  const app = await Packages(b.dataContext).signAndSave(packageRow());
  await addMember(group, bob, Writer);
  await a.pullFrom(b);
  await Packages(b.dataContext).signAndSave({ ...app, activePackageVersionId: newid() });
  await converge(a, b);
  for (const { dataContext } of [a, b]) {
    assert.deepEqual(await Packages(dataContext).list(), [app]);
  }
});

test('whoever is made an Admin again removes nobody by what they had said while they were none, which asks nobody for attention', async () => {
  // When passed on, Bob's removal of Dan first reaches Carol's store, which hasn't heard of Bob's
  // new role either and so can't yet tell that it is void. Otherwise it goes out in the common
  // exchange.
  for (const isPassedOn of [true, false]) {
    const { bob, a, b, group } = await groupOf(Admin);
    const [carol, dan] = [await openPerson('Carol'), newIdentity('Dan')];
    const c = await openStore(carol, await joinGroup(group, carol, Writer));
    const grant = await addMember(group, dan, Writer);
    await converge(a, b, c);
    await addMember(group, bob, Reader);
    await GroupMembers(b.dataContext).delete(grant, ASKED);
    if (isPassedOn) await c.pullFrom(b);
    await converge(a, b, c);
    const assertStays = async () => {
      for (const { dataContext, sync } of [a, b, c]) {
        assert.equal(await getUserAccessLevel(dataContext, dan.userId), Writer);
        assert.deepEqual(await sync.recovery.list(), []);
      }
    };
    // Checked twice. Here Bob is a Reader; below he is an Admin again, and his old removal must
    // not come to life with the role. The empty recovery lists show that the refused removal isn't
    // put before anybody on any of the three stores.
    await assertStays();
    await addMember(group, bob, Admin);
    await converge(a, b, c);
    await assertStays();
  }
});

// Carol lowers Bob's role and Bob, unaware, removes Carol. Her word stands, so his removal of her
// is void as long as he is no Admin. Were she to raise him again, it would count and put her out;
// she is refused for that reason. Ann isn't touched by it and can do it, after which both are
// Admins on all three stores.
test('nobody makes an Admin again of whoever had removed them, and so loses their own role', async () => {
  const { bob, a, b, group } = await groupOf(Writer);
  const carol = await openPerson('Carol');
  const c = await openStore(carol, await joinGroup(group, carol, Admin));
  await c.pullFrom(a);
  await addMember(group, bob, Admin);
  await converge(a, b, c);
  await addMember(c.dataContext, bob, Reader);
  const grant = await GroupMembers(b.dataContext).findOne({ userId: carol.userId });
  await GroupMembers(b.dataContext).delete(grant!, ASKED);
  // `a` hears Carol's side first and Bob's second, so his removal of Carol arrives where his lower
  // role is already known.
  await a.pullFrom(c);
  await converge(a, b);
  await converge(a, b, c);
  await assert.rejects(addMember(c.dataContext, bob, Admin), /would end your own/);
  await addMember(group, bob, Admin);
  await converge(a, b, c);
  for (const { dataContext } of [a, b, c]) {
    const roles = [bob, carol].map(({ userId }) => getUserAccessLevel(dataContext, userId));
    assert.deepEqual(await Promise.all(roles), [Admin, Admin]);
  }
});

// Here Dan's removal reaches Ann's store when Bob is an Admin again, and it counts. In the earlier
// test about an Admin made anew it had gone round while he was a Reader, and it did not.
test('whom an Admin removed before hearing that they were out themself is out once they are an Admin again, and can be let in', async () => {
  const { bob, a, b, group } = await groupOf(Admin);
  const dan = newIdentity('Dan');
  const grant = await addMember(group, dan, Writer);
  await converge(a, b);
  const former = await GroupMembers(group).findOne({ userId: bob.userId });
  await GroupMembers(group).delete(former!, ASKED);
  await GroupMembers(b.dataContext).delete(grant, ASKED);
  await addMember(group, bob, Admin);
  await b.pullFrom(a);
  // The first round expects Dan to be out, and Ann then lets him in; the second expects that grant
  // to hold on both stores. Without it, a removal that can't be overcome would go unnoticed.
  for (const role of [None, Writer]) {
    await converge(a, b);
    for (const { dataContext } of [a, b]) {
      assert.equal(await getUserAccessLevel(dataContext, dan.userId), role);
    }
    await addMember(group, dan, Writer);
  }
});

test('a removed Admin does not stay under the name of a member whose role they had given to their own key', async () => {
  const { ann, bob, a, b, group } = await groupOf(Admin);
  const dan = newIdentity('Dan');
  const { signedAt = 0 } = await addMember(group, dan, Writer);
  await converge(a, b);
  // Bob signs a membership with Dan's user id but his own key, dated 2 seconds after Ann's grant
  // to Dan. Being later, it can stand in for hers while Bob is an Admin. Once he is removed, that
  // key must give him nothing, and Ann's older grant to Dan's real key must count again.
  const { publicKey } = bob.keys;
  const grant = { publicKey, signedAt: signedAt + 2000 };
  const word = signedMembership(group.dataContextId, bob, dan, Writer, grant);
  await b.receive([membershipChange(word)], ann.user);
  await converge(a, b);
  const bobs = await GroupMembers(group).findOne({ userId: bob.userId });
  await GroupMembers(group).delete(bobs!, ASKED);
  await a.sync.settle();
  assert.equal(await getUserAccessLevel(group, dan.userId, publicKey), None);
  assert.equal(await getUserAccessLevel(group, dan.userId, dan.keys.publicKey), Writer);
});

test("whoever removes an Admin removes none of those whose keys that Admin's guests show", async () => {
  const { ann, bob, a, group } = await groupOf(Admin);
  const [dan, eve, zed] = [newIdentity('Dan'), newIdentity('Eve'), newIdentity('Zed')];
  await addMember(group, dan, Writer);
  const groupId = group.dataContextId;
  const { publicKey } = ann.keys;
  const later = { signedAt: Date.now() + 5000 };
  // Three words meant to tangle a removal: Zed is entered with Ann's own key, and Eve and Bob
  // vouch for each other, with hers for him dated 5 seconds ahead. When Ann removes Bob, Zed goes,
  // but that must not reach Ann or Dan, whom she let in. Eve stays an Admin, yet her word, though
  // dated later, doesn't bring Bob back.
  const words = [
    signedMembership(groupId, bob, zed, Admin, { publicKey }),
    signedMembership(groupId, bob, eve, Admin),
    signedMembership(groupId, eve, bob, Admin, later), // each has given the other their role
  ];
  await a.receive(words.map(membershipChange), dan.user);
  const bobs = (await GroupMembers(group).findOne({ userId: bob.userId }))!;
  const removal = { ...bobs, deleted: true, role: None };
  await GroupMembers(group).signAndSave(removal);
  const roles = [dan, bob, eve, zed].map(({ userId }) => GroupMembers(group).roleOf(userId));
  assert.deepEqual(await Promise.all(roles), [Writer, None, Admin, None]);
});

// Bob's new group name goes back to the old one when he is removed. The removal is signed with
// Carol's new key, while the group has only been told of her former one, so it can't count on
// arrival and has to be taken up again when her profile comes.
test('what a removed Admin has called the group goes with them, also when their removal counts late', async () => {
  const { bob, a, b, group } = await groupOf(Admin);
  const former = anchored(newIdentity('Carol'), anchorAt('carol'));
  const carol = rotated(former);
  setAnchorFetcher(async () => listing(carol, 0));
  await addMember(group, former, Admin);
  const named = await Groups(group).get(group.dataContextId);
  await Groups(b.dataContext).signAndSave({ ...named!, name: "Bob's" });
  await a.pullFrom(b);
  assert.equal((await Groups(group).get(group.dataContextId))?.name, "Bob's");

  // Nobody can tell yet that this key is Carol's.
  const signedAt = Date.now() + 1;
  const ended = { deleted: true, signedAt };
  const removal = signedMembership(group.dataContextId, carol, bob, None, ended);
  const changes = [
    { tableName: 'GroupMembers', recordId: removal.groupMemberId, value: removal },
    { tableName: 'Users', recordId: carol.userId, value: carol.user },
  ].map((content) => forgeChange({ ...content, createdAt: signedAt }));
  const { userId, publicKey } = b;
  // The removal goes first and alone, the profile that explains its key second. The effect comes
  // some time after receive returns, hence the retries below.
  for (const change of changes) await a.receive([change], { userId, publicKey });
  await eventually(async () =>
    assert.equal((await Groups(group).get(group.dataContextId))?.name, named!.name),
  );
});

// `b` has removed Mo, and `a`, not knowing, accepts his row that opens the group to all as
// Writers. Ann then signs a row of her own on top of it. Removing Mo must undo his opening even
// though the latest signature is hers.
test('a removed Admin reads on by no group that he had opened, though another has corrected its name before hearing of that', async () => {
  const { a, b, group } = await groupOf(Admin);
  const groupId = group.dataContextId;
  const mo = newIdentity('Mo');
  const { groupMemberId } = await addMember(group, mo, Admin);
  await b.pullFrom(a);
  await GroupMembers(b.dataContext).delete(groupMemberId);

  const named = (await Groups(group).get(groupId))!;
  const terms = { name: 'Mine', publicRole: Writer, signedAt: Date.now() };
  const opened = addSignatureToObject({ ...named, ...terms }, mo.keys.secretKey);
  const about = { tableName: 'Groups', recordId: groupId, createdAt: opened.signedAt };
  await a.receive([forgeChange({ ...about, value: opened })], mo.user);
  // Ann only means to put the name back, but the row that she signs still carries Mo's publicRole
  // of Writer. Her signature alone therefore doesn't make the opening her decision.
  await Groups(group).signAndSave({ ...(await Groups(group).get(groupId))!, name: named.name });
  // The peer is made of Ann's store with Mo's user fields laid over it, so the question is what Mo
  // may read with his own key and no membership.
  const isLetIn = (store: SyncedStore) => store.sync.mayRead({ ...a, ...mo.user });
  assert.equal((await Groups(group).get(groupId))?.publicRole, Writer);
  await converge(a, b);
  assert.deepEqual([await isLetIn(a), await isLetIn(b)], [false, false]);

  // This time Ann changes publicRole herself, from what was left after the removal to Reader. As
  // it is her own word, it lets Mo read again on both stores.
  const reopened = { ...(await Groups(group).get(groupId))!, publicRole: Reader };
  await Groups(group).signAndSave(reopened); // which is her own decision
  await converge(a, b);
  assert.deepEqual([await isLetIn(a), await isLetIn(b)], [true, true]);
});

test('with a removed Admin goes nobody whom he had let in, and only that he had opened the group further', async () => {
  const { bob, a, b, group } = await groupOf(Admin);
  const [dan, hal] = [newIdentity('Dan'), newIdentity('Hal')];
  // Signs the group's row as the user of the given store, with just publicRole changed, and then
  // syncs. The sync also carries whatever was written before: Bob's two grants below reach Ann
  // with his own call of this.
  const open = async ({ dataContext }: SyncedStore, publicRole: GroupMemberRole) => {
    const row = (await Groups(dataContext).get(group.dataContextId))!;
    await Groups(dataContext).signAndSave({ ...row, publicRole });
    await converge(a, b);
  };
  await addMember(group, dan, Writer);
  await open(a, Reader);
  await addMember(b.dataContext, dan, Reader);
  await addMember(b.dataContext, hal, Writer);
  await open(b, Writer);

  const members = GroupMembers(group);
  const removal = {
    ...(await members.findOne({ userId: bob.userId }))!,
    deleted: true,
    role: None,
  };
  // Memberships and openness part ways here. Bob's words about people stand, so Dan keeps the
  // lower role of Reader and Hal stays a Writer. His opening to Writer falls, and Ann's Reader
  // from before counts again.
  await members.signAndSave(removal);
  await a.sync.settle();
  const roles = new Map(await members.validRoles());
  assert.deepEqual(
    [bob, dan, hal].map(({ userId }) => roles.get(userId)),
    [undefined, Reader, Writer],
  );
  assert.equal((await Groups(group).get(group.dataContextId))?.publicRole, Reader);
});

// Two Admins open the group in turn, Mo to Reader and then Bob to Writer, and both are removed in
// that order. While Bob remains, his Writer holds, whatever happened to Mo's row beneath it.
test('what a removed Admin had opened stays closed when another goes who had opened it further', async () => {
  const { bob, a, b, group } = await groupOf(Admin);
  const groupId = group.dataContextId;
  const mo = newIdentity('Mo');
  const { groupMemberId } = await addMember(group, mo, Admin);
  await converge(a, b);
  const row = (await Groups(group).get(groupId))!;
  const terms = { publicRole: Reader, signedAt: Date.now() };
  const value = addSignatureToObject({ ...row, ...terms }, mo.keys.secretKey);
  const about = { tableName: 'Groups', recordId: groupId, createdAt: value.signedAt };
  await a.receive([forgeChange({ ...about, value })], mo.user);
  await converge(a, b);
  const moreOpen = { ...(await Groups(b.dataContext).get(groupId))!, publicRole: Writer };
  await Groups(b.dataContext).signAndSave(moreOpen);
  await converge(a, b);

  const members = GroupMembers(group);
  await members.delete(groupMemberId);
  assert.equal((await Groups(group).get(groupId))?.publicRole, Writer);
  // The word before Bob's is Mo's, but he is out too. Stopping there would leave the group open to
  // Readers; it has to go back to Ann's row, which had no publicRole.
  await members.delete((await members.findOne({ userId: bob.userId }))!);
  assert.equal((await Groups(group).get(groupId))?.publicRole, undefined);
});

test('a member cannot promote himself, nor pass an old grant off as new', async () => {
  const { ann, bob, a, group } = await groupOf(Admin);
  const oldGrant = await GroupMembers(group).findOne({ userId: bob.userId });
  await addMember(group, bob, Writer);
  const signedAt = Date.now() + 1000;
  const groupId = group.dataContextId;
  // All three go under the id of Bob's membership in changes with the same new date: the Admin
  // grant that he once had, one that he signs for himself, and one with Ann's real signature whose
  // own date is 1 ms before that of its change. None may lift him above Writer, and two end up
  // held.
  const rows = [
    oldGrant,
    signedMembership(groupId, bob, bob, Admin, { signedAt }),
    signedMembership(groupId, ann, bob, Admin, { signedAt: signedAt - 1 }),
  ];
  const recordId = oldGrant!.groupMemberId;
  const forged = rows.map((value) =>
    forgeChange({ tableName: 'GroupMembers', recordId, value }, signedAt),
  );
  await a.receive(forged, { userId: bob.userId, publicKey: bob.keys.publicKey });
  assert.deepEqual(
    [await getUserAccessLevel(group, bob.userId), a.changes('held').length],
    [Writer, 2],
  );

  const [entry] = await a.sync.recovery.list();
  const refused = await a.sync.recovery.resolve(entry!, 'deleteEverywhere');
  // A delete everywhere is refused for a membership. Keeping the local one works by signing it
  // anew with a date past the made-up one, a second ahead, so that the held changes are outdated
  // and the list of them is empty.
  assert.match(refused.message, /memberships are removed by a signed delete/);
  assert.equal((await a.sync.recovery.resolve(entry!, 'keepLocal')).success, true);
  const kept = await GroupMembers(group).get(recordId);
  assert.deepEqual([kept?.role, kept!.signedAt! > signedAt, a.changes('held')], [Writer, true, []]);
  assert.equal(await getUserAccessLevel(group, bob.userId), Writer);
});

test('a new Admin whom another device had removed unheard is out again, and stays once somebody lets them in', async (t) => {
  const startedAt = Date.now();
  let hour = 0;
  // Each role given by giveRole falls an hour after the one before, so the order of the dates is
  // beyond doubt, even between devices that haven't heard of each other.
  t.mock.method(Date, 'now', () => startedAt + hour * 3_600_000);
  // The remover is Ann or Bob's own second device, and Eve, made an Admin on Bob's side in
  // between, stays, is removed or declines. None of this may change Dan's fate: the unheard
  // removal wins over the roles that Bob gave him meanwhile.
  for (const [isOfSameUser, fateOfEve] of [
    [false, 'stays'],
    [true, 'stays'],
    [false, 'removed'],
    [true, 'declined'],
  ] as const) {
    const { bob, a, b, group } = await groupOf(Owner);
    const laptop = await openPerson(bob, { storeId: newid() });
    const c = await openStore(laptop, await joinGroup(group, laptop, Owner));
    const remover = isOfSameUser ? c : a;
    const [dan, eve] = [newIdentity('Dan'), newIdentity('Eve')];
    const giveRole = (store: SyncedStore, member: Identity, role: GroupMemberRole) => {
      hour++;
      return addMember(store.dataContext, member, role);
    };
    // Syncs the two stores before reading, so calling it also spreads what has been done so far.
    // Calling it earlier would let Bob hear of the removal too soon.
    const rolesOfDan = async () => {
      await converge(b, remover);
      const tables = [b, remover].map(({ dataContext }) => GroupMembers(dataContext));
      return Promise.all(tables.map((members) => members.roleOf(dan.userId)));
    };
    await giveRole(remover, dan, Writer);
    await converge(b, remover);
    await giveRole(remover, dan, None);
    await giveRole(b, eve, Admin);
    for (const role of [Admin, Reader]) await giveRole(b, dan, role);
    // His new role is dated after hers, which may be gone by now.
    if (fateOfEve === 'removed') await giveRole(b, eve, None);
    if (fateOfEve === 'declined') {
      const atBob = GroupMembers(b.dataContext);
      const grant = (await atBob.findOne({ userId: eve.userId }))!;
      // Deleted, but with the role of Reader still in the row, and marked UNASKED; this differs
      // from the None that giveRole writes for a removal.
      await atBob.signAndSave({ ...grant, deleted: true, role: Reader }, UNASKED);
    }
    assert.deepEqual(await rolesOfDan(), [None, None]);
    // Now Bob has heard of the removal, so these roles are given knowingly. Dan must get them on
    // both stores, also when Eve is raised to Owner by the other side in between.
    await giveRole(b, dan, Writer);
    await giveRole(remover, eve, Owner);
    await giveRole(b, dan, Admin);
    assert.deepEqual(await rolesOfDan(), [Admin, Admin]);
  }
});

test('whoever leaves can remove nobody any more, and takes along nobody', async () => {
  const { ann, bob, a, b } = await groupOf(Admin);
  const { dataContextId: groupId } = a.dataContext;
  const [dan, eve, fay, hal, ida] = [
    newIdentity(),
    newIdentity(),
    newIdentity(),
    newIdentity(),
    newIdentity(),
  ];
  const people = [dan, eve, fay, hal, ida];
  for (const one of [dan, eve, fay]) await addMember(a.dataContext, one, Writer);
  await converge(a, b);
  const [atAnn, atBob] = [GroupMembers(a.dataContext), GroupMembers(b.dataContext)];
  await addMember(b.dataContext, fay, Reader);
  await addMember(b.dataContext, hal, Reader);
  // Ann's invite has come to nothing, of which Bob has not heard.
  await atAnn.delete(await addMember(a.dataContext, ida, Writer), UNASKED);
  await delay(5); // or both would be of the same millisecond
  await addMember(b.dataContext, ida, Reader);
  // Signs the deletion as Bob. The order of the loop below counts: Dan goes while Bob is still an
  // Admin, and Bob's own leaving comes last, since he has no right to remove anybody after it.
  const end = async ({ userId }: Identity) =>
    atBob.signAndSave({ ...(await atBob.findOne({ userId }))!, deleted: true, role: None }, ASKED);
  for (const one of [dan, bob]) await end(one);
  await a.pullFrom(b);
  // Bob signs a lower role and a removal for Eve after he has left, dated 1 ms apart. Ann is named
  // as the sender, so a refusal can't rest on who brought them.
  const made = [Reader, None].map((role, place) =>
    signedMembership(groupId, bob, eve, role, { signedAt: Date.now() + place }),
  );
  const sender = { userId: ann.userId, publicKey: ann.keys.publicKey };
  await a.receive(made.map(membershipChange), sender);
  const roles = () => Promise.all([bob, ...people].map(({ userId }) => atAnn.roleOf(userId)));
  assert.deepEqual(await roles(), [None, None, Writer, Reader, Reader, Reader]);
  // Coming back, even as a Reader, must wake none of the words that Bob signed while he was out:
  // Eve remains a Writer, and the roles that he gave before leaving stay as they were.
  await addMember(a.dataContext, bob, Reader);
  await a.sync.settle();
  assert.deepEqual(await roles(), [Reader, None, Writer, Reader, Reader, Reader]);
});

// Bob removes Carol and then leaves. Carol's removal of Bob is signed in one round between these
// two events and in the other after both, but either way when she was already out. If it were to
// count as the reason for Bob's going, his removal of her could fall and bring her back.
test('an Admin whom a leaver had removed does not come back by removing the leaver', async () => {
  for (const isSignedAfter of [false, true]) {
    const { ann, bob, a, b, group } = await groupOf(Admin);
    const carol = newIdentity('Carol');
    await delay(5); // Bob has led for longer
    await addMember(group, carol, Admin);
    await converge(a, b);
    const atBob = GroupMembers(b.dataContext);
    await atBob.delete((await atBob.findOne({ userId: carol.userId }))!);
    // Taken when Carol is already removed and Bob is still in. The delays of 5 ms around it keep
    // the dates from falling on the same millisecond.
    const before = Date.now();
    await delay(5);
    await atBob.delete((await atBob.findOne({ userId: bob.userId }))!);
    const signedAt = isSignedAfter ? Date.now() + 1 : before;
    const removal = signedMembership(group.dataContextId, carol, bob, None, { signedAt });
    const changes = [...b.changes('active', 'GroupMembers'), membershipChange(removal)];
    await a.receive(changes, { ...ann, publicKey: ann.keys.publicKey });
    await a.sync.settle();
    const roles = [bob, carol].map(({ userId }) => getUserAccessLevel(group, userId));
    assert.deepEqual(await Promise.all(roles), [None, None]);
  }
});

test('nobody makes the devices of others sign a removal for which they have no right', async (t) => {
  const { ann, bob, a, group } = await groupOf(Admin);
  const { dataContextId: groupId } = group;
  const [carol, dan, eve] = [newIdentity('Carol'), newIdentity('Dan'), newIdentity('Eve')];
  const startedAt = Date.now();
  let hour = 1;
  // Starts an hour past the founding, and moves on by whole hours, so each word below is clearly
  // before or after a change of role.
  t.mock.method(Date, 'now', () => startedAt + hour * 3_600_000);
  // Ann is named as the sender and settle is awaited, so the check that follows sees what Ann's
  // store has made of the rows, including anything that it signed itself.
  const receive = async (...rows: GroupMember[]) => {
    await a.receive(rows.map(membershipChange), {
      userId: ann.userId,
      publicKey: ann.keys.publicKey,
    });
    await a.sync.settle();
  };

  await addMember(group, carol, Admin);
  await addMember(group, dan, Admin);
  hour++;
  const { signedAt = 0 } = await addMember(group, dan, Owner);
  // Dated 1 ms before Dan became an Owner, when he was still an Admin like Bob. Ann's store must
  // not be led by it to sign a removal of its own that would end the later role.
  await receive(signedMembership(groupId, bob, dan, None, { signedAt: signedAt - 1 }));
  assert.equal(await getUserAccessLevel(group, dan.userId), Owner);

  await addMember(group, eve, Writer);
  await addMember(group, eve, None);
  await addMember(group, bob, None);
  hour++;
  const back = signedMembership(groupId, carol, eve, Writer);
  // Dated a second ago, which is almost an hour after Bob was put out, so he had no right to it.
  // It comes along with Carol's valid grant and must not make Ann's store repeat its earlier
  // removal of Eve.
  const madeUp = { signedAt: Date.now() - 1000 };
  await receive(back, signedMembership(groupId, bob, newIdentity(), Admin, madeUp));
  assert.equal(await getUserAccessLevel(group, eve.userId), Writer);
});

// Bob is a Writer and may let nobody in, so his grant to Carol is held on Ann's store, while
// others may have it too.
test('a held membership cannot be deleted on every device, since the others would keep theirs', async () => {
  const { bob, a, b, group } = await groupOf(Writer);
  const value = signedMembership(group.dataContextId, bob, newIdentity('Carol'), Reader);
  const grant = { tableName: 'GroupMembers', recordId: value.groupMemberId, value };
  await a.receive([forgeChange(grant, value.signedAt)], b);
  const [entry] = await a.sync.recovery.list();
  const { message } = await a.sync.recovery.resolve(entry!, 'deleteEverywhere');
  assert.match(message, /memberships are removed by a signed delete/);
});

test('keeping a profile against a forged one leaves it signed by its owner', async () => {
  const { ann, bob, a, b } = await groupOf(Writer);
  for (const { userId } of [ann, bob]) {
    const profile = await Users(a.dataContext).get(userId);
    // The copy has another name under the old signature, and a date a second ahead. Ann holds no
    // key of Bob's, so keeping his profile can't mean signing it for him: the row must come out
    // equal to the one before, signature included, on both stores.
    const forged = { tableName: 'Users', recordId: userId, value: { ...profile, name: 'Eve' } };
    await a.receive([forgeChange(forged, Date.now() + 1000)], b);
    const [entry] = await a.sync.recovery.list();
    assert.equal((await a.sync.recovery.resolve(entry!, 'keepLocal')).success, true);
    await converge(a, b);
    for (const { dataContext } of [a, b]) {
      assert.deepEqual(await Users(dataContext).get(userId), profile);
    }
  }
});

test("to keep a Writer's app neither approves its updates nor passes its draft off as the user's own", async () => {
  const { bob, a, b, group } = await groupOf(Writer);
  const app = await Packages(b.dataContext).signAndSave(
    packageRow({ updateUrl: 'https://bob.test', versionFollowRange: 'latest' }),
  );
  const { packageId } = app;
  const draft = await PackageVersions(b.dataContext).signAndSave(
    packageVersionRow({ packageId, versionTag: 'dev' }),
  );
  await converge(a, b);
  const signedAt = Date.now() + 1000;
  const { packageVersionId } = draft;
  // Bob sends both rows with a valid signature of his own and a later date: one selects his draft
  // as the active version, the other calls the draft stable. Both are held for Ann to decide.
  const attempts = [
    ['Packages', packageId, { ...app, activePackageVersionId: packageVersionId, signedAt }],
    ['PackageVersions', packageVersionId, { ...draft, versionTag: 'stable', signedAt }],
  ] as const;
  const changes = attempts.map(([tableName, recordId, row]) => {
    const value = addSignatureToObject(row, bob.keys.secretKey);
    return forgeChange({ tableName, recordId, value }, signedAt);
  });
  await a.receive(changes, b);
  const entries = await a.sync.recovery.list();
  assert.equal(entries.length, 2);
  for (const entry of entries) {
    assert.equal((await a.sync.recovery.resolve(entry, 'keepLocal')).success, true);
  }
  await converge(a, b);
  for (const { dataContext } of [a, b]) {
    const kept = await Packages(dataContext).get(packageId);
    // Keeping the app puts Ann's word on it. The follow range of 'latest' is therefore dropped, on
    // Bob's store as well, since with it her word would cover versions that she hasn't seen; the
    // update address itself stays. The draft remains 'dev' and doesn't count as her own build.
    assert.deepEqual([kept?.updateUrl, kept?.versionFollowRange], [app.updateUrl, undefined]);
  }
  const version = (await PackageVersions(group).get(packageVersionId))!;
  assert.equal(version.versionTag, 'dev');
  assert.equal(await isOwnBuild(version, group.userContext), false);
});

// Ann has two devices whose personal stores sync apart from the group. The laptop removes the
// group and the contact, and the desk, which hasn't heard, then gets newer names for both from the
// group. Those later rows must not outweigh the removals when the two devices meet.
test('no news brings back the group or the contact that its user has removed elsewhere', async () => {
  const [bob, ann] = [await openPerson('Bob'), await openPerson('Ann')];
  const group = await foundGroup(bob);
  const groupId = group.dataContextId;
  const [b, a] = [
    await openStore(bob, group),
    await openStore(ann, await joinGroup(group, ann, Writer)),
  ];
  await Users(ann.personal).save({ ...bob.user });
  const { userId, keys, user } = ann;
  // The same identity with another store id, so it is a second device of Ann's and not another
  // handle on the first.
  const laptop = await openPerson({ userId, keys, user }, { storeId: newid() });
  const [desk, lap] = await Promise.all(
    [ann, laptop].map((device) => SyncedStore.open({ user: device, groupId: null })),
  );
  await converge(a, b);
  await converge(desk!, lap!);
  await ann.userContext.syncUserAndGroupObjects(userId, keys);

  await removeGroup(laptop.userContext, groupId);
  await Users(laptop.personal).delete(bob.userId);
  await Groups(group).signAndSave({ ...(await Groups(group).get(groupId))!, name: 'Choir' });
  await Users(group).save(signUserObject({ ...bob.user, name: 'Robert' }, bob.keys.secretKey));
  await converge(a, b);
  // Waits until the news has really been written to the desk's personal store. Without this the
  // exchange below might run before there is any conflict to settle.
  await eventually(async () => {
    assert.equal((await Groups(ann.personal).get(groupId))?.name, 'Choir');
    assert.equal((await Users(ann.personal).get(bob.userId))?.name, 'Robert');
  });
  await converge(desk!, lap!);
  for (const { personal } of [ann, laptop]) {
    assert.equal((await Groups(personal).get(groupId))?.disabled, true);
    assert.equal(await Users(personal).get(bob.userId), undefined);
  }
});

// The desk writes a profile with a new key and one more anchor. The laptop, long out of touch,
// gets the key by another road and updates its own row before it syncs. That row may be the later
// one, yet it must not undo the anchors that the desk has set.
test('a device that gets the new key after a long absence leaves the anchors set meanwhile', async (t) => {
  t.after(() => setAnchorFetcher(undefined));
  const first = anchored(newIdentity('Ann'), anchorAt('ann'));
  const desk = await openPerson(first);
  const laptop = await openPerson(first, { storeId: newid() });
  const stores = await Promise.all(
    [desk, laptop].map((device) => SyncedStore.open({ user: device, groupId: null })),
  );
  await converge(...stores);

  const next = anchored(rotated(first), anchorAt('ann'), anchorAt('home'));
  await Users(desk.personal).save({ ...next.user });
  setAnchorFetcher(async () => listing(next));
  await laptop.userContext.syncUserAndGroupObjects(first.userId, next.keys);
  assert.equal((await Users(laptop.personal).get(first.userId))?.publicKey, next.keys.publicKey);
  await converge(...stores);
  for (const { personal } of [desk, laptop]) {
    assert.deepEqual((await Users(personal).get(first.userId))?.anchors, next.user.anchors);
  }
});

test('strangers who sign one row by the hundred fill no store, and hide nothing that counts', async () => {
  const { bob, a, b, group } = await groupOf(Writer);
  const groupId = group.dataContextId;
  const [cat, dan] = [await openPerson('Cat'), newIdentity('Dan')];
  const signedAt = Date.now() + 60_000;
  const app = { ...packageRow(), signedContextId: groupId, signedAt };
  // Each of 200 strangers signs a version of the same package and a grant that makes Dan an Admin,
  // all dated a minute ahead. Of these 400 changes at most 40 may be held.
  const flood = Array.from({ length: 200 }, () => newIdentity()).flatMap((stranger) => {
    const grant = signedMembership(groupId, stranger, dan, Admin, { signedAt });
    const value = addSignatureToObject(app, stranger.keys.secretKey);
    return [
      forgeChange({ tableName: 'Packages', recordId: app.packageId, value, createdAt: signedAt }),
      forgeChange({
        ...{ tableName: 'GroupMembers', recordId: grant.groupMemberId },
        ...{ value: grant, createdAt: signedAt },
      }),
    ];
  });
  await a.receive(flood, { userId: bob.userId, publicKey: bob.keys.publicKey });
  assert.ok(a.changes('held').length <= 40);

  const cats = await openStore(cat, await joinGroup(group, cat, Admin));
  for (const other of [b, cats]) await converge(a, other);
  // Cat, a real Admin, now writes about the same person and the same package id, with dates before
  // those of the flood. Her words must get through on both stores, so neither a later date nor the
  // sheer number of held changes may stand in their way.
  await addMember(cats.dataContext, dan, Reader);
  await Packages(cats.dataContext).signAndSave({ ...packageRow({ packageId: app.packageId }) });
  await converge(a, b, cats);
  for (const { dataContext } of [a, b]) {
    assert.equal(await GroupMembers(dataContext).roleOf(dan.userId), Reader);
    assert.equal(await Packages(dataContext).count(), 1);
  }
});

// Bob has let in all 40 Readers, so each of their grants hangs on his former role. Settling once
// for each would call settle 40 times or more; the bound of 10 leaves room for a few rounds of
// follow-up work and still catches that.
test('whoever removes an Admin weighs the group anew once, not for each of those who stay', async (t) => {
  const { bob, a, b, group } = await groupOf(Admin);
  for (let left = 40; left > 0; left--) await addMember(b.dataContext, newIdentity(), Reader);
  await converge(a, b);
  const settling = t.mock.method(a.sync, 'settle');
  await addMember(group, bob, None);
  await eventually(() => assert.ok(settling.mock.callCount() > 0));
  assert.ok(settling.mock.callCount() < 10);
  assert.equal(await GroupMembers(group).count({ role: Reader }), 40);
});

test('every call is checked against the role that the caller has now', async () => {
  const { bob, a, b, group } = await groupOf(Writer);
  // The peer is made while Bob is a Writer and used after he is out. A role remembered from the
  // start of the connection would let all four calls through.
  const peer = a.asPeerOf(b);
  await addMember(group, bob, None);
  for (const name of ['sync.list', 'sync.get', 'sync.record', 'sync.count'] as const) {
    await assert.rejects(peer.call(name, { store: group.dataContextId }), /not shared/);
  }
});

// Ann's store asks the other device about dates that lie too far ahead, which leaves a gap between
// the check of the caller's role and the answer. Bob is removed in that gap, and both ways of
// reading must check him again before anything is handed out.
test('who is removed while they are asked about the dates of a wrong clock reads nothing by what they had asked before', async () => {
  for (const road of ['answer', 'list']) {
    let offsetMs = 0;
    const { a, b, bob, group } = await groupOf(Reader, () => Date.now() + offsetMs);
    const request = { store: group.dataContextId, after: 0, limit: 1000, idsOnly: false };
    const read = (peer: SyncPeer) =>
      road === 'list' ? a.sync.list(peer, request) : a.sync.answer(peer, 'sync.list', request);
    offsetMs = 48 * 3_600_000;
    await addMember(group, newIdentity('Carol'), Reader);
    await read(b.asPeerOf(a)); // so others may have those dates
    offsetMs = 0;
    let isAsked = false;
    // The removal takes place within the question that `a` puts to Bob's device. The flag proves
    // that the question was asked, for otherwise the refusal would say nothing about this gap.
    const peer = b.asPeerOf(a, async (_name, _request, pass) => {
      isAsked = true;
      await addMember(group, bob, None);
      return pass();
    });
    await assert.rejects(read(peer), /not shared/);
    assert.ok(isAsked);
  }
});

test('rows signed under a wrong clock are signed again, and then count elsewhere', async () => {
  let offsetMs = 0;
  const { ann, a, b, group } = await groupOf(Writer, () => Date.now() + offsetMs);
  const carol = newIdentity('Carol');
  offsetMs = 48 * 3_600_000;
  await addMember(group, carol, Admin);
  // Both the grant and the vote are signed 48 hours ahead. Once the clock is right they have to be
  // signed again with a proper date, the vote even though its table is unknown at that moment.
  await votesTable(group).save({ voter: ann.userId, poll: 'lunch' });
  // As after a restart, before the package of a table whose definition was never recorded is loaded.
  group.tableContainer.tableInstances.delete(VOTES);
  a.sync.store.db.execSync('DELETE FROM TableDefinitions');
  offsetMs = 0;
  await converge(a, b);
  // Read from `b` after the first exchange and compared after a second. The row on `a` must be the
  // very same, so signing again happens once and both sides end up with that one version.
  const [vote] = await votesTable(b.dataContext).list();
  await converge(a, b);
  assert.deepEqual([vote?.poll, await votesTable(group).list()], ['lunch', [vote]]);
  for (const { dataContext } of [a, b]) {
    assert.equal(await getUserAccessLevel(dataContext, carol.userId), Admin);
  }
  assert.deepEqual(await a.digest(), await b.digest());
});
