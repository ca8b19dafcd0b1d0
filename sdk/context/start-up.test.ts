/*
 * Runs a user context through starts, restarts and synchronisation against test stores, and checks
 * what ends up in the personal store and in the groups. The earlier tests cover the device id, the
 * active group and the list of groups. The later ones cover profiles and group rows, above all
 * which key's profile wins when the personal store, a group and the anchors disagree. The anchor
 * fetcher, the console and the clock are shared by the whole process, so a test that replaces one
 * has it put back when it ends.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { anchorAt, anchored, listing } from '../../test/support/anchors';
import { damageStore } from '../../test/support/database';
import { eventually } from '../../test/support/eventually';
import { addMember, foundGroup, newIdentity, openPerson, rotated } from '../../test/support/people';
import { openTestUser } from '../../test/support/user-context';
import { Groups } from '../data/groups/groups';
import { removeGroup, restoreGroup } from '../data/groups/lifecycle';
import { isSelfSignedUser, signUserObject } from '../data/users/signing';
import { Users } from '../data/users/users';
import { setAnchorFetcher } from '../identity/anchor-hooks';
import { recoveryNoticesOf } from '../key-resolution/recovery-notices';
import { GroupMemberRole } from '../system/levels';
import { newid } from '../util/ids';
import { checkUser } from '../write-checks/users';
import { UserContext } from './user-context';

test('a restart finds the device id, the active group and the enabled groups', async () => {
  const ann = await openPerson();
  const { deviceId, currentlyActiveGroupId } = ann.userContext;
  // Before anything is stored there is no device id, and the user's own id stands for the personal
  // store as the active one.
  assert.deepEqual([deviceId(), currentlyActiveGroupId()], [undefined, ann.userId]);
  const [active, removed] = [await foundGroup(ann), await foundGroup(ann)];
  await removeGroup(ann.userContext, removed.dataContextId);
  const id = deviceId(newid());
  active.setAsDefault();
  // Choosing a default returns before the choice is stored. Closing without this wait could leave
  // the restart with the earlier choice.
  await ann.userContext.waitForActiveGroupPersistence();
  ann.close();

  const { userContext } = await openTestUser({ userId: ann.userId });
  assert.deepEqual(
    [userContext.deviceId(), userContext.groupIds(), userContext.defaultDataContext().groupId],
    [id, [active.groupId], active.groupId],
  );
  // This context reads the same personal store, so it finds the enabled group, but it starts with
  // an empty device id instead of the stored one.
  const ephemeral = new UserContext(ann.userId, userContext.dataSourceFactory, true, 'ephemeral:');
  await ephemeral.loadingPromise;
  assert.deepEqual([ephemeral.deviceId(), ephemeral.groupIds()], ['', [active.groupId]]);
});

test('a clock set back to before a group was founded locks nobody out', async (t) => {
  const ann = await openPerson();
  const { dataContextId: groupId } = await foundGroup(ann);
  ann.close();

  // 3,600,000 ms is one hour, so the group's signatures now lie an hour in the future. The clock
  // is changed after the founding and before the restart, because the restart has to judge them.
  const anHourAgo = Date.now() - 3_600_000;
  t.mock.method(Date, 'now', () => anHourAgo);
  const { userContext } = await openTestUser({ userId: ann.userId });
  assert.equal((await Groups(userContext.getDataContext(groupId)).get(groupId))?.groupId, groupId);
});

test('the active group id and the default context are one choice', async () => {
  const ann = await openPerson();
  const { userContext, userId } = ann;
  const groupId = (await foundGroup(ann)).dataContextId;
  // The two halves differ for the personal store: the active id is then the user id, while the
  // context has no group id. Hence the expected pair of user id and undefined.
  const view = () => [
    userContext.currentlyActiveGroupId(),
    userContext.defaultDataContext().groupId,
  ];
  // Three ways out of a group: clearing the id, choosing the personal context, and removing the
  // group. Removal stands last because the check after the loop expects an empty list of groups.
  for (const leave of [
    () => userContext.currentlyActiveGroupId(''),
    () => ann.personal.setAsDefault(),
    () => removeGroup(userContext, groupId),
  ]) {
    userContext.currentlyActiveGroupId(groupId);
    assert.deepEqual(view(), [groupId, groupId]);
    await leave();
    assert.deepEqual(view(), [userId, undefined]);
  }
  assert.deepEqual(userContext.groupIds(), []);
  await restoreGroup(userContext, groupId);
  assert.deepEqual(userContext.groupIds(), [groupId]);
});

test('a start-up that is disposed stops and settles; one that cannot read fails', async () => {
  const ann = await openPerson();
  await foundGroup(ann);
  const disposed = new UserContext(ann.userId, ann.userContext.dataSourceFactory, false, 'other:');
  // Disposal comes while the first read is still under way. The load must then settle without
  // listing the group that the store does hold.
  disposed.dispose();
  assert.deepEqual((await disposed.loadingPromise).groupIds(), []);
  // A store that cannot be opened is different from a disposal: the failure has to reach whoever
  // waits for the start-up.
  const unreadable = new UserContext(ann.userId, () => assert.fail('no disk'));
  await assert.rejects(unreadable.loadingPromise, /no disk/);
});

test('the own profile is made and signed once, and a later start writes nothing', async (t) => {
  const warn = t.mock.method(console, 'warn', () => {});
  const { userId, userContext } = await openTestUser();
  const { keys } = newIdentity();
  // Gets one entry for each change of the personal users table, true if the row was signed by its
  // own user. A single true after two calls shows that no unsigned row was written first and that
  // the second call wrote nothing.
  const written: boolean[] = [];
  Users(userContext.userDataContext).dataChanged.subscribe(({ dataObject }) => {
    written.push(isSelfSignedUser(dataObject));
  });
  await userContext.syncUserAndGroupObjects(userId, keys);
  await userContext.syncUserAndGroupObjects(userId, keys);
  assert.deepEqual(written, [true]);
  assert.equal(warn.mock.callCount(), 0);
});

test('profiles and group rows are kept current between the personal store and the groups', async () => {
  const ann = await openPerson('Ann');
  const [bob, stranger] = [newIdentity('Bob'), newIdentity()];
  const group = await foundGroup(ann);
  const groupId = group.dataContextId;
  await Groups(group).signAndSave({ ...(await Groups(group).get(groupId))!, name: 'Renamed' });
  // Bob is put into the personal store and the stranger is not. That difference decides whose
  // changes in the group are passed on.
  await Users(ann.personal).save({ ...bob.user });
  await ann.userContext.syncUserAndGroupObjects(ann.userId, ann.keys);
  assert.equal((await Groups(ann.personal).get(groupId))?.name, 'Renamed');

  await addMember(group, stranger, GroupMemberRole.Reader);
  await Users(group).save(signUserObject({ ...bob.user, name: 'Robert' }, bob.keys.secretKey));
  await Users(ann.personal).signAndSave({ ...ann.user, name: 'Anna' });
  // Changes pass between stores through subscriptions, which may still be at work when the saves
  // return, so the result is polled for.
  await eventually(async () => {
    assert.equal((await Users(group).get(ann.userId))?.name, 'Anna');
    assert.equal((await Users(ann.personal).get(bob.userId))?.name, 'Robert');
  });
  // Looked at only after Robert has arrived, since the stranger joined the group before that
  // change was made.
  assert.equal(await Users(ann.personal).get(stranger.userId), undefined);
});

test('a new device that has no name yet takes the one that a group knows, and clears it nowhere', async () => {
  const ann = await openPerson('Ann');
  const group = await foundGroup(ann);
  // An empty name in a newly signed personal row plays the new device, while the group's row still
  // says Ann.
  await Users(ann.personal).signAndSave({ ...ann.user, name: '' });
  await ann.userContext.syncMyUserToAllGroups();
  for (const store of [ann.personal, group]) {
    assert.equal((await Users(store).get(ann.userId))?.name, 'Ann');
  }
});

test('group rows are brought up to date at a start also while the store of another group is damaged', async (t) => {
  t.mock.method(console, 'error', () => {});
  const ann = await openPerson();
  const [damaged, group] = [await foundGroup(ann), await foundGroup(ann)];
  const groupId = group.dataContextId;
  await Groups(group).signAndSave({ ...(await Groups(group).get(groupId))!, name: 'Renamed' });
  // The damage is done after both groups are founded and one is renamed, so the only work left for
  // the sync is to carry that name over.
  damageStore(ann, damaged.dataContextId);
  // The sync still reports the damaged store by rejecting, but the other group's row must have
  // been handled by then.
  await assert.rejects(ann.userContext.syncUserAndGroupObjects(ann.userId, ann.keys));
  assert.equal((await Groups(ann.personal).get(groupId))?.name, 'Renamed');
});

test('a profile under another key is replaced only when the anchors confirm ours', async (t) => {
  const warn = t.mock.method(console, 'warn', () => {});
  t.after(() => setAnchorFetcher(undefined));
  const ann = await openPerson(anchored(newIdentity('Ann'), anchorAt('ann')));
  const group = await foundGroup(ann);
  // The device holds this next key while both stores still have the profile of the earlier one.
  const next = rotated(ann);
  const storedKeys = () =>
    Promise.all(
      [ann.personal, group].map(async (at) => (await Users(at).get(ann.userId))?.publicKey),
    );

  // The anchors list the stored key, which speaks against the device's key, so the sync warns and
  // leaves the profile alone.
  setAnchorFetcher(async () => listing(ann, 0));
  await ann.userContext.syncUserAndGroupObjects(ann.userId, next.keys);
  assert.match(warn.mock.calls[0]?.arguments[0], /holds a key this device does not \(vetoed\)/);
  // Now the anchors list a third key that neither store holds. The personal store is given the
  // next profile by hand, and the group must still keep the earlier one: no confirmation, no
  // replacement.
  setAnchorFetcher(async () => listing(newIdentity('Ann', ann.userId), 0));
  await Users(ann.personal).save({ ...next.user });
  await ann.userContext.syncMyUserToAllGroups();
  assert.deepEqual(await storedKeys(), [next.keys.publicKey, ann.keys.publicKey]);

  // Once the anchors list the device's own key, the same sync replaces the group's row as well.
  setAnchorFetcher(async () => listing(next));
  await ann.userContext.syncUserAndGroupObjects(ann.userId, next.keys);
  assert.deepEqual(await storedKeys(), [next.keys.publicKey, next.keys.publicKey]);
});

test('whoever has recovered keeps, like all others, the profile of the key that a group goes by', async (t) => {
  process.env.ORVEL_RECOVERY_DELAY_MS = '0';
  t.after(() => {
    delete process.env.ORVEL_RECOVERY_DELAY_MS;
    setAnchorFetcher(undefined);
  });
  const ann = await openPerson(anchored(newIdentity('Ann'), anchorAt('ann')));
  const group = await foundGroup(ann);
  await ann.userContext.syncUserAndGroupObjects(ann.userId, ann.keys);
  // Same user id with an unrelated key pair: unlike a rotated identity, it brings no hand-over
  // from the earlier key.
  const recovered = newIdentity('Ann', ann.userId);
  setAnchorFetcher(async () => listing(recovered, 0));
  await Users(ann.personal).save({ ...recovered.user });
  await ann.userContext.syncMyUserToAllGroups();
  assert.equal((await Users(group).get(ann.userId))?.publicKey, ann.keys.publicKey);
  // The lost key may have been a later one, which a backup put back has yet to hear of.
  const options = { dataContext: group, recordId: ann.userId };
  // Passes by not rejecting. The anchors list the recovered key, yet a profile whose key was
  // handed over from the group's present one is still accepted there.
  await checkUser(ann.user, { ...rotated(ann).user }, options);
});

test('a key that was adopted from a group keeps its hand-over when the device signs with it', async (t) => {
  t.mock.method(console, 'error', () => {});
  t.after(() => setAnchorFetcher(undefined));
  const ann = await openPerson(anchored(newIdentity('Ann'), anchorAt('ann')));
  const group = await foundGroup(ann);
  await ann.userContext.syncMyUserToAllGroups();
  const next = rotated(ann);
  setAnchorFetcher(async () => listing(next));
  // The personal row is read straight after this save without polling, so adoption has to be
  // finished when the save resolves.
  await Users(group).save({ ...next.user }); // as it arrives from the device that rotated
  const adopted = await Users(ann.personal).get(ann.userId);
  assert.equal(adopted?.publicKey, next.keys.publicKey);

  // With no anchors to ask, the device signs with the adopted key. The hand-over must survive in
  // both stores, as it links the new key to the earlier one.
  setAnchorFetcher(undefined);
  await ann.userContext.syncUserAndGroupObjects(ann.userId, next.keys);
  for (const store of [ann.personal, group]) {
    assert.deepEqual((await Users(store).get(ann.userId))?.keySuccession, next.user.keySuccession);
  }
});

test("a new device's first profile does not take the hand-overs off a group's row", async () => {
  const ann = await openPerson(rotated(newIdentity('Ann')));
  const group = await foundGroup(ann);
  await ann.userContext.syncMyUserToAllGroups();
  // The bare profile lacks the hand-overs, and signing it with an empty name gives the personal
  // store a valid row that knows less than the group's.
  const { keySuccession, ...bare } = ann.user;
  await Users(ann.personal).signAndSave({ ...bare, name: '' });
  await ann.userContext.syncMyUserToAllGroups();
  assert.deepEqual((await Users(group).get(ann.userId))?.keySuccession, keySuccession);
});

test('whoever has recovered the account has the new key at once, and is not warned of it', async (t) => {
  t.mock.method(console, 'warn', () => {});
  t.after(() => setAnchorFetcher(undefined));
  const ann = await openPerson(anchored(newIdentity('Ann'), anchorAt('ann')));
  await foundGroup(ann);
  const recovered = anchored(newIdentity('Ann', ann.userId), anchorAt('ann'));
  setAnchorFetcher(async () => listing(recovered, 0));
  // The notices are loaded before any profile changes, so one raised during the loop would show up
  // in the checks.
  const notices = await recoveryNoticesOf(ann.userContext).loadingPromise;
  // The first pass starts from the old key's profile in the personal store, the second from the
  // recovered one. Both must end with the recovered key and no notice.
  for (const profile of [ann.user, recovered.user]) {
    await Users(ann.personal).save({ ...profile });
    await ann.userContext.syncUserAndGroupObjects(ann.userId, recovered.keys);
    assert.equal((await ann.userContext.getMe())?.publicKey, recovered.keys.publicKey);
    assert.deepEqual(notices(), []);
  }
});
