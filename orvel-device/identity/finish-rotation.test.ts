/*
 * Replaces people's keys and checks what survives in the synced stores: roles, apps, names,
 * deletions and the kept copy of a group key. A key changes in one of two ways: the rotation is
 * finished on the device itself, or a device that was left behind retires its old key and inherits
 * under the new one. The two helpers for this close the old store, so a test must go on with one
 * opened afterwards. Where another person is to accept a new key, the tests write it as resolved
 * before syncing, in place of asking any anchors.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { decryptData } from '../../sdk/crypto/boxes';
import { hydrateKeys, newKeys } from '../../sdk/crypto/keys';
import { addSignatureToObject } from '../../sdk/crypto/signatures';
import { authorityOf, getGroupAuthority, isGroupMember } from '../../sdk/data/authority/authority';
import { Groups } from '../../sdk/data/groups/groups';
import { removeGroup } from '../../sdk/data/groups/lifecycle';
import { GroupMembers, membershipFilter } from '../../sdk/data/groups/members';
import { readGroupSecretKey } from '../../sdk/data/groups/secret-key';
import { isAdminSigned } from '../../sdk/data/packages/approval';
import { Packages } from '../../sdk/data/packages/packages';
import { PackageVersions } from '../../sdk/data/packages/versions';
import { signUserObject } from '../../sdk/data/users/signing';
import { MAX_KEY_SUCCESSION, Users, writeResolvedUserKey } from '../../sdk/data/users/users';
import { UNASKED } from '../../sdk/orm/unasked';
import { GroupMemberRole } from '../../sdk/system/levels';
import { newid } from '../../sdk/util/ids';
import { openGroupStore } from '../../test/support/group-store';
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
  signAs,
  signedMembership,
  withSecretsOf,
} from '../../test/support/people';
import {
  converge,
  forgeChange,
  membershipChange,
  SyncedStore,
} from '../../test/support/synced-stores';
import { finishRotation } from './finish-rotation';
import { inheritFromRetiredKeys, leaveRetiredKey } from './retired-key';

const { Admin, None } = GroupMemberRole;

/** The same device under a new key. */
async function rotate(person: Person, store: SyncedStore): Promise<[Person, SyncedStore]> {
  const { userId, userContext, keys, user } = person;
  const next = { userId, keys: newKeys(), user };
  signAs(next);
  const rotation = {
    oldSecretKey: keys.secretKey,
    newSecretKey: next.keys.secretKey,
    issuedAt: new Date().toISOString(),
  };
  await withSecretsOf(next, () => finishRotation(userContext, rotation));
  // The rotation leaves the new profile in the person's own table, so it is read back from there;
  // the user object put into the new identity above is not the one to reopen with.
  const profile = (await Users(person.personal).get(userId))!;
  // The store opened below takes the same device id and group, so the old one is closed first.
  await store.close();
  const rotated = await openPerson({ ...next, user: profile });
  return [rotated, await openGroupStore(rotated, store.dataContext.dataContextId, store.deviceId)];
}

/** A device that was left behind signs in with the key that another has put in place of its own. */
async function pairAgain(person: Person, store: SyncedStore, next: Identity): Promise<Person> {
  const [oldPublicKey, newPublicKey] = [person.keys.publicKey, next.keys.publicKey];
  const notice = { userId: person.userId, oldPublicKey, newPublicKey, detectedAt: '' };
  // The old key is retired while its person is still the open one. Inheriting comes last, because
  // it needs the person opened under the new key.
  await leaveRetiredKey(person, notice);
  await store.close();
  const paired = await openPerson(next);
  await withSecretsOf(next, () => inheritFromRetiredKeys(paired));
  return paired;
}

test('a role outlives more changes of its key than a profile has room for, also with an Admin who was away', async () => {
  const ann = await openPerson('Ann');
  let bob = await openPerson('Bob');
  const group = await foundGroup(ann);
  const bobs = await joinGroup(group, bob, GroupMemberRole.Writer);
  const a = await openGroupStore(ann, group.dataContextId);
  let b = await openGroupStore(bob, bobs.dataContextId);
  // The count starts at 0 and the bound is inclusive, so this runs MAX_KEY_SUCCESSION + 2 times:
  // with a limit of 3, say, Bob would get 5 new keys. Ann's store syncs only after the last one,
  // so she sees none of the steps between.
  for (let count = 0; count <= MAX_KEY_SUCCESSION + 1; count++) [bob, b] = await rotate(bob, b);
  await writeResolvedUserKey(ann.personal, bob.user); // as the anchors confirm it
  await converge(a, b);
  for (const { userContext } of [ann, bob]) {
    const authority = await getGroupAuthority(userContext, group.dataContextId);
    // Bob joined under his first key, and is looked up here by his last, on Ann's device as well
    // as his own.
    assert.ok(isGroupMember(authority, { userId: bob.userId, publicKey: bob.keys.publicKey }));
  }
});

test('a group keeps its app and its name as they are, under a new key of the founder too, once an Admin who had changed them has left', async () => {
  const [ann, bob] = [await openPerson('Ann'), await openPerson('Bob')];
  const group = await foundGroup(ann);
  const bobs = await joinGroup(group, bob, Admin);
  const [a, b] = [
    await openGroupStore(ann, group.dataContextId),
    await openGroupStore(bob, bobs.dataContextId),
  ];
  const version = await PackageVersions(group).signAndSave(packageVersionRow());
  const { packageId, packageVersionId: activePackageVersionId } = version;
  await Packages(group).signAndSave(packageRow({ packageId, activePackageVersionId }));
  await converge(a, b);
  const app = (await Packages(bobs).get(packageId))!;
  // Saving signs the whole row as Bob, so the app, and below it the group's name, now carry his
  // signature. His leaving later puts to the proof whether they still hold without him.
  await Packages(bobs).signAndSave({ ...app, versionFollowRange: 'latest' });
  const named = (await Groups(bobs).get(bobs.dataContextId))!;
  await Groups(bobs).signAndSave({ ...named, name: 'Renamed' });
  await converge(a, b);

  const [next, a2] = await rotate(ann, a);
  await writeResolvedUserKey(bob.personal, next.user); // as once the anchors have confirmed it
  await converge(a2, b);
  const own = (await GroupMembers(bobs).findOne(
    membershipFilter({ groupId: bobs.dataContextId, userId: bob.userId }),
  ))!;
  const leaving = { ...own, deleted: true, role: None };
  await GroupMembers(bobs).signAndSave(leaving);
  // Ann's store takes Bob's removal only now, after her own key has changed; the checks below all
  // read from her store.
  await a2.pullFrom(b);
  const row = (await Packages(a2.dataContext).get(packageId))!;
  assert.equal(await isAdminSigned(row, a2.dataContext), true);
  // An older row signed by Ann would pass the check above as well. This one makes sure that Bob's
  // setting was kept and not rolled back.
  assert.equal(row.versionFollowRange, 'latest');
  assert.equal((await authorityOf(a2.dataContext)).group?.name, 'Renamed');
});

test('a device that was left behind signs its own rows anew, and none that a thief of the old key has spread', async () => {
  const [ann, bob] = [await openPerson('Ann'), await openPerson('Bob')];
  const group = await foundGroup(ann);
  const { dataContextId: groupId } = group;
  const [a, b] = [
    await openGroupStore(ann, groupId),
    await openGroupStore(bob, (await joinGroup(group, bob, Admin)).dataContextId),
  ];
  const next = rotated(ann); // on another device of hers
  const [friend, accomplice] = [newIdentity('Friend'), newIdentity('Accomplice')];
  await addMember(group, friend, Admin);
  // This membership is signed with Ann's first key but handed straight to Bob's store, as a change
  // that comes from her. Her own store gets it only by syncing, which sets it apart from the
  // friend's, added through her own context.
  const stolen = signedMembership(groupId, ann, accomplice, Admin, { signedAt: Date.now() });
  await b.receive([membershipChange(stolen)], {
    userId: ann.userId,
    publicKey: ann.keys.publicKey,
  });
  await converge(a, b);
  const rolesAt = async ({ userContext }: Person) => {
    const { roles } = await getGroupAuthority(userContext, groupId);
    return [friend, accomplice].map(({ userId }) => roles.get(userId));
  };
  // Both roles hold while the first key is in force. Without this check, the accomplice's missing
  // role at the end might only mean that the row had never arrived.
  assert.deepEqual(await rolesAt(ann), [Admin, Admin]);

  const paired = await pairAgain(ann, a, next);
  await writeResolvedUserKey(bob.personal, next.user); // as the anchors confirm it
  await converge(await openGroupStore(paired, groupId, a.deviceId), b);
  // The friend's row has been signed anew and keeps its role; the accomplice's has not, so no role
  // is found for it, on Ann's device or on Bob's.
  for (const person of [paired, bob]) assert.deepEqual(await rolesAt(person), [Admin, undefined]);
});

test('a release that goes before its maker replaces their key goes from devices that hear of both at once, whoever tells them', async () => {
  for (const isToldByMaker of [true, false]) {
    const people = [await openPerson('Ann'), await openPerson('Bob'), await openPerson('Cat')];
    const [ann, ...others] = people as [Person, Person, Person];
    const group = await foundGroup(ann);
    const a = await openGroupStore(ann, group.dataContextId);
    const open = async (person: Person) =>
      openGroupStore(person, (await joinGroup(group, person, Admin)).dataContextId);
    const [b, c] = [await open(others[0]), await open(others[1])];
    await converge(a, b, c);
    const { packageVersionId } = await PackageVersions(group).signAndSave(packageVersionRow());
    // Cat's store is left out of this sync, so it does not get the release and can later pass on
    // only what Ann's renewed store tells it.
    await converge(a, b);
    // Shows that Bob did hold the release, so that the count of 0 at the end means a removal.
    assert.equal(await PackageVersions(b.dataContext).count(), 1);
    await PackageVersions(group).delete(packageVersionId, UNASKED); // dated just after it
    // No sync has run since the deletion, so the others learn of it and of the new key in the same
    // exchange.
    const [{ user }, renewed] = await rotate(ann, a);
    for (const { personal } of others) await writeResolvedUserKey(personal, user); // as the anchors confirm it
    if (!isToldByMaker) await converge(renewed, c); // who has never had it
    // Bob hears the news from Ann's renewed store in the first pass, and in the second from Cat's,
    // which has just learned it from Ann's.
    await converge(isToldByMaker ? renewed : c, b);
    assert.equal(await PackageVersions(b.dataContext).count(), 0);
  }
});

test("an app that only others still have comes back, also under a key that was neither its maker's first nor is their last", async () => {
  const [ann, bob] = [await openPerson('Ann'), await openPerson('Bob')];
  const group = await foundGroup(ann);
  const { dataContextId: signedContextId } = group;
  const b = await openGroupStore(bob, (await joinGroup(group, bob, Admin)).dataContextId);
  const replaceKey = async (person: Person, store: SyncedStore) => {
    const [next, renewed] = await rotate(person, store);
    await writeResolvedUserKey(bob.personal, next.user); // as the anchors confirm it
    return [next, renewed] as const;
  };
  // The app below is signed with this second key. A third replaces it before the last sync, so the
  // signer is neither Ann's first key nor her last.
  const [second, a] = await replaceKey(ann, await openGroupStore(ann, signedContextId));
  await converge(a, b);
  const signedAt = Date.now();
  const app = { ...packageRow(), signedAt, signedContextId };
  const value = addSignatureToObject(app, second.keys.secretKey);
  const about = { tableName: 'Packages', recordId: app.packageId, createdAt: signedAt };
  // The row goes to Bob's store alone, so Ann's can have it in the end only by getting it back
  // from him.
  await b.receive([forgeChange({ ...about, value })], a); // and then Ann loses it
  assert.equal(await Packages(b.dataContext).count(), 1);
  const [, last] = await replaceKey(second, a);
  await converge(last, b);
  assert.equal(await Packages(last.dataContext).count(), 1);
});

test('the copy of its secret key that a removed group keeps opens with the new key, on each device', async () => {
  for (const isLeftBehind of [false, true]) {
    const ann = await openPerson('Ann');
    const { userContext, keys } = ann;
    const { dataContextId: groupId } = await foundGroup(ann);
    await removeGroup(userContext, groupId);
    const next = rotated(ann);
    const [oldSecretKey, newSecretKey] = [keys.secretKey, next.keys.secretKey];
    await withSecretsOf(ann, async () => {
      // The first pass finishes the rotation on this device and returns here. The second retires
      // the old key and takes over the profile that was signed elsewhere, and the inheriting
      // follows in a step of its own with the new keys.
      if (!isLeftBehind) {
        const issuedAt = new Date().toISOString();
        return finishRotation(userContext, { oldSecretKey, newSecretKey, issuedAt });
      }
      const [oldPublicKey, newPublicKey] = [keys.publicKey, next.keys.publicKey];
      const notice = { userId: ann.userId, oldPublicKey, newPublicKey, detectedAt: '' };
      await leaveRetiredKey({ userContext, keys }, notice);
      await writeResolvedUserKey(ann.personal, { ...next.user });
    });
    if (isLeftBehind) {
      signAs(next);
      await withSecretsOf(next, () => inheritFromRetiredKeys({ userContext, keys: next.keys }));
    }
    const copies = userContext.getDataContext(groupId).tableContainer;
    const copy = await copies.getTableByName('GroupKeyCopies').get(groupId);
    // The new secret key is used on both sides: the copy must open with it, and must hold the same
    // group key that is read by the regular way.
    assert.equal(
      decryptData(String(copy?.encryptedKey), newSecretKey),
      await readGroupSecretKey(userContext, groupId, newSecretKey),
    );
  }
});

test('a new key stands over each name that another device has given the profile before', async () => {
  const ann = await openPerson('Ann');
  const other = await openPerson(ann, { storeId: newid() });
  const [a, b] = await Promise.all(
    [ann, other].map((user) => SyncedStore.open({ user, groupId: null })),
  );
  await converge(a!, b!);
  // Both names are signed with the old key and saved only on the other device, after the two have
  // synced, so the device that rotates knows of neither.
  for (const name of ['Anna', 'Annie']) {
    const renamed = signUserObject({ ...ann.user, name }, ann.keys.secretKey);
    await Users(other.personal).save(renamed);
  }
  // The date lies one second ahead so that the rotation is later than both renames, even if all of
  // them were made within the same millisecond.
  const rotation = {
    oldSecretKey: ann.keys.secretKey,
    newSecretKey: newKeys().secretKey,
    issuedAt: new Date(Date.now() + 1000).toISOString(),
  };
  await withSecretsOf(ann, () => finishRotation(ann.userContext, rotation));
  await converge(a!, b!);
  const { publicKey } = hydrateKeys(rotation.newSecretKey);
  for (const { personal } of [ann, other]) {
    assert.equal((await Users(personal).get(ann.userId))?.publicKey, publicKey);
  }
});
