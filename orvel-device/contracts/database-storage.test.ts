/*
 * Runs the storage tools against a booted device with real databases: listing, vacuuming, purging,
 * and who may do which. The tests share one device, and groups made in one are still there in the
 * next, so their order matters where a whole listing is compared. Removal takes effect with a
 * delay, which is why several checks are repeated until they hold.
 */
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import type { DataContext } from '../../sdk/context/data-context';
import {
  getStorageContractDefinition,
  type StorageContract,
} from '../../sdk/contracts/system/database-storage';
import { getChunkStore } from '../../sdk/data/files/chunk-registry';
import { Files } from '../../sdk/data/files/files-table';
import { removeGroup, restoreGroup } from '../../sdk/data/groups/lifecycle';
import { GroupMemberRole } from '../../sdk/system/levels';
import { newid } from '../../sdk/util/ids';
import { eventually } from '../../test/support/eventually';
import { type Note, notesMetaData } from '../../test/support/notes-table';
import { foundGroup } from '../../test/support/people';
import { bootDevice } from '../../test/support/running-device';
import { consumerIn } from '../../test/support/system-consumer';

const device = await bootDevice();
after(device.close);
const { userContext, userId } = device;

const storageIn = (context: DataContext) =>
  consumerIn<StorageContract>(context, getStorageContractDefinition()).tools;
const storage = storageIn(device.personal);
const notesIn = (context: DataContext) => context.tableContainer.getTable<Note>(notesMetaData());
/**
 * Undefined when the listing has no such database, which is how the tests recognise one that was
 * purged.
 */
const usageOf = async (id: string) =>
  (await storage.getStorage()).databases.find(({ dataContextId }) => dataContextId === id);
const idsOf = (databases: { dataContextId: string }[]) => databases.map((one) => one.dataContextId);

test('a vacuum gives back the free space that the listing showed', async () => {
  const { dataContextId } = await foundGroup(device, 'Team');
  const db = device.databaseOf(dataContextId);
  // Dropping a table leaves its pages in the SQLite file as free space. The 3,000,000 random bytes
  // thus give well over the 2e6 free bytes that the listing must show.
  await db.exec('CREATE TABLE Ballast AS SELECT randomblob(3000000) AS bytes');
  await db.exec('DROP TABLE Ballast');
  db.close();
  const before = (await usageOf(dataContextId))!;
  assert.deepEqual([before.kind, before.name, before.freeBytes! > 2e6], ['group', 'Team', true]);

  await assert.rejects(storage.vacuum({ dataContextIds: [newid()] }), /not available locally/);
  const [vacuumed, ...others] = (await storage.vacuum({ dataContextIds: [dataContextId] }))
    .databases;
  assert.deepEqual([vacuumed!.bytesBefore - vacuumed!.bytesAfter > 2e6, others], [true, []]);
  assert.ok((await usageOf(dataContextId))!.freeBytes! < 1e5);
  // Without ids the vacuum covers every database. The exact list holds because no test before this
  // one has made another group.
  assert.deepEqual(idsOf((await storage.vacuum()).databases), [userId, dataContextId]);
});

test('only removed groups and orphans are purged, and a purged group can be restored empty', async () => {
  const [kept, removed] = [await foundGroup(device), await foundGroup(device)];
  const [keptId, removedId, orphanId] = [kept.dataContextId, removed.dataContextId, newid()];
  const note = { noteId: newid(), title: 'a', stars: 1 };
  await notesIn(removed).save(note);
  // Opening a database under an id that belongs to no group is enough to make an orphan.
  const orphan = device.databaseOf(orphanId);
  await orphan.openDb();
  orphan.close();
  await removeGroup(userContext, removedId);
  await eventually(async () => assert.equal((await usageOf(removedId))?.kind, 'removed'));
  assert.equal((await usageOf(orphanId))?.kind, 'orphan');

  // Four ids that must not be purged: the personal database, a group still in use, an unknown id
  // and one shaped like a path. All come back as refused, in the order given.
  const groupIds = [userId, keptId, newid(), '../x'];
  const refusal = await storage.purgeRemovedGroups({ groupIds });
  assert.deepEqual([refusal.deleted, idsOf(refusal.refused)], [[], groupIds]);
  // A bare string instead of a list must throw. The cast is there to get it past the type check.
  await assert.rejects(storage.purgeRemovedGroups({ groupIds: keptId as never }), /list of ids/);
  // The orphan is still there at this point, yet only the removed group goes. Orphans have to be
  // asked for.
  assert.deepEqual(idsOf((await storage.purgeRemovedGroups()).deleted), [removedId]);
  assert.deepEqual(idsOf((await storage.purgeRemovedGroups({ orphans: true })).deleted), [
    orphanId,
  ]);
  assert.deepEqual([await usageOf(removedId), await usageOf(orphanId)], [undefined, undefined]);

  // The id can be used again after the purge: the note saved earlier is gone, and saving it anew
  // brings the count from 0 to 1.
  await restoreGroup(userContext, removedId);
  const notes = notesIn(userContext.getDataContext(removedId));
  assert.equal(await notes.count(), 0);
  await notes.save(note);
  assert.equal(await notes.count(), 1);
});

test('a purged group takes along the contents of the files that only it had', async () => {
  const group = await foundGroup(device);
  const [own, shared] = [
    await Files(group).saveFile({ name: 'own' }, 'own'),
    await Files(group).saveFile({ name: 'shared' }, 'shared'),
  ];
  // The same text as in the group's second file, so both files refer to the same chunk. That chunk
  // must survive the purge, while the one of the first file goes.
  await Files(device.personal).saveFile({ name: 'copy' }, 'shared');
  const chunks = await getChunkStore();
  const holds = () =>
    Promise.all([own, shared].map(({ chunkHashes }) => chunks.has(chunkHashes![0]!)));
  await removeGroup(userContext, group.dataContextId);
  // The purge itself is repeated, since it deletes nothing until the group counts as removed.
  await eventually(async () =>
    assert.deepEqual(idsOf((await storage.purgeRemovedGroups()).deleted), [group.dataContextId]),
  );
  await eventually(async () => assert.deepEqual(await holds(), [false, true]));
  assert.equal(await usageOf(group.dataContextId), undefined);
});

test('a Reader may look, an Owner may vacuum, and only the user themselves may purge', async () => {
  const reader = storageIn(await device.joinAs(GroupMemberRole.Reader));
  const owner = storageIn(await device.joinAs(GroupMemberRole.Owner));
  await reader.getStorage();
  await assert.rejects(reader.vacuum(), /Permission denied/);
  // An empty list passes as a list of ids, so this tries the permission without naming a database.
  await owner.vacuum({ dataContextIds: [] });
  // Owning a group is not enough, because a purge is not confined to that group.
  await assert.rejects(owner.purgeRemovedGroups(), /Permission denied/);
});
