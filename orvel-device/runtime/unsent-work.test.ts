/*
 * Checks when removing a group is announced as cutting off work, with two synced stores whose
 * clock the test moves. The removal is only an emitted event, so the laptop's store stays usable
 * and the question can be asked again after each write and each sync.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { NotifyInput } from '../../sdk/contracts/system/notifications-shape';
import { type Group, Groups } from '../../sdk/data/groups/groups';
import { newid } from '../../sdk/util/ids';
import { notesMetaData } from '../../test/support/notes-table';
import { converge, SyncedStore, TEST_GROUP_ID } from '../../test/support/synced-stores';
import { announceUnsentWork } from './unsent-work';

test('the removal of a group is news where it cuts off what was written without a network', async (t) => {
  // Both stores read this clock, so a jump puts the next write clearly after the entries of the
  // last sync.
  let offsetMs = 0;
  const now = () => Date.now() + offsetMs;
  const [laptop, member] = [
    await SyncedStore.open({ storeOptions: { now } }),
    await SyncedStore.open({ storeOptions: { now } }),
  ];
  const notes = await laptop.table(notesMetaData());
  await member.table(notesMetaData());
  const { userContext, databaseOf } = laptop.user;
  const dataObject = { groupId: TEST_GROUP_ID, name: 'Team', disabled: true } as Group;

  async function newsOfRemoval({ isOffered = false } = {}) {
    const notify = t.mock.fn(async (_input: NotifyInput) => 1);
    const stop = announceUnsentWork(userContext, {
      databaseOf,
      isOffered: () => isOffered,
      notifications: { notify, retract: async () => 0 },
    });
    const { dataChangedEmitter } = Groups(userContext.userDataContext);
    await dataChangedEmitter.emit({ op: 'update', source: 'remote', dataObject });
    // Stopping waits for the queued check, so the mock has all its calls by now.
    await stop();
    return notify.mock.calls.map(({ arguments: [{ title }] }) => title);
  }

  await notes.save({ noteId: newid(), title: 'before' });
  assert.deepEqual(await newsOfRemoval(), []); // nobody else has the group
  await converge(laptop, member);
  offsetMs = 60_000;
  assert.deepEqual(await newsOfRemoval(), []);
  await notes.save({ noteId: newid(), title: 'on the train' });
  assert.deepEqual(await newsOfRemoval({ isOffered: true }), []);
  const news = ['Your latest changes in Team may have reached nobody'];
  assert.deepEqual(await newsOfRemoval(), news);
  // The member logs the note of minute 1 at minute 2. Once the laptop has read that entry, nothing
  // it wrote is newer.
  offsetMs = 120_000;
  await converge(laptop, member);
  assert.deepEqual(await newsOfRemoval(), []);
});
