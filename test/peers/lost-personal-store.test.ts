/*
 * Deletes a user's personal store from disk while the group stores stay, then starts the device
 * again and checks which groups it finds. Groups whose files are still there are listed as removed
 * until they are restored or another device of the user says otherwise. The helpers work in a
 * fixed order: a peer is ended before its files are touched, and the ended peer is then handed to
 * `startPeer` as the setup of its successor. Restored groups are tested by counting records, by
 * syncing new ones and by admitting members.
 */
import assert from 'node:assert/strict';
import { copyFileSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import {
  getStorageContractDefinition,
  type StorageContract,
} from '../../sdk/contracts/system/database-storage';
import { GroupMemberRole } from '../../sdk/system/levels';
import { newid } from '../../sdk/util/ids';
import { eventually } from '../support/eventually';
import { admit, contractOn, converged, newUser, type Peer, startPeer } from '../support/peers';

const foldersOf = (peer: Peer) => join(peer.program.home, 'orvel', 'data', 'dbs');

async function end(peer: Peer): Promise<void> {
  await peer.call('dispose');
  await peer.program.stop();
}

/**
 * Ends the peer first, since its program works on these files. Matching with `includes` rather
 * than by the end of the name also takes the side files that SQLite puts next to a database, such
 * as one ending in `-wal`; left behind, they could outlive their database.
 */
async function losePersonalStore(peer: Peer): Promise<void> {
  await end(peer);
  const folder = foldersOf(peer);
  const names = readdirSync(folder).filter((name) => name.includes('_personal.sqlite'));
  for (const name of names) rmSync(join(folder, name));
}

/**
 * Compares both lists in one assertion, so they must be right at the same moment. The order of
 * names counts: 'Own' has to come before 'Shared'.
 */
async function lists(peer: Peer, groups: string[], removed: string[]): Promise<void> {
  await eventually(async () =>
    assert.deepEqual(
      [await peer.call('groupNames'), await peer.call('groupNames', { removed: true })],
      [groups, removed],
    ),
  );
}

test('an only device can restore its groups whole, and none that the user was put out of', async (t) => {
  const [whole, bob] = await Promise.all([startPeer(t, newUser()), startPeer(t, newUser())]);
  const { userId } = whole;
  await whole.call('introduce', 'Ada');
  const own = await whole.call('createGroup', 'Own');
  const shared = await bob.call('createGroup', 'Shared');
  const lost = await bob.call('createGroup', 'Lost');
  for (const groupId of [shared, lost]) await admit(bob, groupId, whole, GroupMemberRole.Admin);
  await whole.call('saveMany', 300, own);
  await whole.call('saveMany', 20, shared);
  await whole.call('connect', bob.address);
  await converged([whole, bob], 20, shared);
  // Without a role, `setRole` puts the user out of the group. The wait that follows makes sure
  // that the device has learned of it before its personal store is lost.
  await bob.call('setRole', lost, userId);
  await eventually(async () => assert.ok(!(await whole.call('roleOf', lost, userId))));
  // What is no group of this user's must not get in the way of those that are.
  const ofBob = readdirSync(foldersOf(bob)).find((name) => name.includes(lost))!;
  // Bob's file name holds his user id and the group's id. Keeping what precedes the group id and
  // swapping the user id gives names that look like group stores of the other user.
  const prefix = ofBob.slice(0, ofBob.indexOf(lost)).replace(bob.userId, userId);
  // A real database, but its content belongs to a group other than the fresh id in its name.
  copyFileSync(join(foldersOf(bob), ofBob), join(foldersOf(whole), `${prefix}${newid()}.sqlite`));
  writeFileSync(join(foldersOf(whole), `${prefix}${newid()}.sqlite`), 'no database'.repeat(1000));
  writeFileSync(join(foldersOf(whole), `${prefix}${newid()}.sqlite`), '');

  await losePersonalStore(whole);
  const ada = await startPeer(t, whole);
  // 'Lost' must appear in neither list, although this device once held that group, and the planted
  // files must not show up either.
  await lists(ada, [], ['Own', 'Shared']);
  await eventually(async () => assert.equal((await ada.call('contact', userId)).name, 'Ada'));
  for (const groupId of [own, shared]) await ada.call('restoreGroup', groupId);
  assert.equal(await ada.call('count', own), 300);
  assert.equal(await ada.call('roleOf', shared, userId), GroupMemberRole.Admin);
  await admit(ada, own, bob, GroupMemberRole.Writer); // which takes the group's secret key
  await ada.call('connect', bob.address);
  await bob.call('saveMany', 1, own);
  // The 300 records from before the loss and the one that Bob has just saved.
  await converged([ada, bob], 301, own);
  await ada.call('saveMany', 1, shared);
  await converged([ada, bob], 21, shared);
});

test('what another device says of the groups stands', async (t) => {
  const user = newUser();
  const [a, b] = await Promise.all([startPeer(t, user), startPeer(t, user)]);
  const removed = await a.call('createGroup', 'Removed');
  const removedSince = await a.call('createGroup', 'Removed since');
  const kept = await a.call('createGroup', 'Kept');
  await a.call('removeGroup', removed);
  await a.call('connect', b.address);
  await lists(b, ['Kept', 'Removed since'], ['Removed']);
  // Both groups must have reached `b` before the loss, or it would have no stores to find them by.
  for (const groupId of [kept, removedSince]) await converged([a, b], 0, groupId);
  await losePersonalStore(b);
  // Happens while `b` is down, so `b` can learn of it only from `a`.
  await a.call('removeGroup', removedSince);
  const again = await startPeer(t, b);
  // On its own the device cannot tell a kept group from a removed one, so it lists both as
  // removed. Once connected, it takes over the state of `a`: 'Kept' returns, and 'Removed' appears
  // as well.
  await lists(again, [], ['Kept', 'Removed since']);
  await again.call('connect', a.address);
  for (const device of [a, again]) await lists(device, ['Kept'], ['Removed', 'Removed since']);
});

test('a clean-up deletes only what the user has removed or names', async (t) => {
  const whole = await startPeer(t, newUser());
  const kept = await whole.call('createGroup', 'Kept');
  const named = await whole.call('createGroup', 'Named');
  await whole.call('saveMany', 30, kept);
  await losePersonalStore(whole);
  // Answers the names of the groups that were deleted, so an empty array means that the clean-up
  // left everything alone.
  const purge = async (peer: Peer, input = {}) => {
    const { tools } = contractOn<StorageContract>(peer, getStorageContractDefinition());
    return (await tools.purgeRemovedGroups(input)).deleted.map(({ name }) => name);
  };

  const ada = await startPeer(t, whole);
  // After the loss both groups look removed, yet the user removed neither. Even with `orphans`
  // nothing may go, and a restart must not change that for a plain clean-up.
  assert.deepEqual(await purge(ada, { orphans: true }), []);
  await end(ada);
  const again = await startPeer(t, ada);
  assert.deepEqual(await purge(again), []);
  assert.deepEqual(await purge(again, { groupIds: [named] }), ['Named']);
  await again.call('restoreGroup', kept);
  assert.equal(await again.call('count', kept), 30);

  // Now the user removes the group personally, so the same call without input, which deleted
  // nothing before, takes it.
  await again.call('removeGroup', kept);
  await end(again);
  const last = await startPeer(t, again);
  assert.deepEqual(await purge(last), ['Kept']);
});

test('a device that has just fetched the groups of another can restore them with their keys', async (t) => {
  const user = newUser();
  const [a, b] = await Promise.all([startPeer(t, user), startPeer(t, user)]);
  await a.call('saveMany', 3000); // so that the group is there before its key
  // One group is made before the devices connect and one after they have converged, so `b`
  // receives them in two different ways.
  const before = await a.call('createGroup', 'Before');
  await b.call('connect', a.address);
  await converged([a, b], 3000);
  const after = await a.call('createGroup', 'After');
  for (const groupId of [before, after]) await converged([a, b], 0, groupId);
  // With `a` gone, the restored device has only its own disk to take the groups' keys from.
  await end(a);
  await losePersonalStore(b);
  const again = await startPeer(t, b);
  await lists(again, [], ['After', 'Before']);
  const joiner = await startPeer(t, newUser());
  for (const groupId of [before, after]) {
    await again.call('restoreGroup', groupId);
    await admit(again, groupId, joiner, GroupMemberRole.Writer); // which takes the group's secret key
  }
});
