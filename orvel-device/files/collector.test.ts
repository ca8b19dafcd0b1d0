/*
 * Checks when the file collector frees the chunks of files that no row names, and what has to hold
 * it back. The usual course is to save files, run once so that the unused ones are noted, move the
 * clock, run again and ask which chunks are still stored. The count starts with the run that first
 * finds a file unused, not with its save, hence the `collectAfter(0)` before the long waits. An
 * ordinary file goes after 37 days, tried with 36.9 and 37.1 or roundly with 40, and a package
 * bundle after 7, tried with 7.1. The storage reads a clock that the tests move by hand, so months
 * pass without waiting.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import type { FileRow } from '../../sdk/data/files/file-row';
import { Files } from '../../sdk/data/files/files-table';
import { Groups } from '../../sdk/data/groups/groups';
import { removeGroup } from '../../sdk/data/groups/lifecycle';
import { PackageVersions } from '../../sdk/data/packages/versions';
import { TableDefinitions } from '../../sdk/data/table-definitions';
import { schemaToFields, z, zodFileId } from '../../sdk/orm/schema/field-schemas';
import { type Field, FieldType, type Row } from '../../sdk/orm/types';
import {
  createIsolatedPackagePersistentVarGateway,
  createIsolatedPackageTableGateway,
} from '../../sdk/package-runtime/gateways';
import { GroupMemberRole } from '../../sdk/system/levels';
import { newid } from '../../sdk/util/ids';
import { eventually } from '../../test/support/eventually';
import { testChunkStorage, testFileService } from '../../test/support/files';
import { NOTES, notesMetaData } from '../../test/support/notes-table';
import { packageVersionRow } from '../../test/support/package-rows';
import { foundGroup, joinGroup, openPerson } from '../../test/support/people';
import { forgeChange, SyncedStore } from '../../test/support/synced-stores';
import { makeChange } from '../store/change';
import { openTrackedStore } from '../store/tracked-tables';
import type { FileService, FileServiceOptions } from './file-service';

const DAY_MS = 86_400_000;
const FILE = { type: FieldType.id, subType: 'file', optional: true };
/**
 * The shapes in which a field can name files: one id, a list of ids, ids inside a list of objects,
 * and, declared through a schema, ids inside objects once more and ids as the keys of a record.
 */
const REFERENCE_FIELDS: Field[] = [
  { name: 'cover', ...FILE },
  { name: 'photos', ...FILE, isArray: true },
  {
    name: 'parts',
    type: FieldType.object,
    optional: true,
    isArray: true,
    fields: [{ name: 'file', ...FILE }],
  },
  ...schemaToFields(
    z.object({
      attachments: z.array(z.object({ file: zodFileId })).optional(),
      captionsByFileId: z.record(zodFileId, z.string()).optional(),
    }),
  ),
];

/**
 * Opens a person's stores with a file service of their own. `now` is shared by the storage and
 * `collectAfter` through their closures, so moving it there changes the time the collector goes
 * by, while `Date.now()` stays real.
 */
async function openDevice(t: TestContext, options: Partial<FileServiceOptions> = {}) {
  const person = await openPerson();
  let now = Date.now();
  const storage = testChunkStorage(() => now);
  const service = testFileService(person, { storage, ...options });
  service.install();
  t.after(() => service.dispose());
  const { personal } = person;
  return {
    ...{ person, personal, storage, service },
    notes: personal.tableContainer.getTable(notesMetaData({}, REFERENCE_FIELDS)),
    // The text is name and contents at once, so two saves of the same text share a chunk, in
    // whichever stores they are. `keep: false` is what lets the collector take the file; without
    // it the file counts as kept.
    save: (text: string, store = personal) =>
      Files(store).saveFile({ name: text, keep: false }, text),
    // Bundles have the shorter wait, and their rows are deleted along with their chunks, whereas
    // the row of an ordinary file stays.
    saveBundle: (text: string, store = personal) =>
      Files(store).saveFile(
        { name: `${newid()}-package.bundle.js`, mimeType: 'application/javascript', keep: false },
        text,
      ),
    /** Collects every six days until then: a longer absence would not count. */
    async collectAfter(days: number, dryRun = false) {
      // For 36.9 days this runs at 6, 12, 18, 24, 30 and 36 days and then at 36.9. With 0 days the
      // loop is passed over and there is a single run at the present time. Only the last run can
      // be a dry one, and its result is the one returned.
      const end = now + days * DAY_MS;
      while (end - now > 6 * DAY_MS) {
        now += 6 * DAY_MS;
        await service.collect();
      }
      now = end;
      return service.collect({ dryRun });
    },
    // Looks at the first chunk alone, which is enough for contents of a few bytes. The answers
    // come in the order of the files.
    holds: (...files: FileRow[]) =>
      Promise.all(files.map((file) => storage.has(file.chunkHashes![0]!))),
  };
}

test('only the unshared chunks of files unused for retention and grace are freed', async (t) => {
  const { person, personal, service, notes, save, collectAfter, holds } = await openDevice(t);
  const [cover, photo, part] = [await save('cover'), await save('photo'), await save('part')];
  const [unused, shared] = [await save('unused'), await save('shared')];
  const kept = await Files(personal).saveFile({ name: 'kept' }, 'kept');
  // The group's copy has the same contents as `shared`, so the chunk has a second owner and must
  // stay when the personal file expires.
  await Files(await foundGroup(person)).saveFile({ name: 'copy' }, 'shared');
  await notes.save({
    title: '',
    cover: cover.fileId,
    photos: [photo.fileId],
    parts: [{ file: part.fileId }],
  });

  await collectAfter(0);
  assert.equal((await collectAfter(36.9)).expiredFiles, 0);
  // At 37.1 days the dry run counts the 6 bytes of 'unused' as freed but leaves the chunk in
  // place. The chunk of `shared` is not in that sum, since the group still needs it.
  const preview = await collectAfter(0.2, true);
  assert.deepEqual([preview.bytesFreed, await holds(unused)], [6, [true]]);
  // The clock stands still here, so the real run judges just what the preview judged. Of 7 files,
  // six personal and the group's copy, 2 have expired, but 1 chunk is freed because the other is
  // shared. No row is deleted.
  const { state, files, expiredFiles, chunksFreed, rowsDeleted, problems } = await collectAfter(0);

  assert.deepEqual(
    [state, files, expiredFiles, chunksFreed, rowsDeleted, problems],
    ['completed', 7, 2, 1, 0, []],
  );
  assert.deepEqual(await holds(unused, shared, cover, photo, part, kept), [
    false,
    true,
    true,
    true,
    true,
    true,
  ]);
  // The listing covers the personal store, so the group's copy is missing from it and 6 files
  // remain. A page of 4 and the rest from its cursor must together yield all six names, and the
  // second page has no cursor, being the last. The summary on the first page already counts beyond
  // that page.
  const first = await service.listFiles(person.userId, { limit: 4 });
  const second = await service.listFiles(person.userId, { after: first.nextCursor });
  const listed = new Map([...first.files, ...second.files].map((file) => [file.name, file]));
  assert.deepEqual(first.summary.states, { referenced: 3, expired: 2, kept: 1 });
  assert.deepEqual(
    [listed.size, second.nextCursor, listed.get('unused')?.chunks],
    [6, undefined, 'none'],
  );
  assert.deepEqual(
    [listed.get('part')?.referenceCount, listed.get('part')?.referenceTables],
    [1, [NOTES]],
  );
});

test('the chunks of an unused file that is saved again wait a day', async (t) => {
  const { save, collectAfter, holds } = await openDevice(t);
  const file = await save('file');
  await collectAfter(0);
  await collectAfter(36.5);
  // Saving the same contents again at 36.5 days does not restart the 37 days, but it protects the
  // chunk for a while: at 37.1 days the save is 0.6 days old and the chunk stays, at 37.7 days it
  // is 1.2 days old and the chunk goes.
  await save('file');
  await collectAfter(0.6);
  assert.deepEqual(await holds(file), [true]);
  await collectAfter(0.6);
  assert.deepEqual(await holds(file), [false]);
});

test('a reference counts where the fields of its table do not show it', async (t) => {
  const { person, notes, save, collectAfter, holds } = await openDevice(t);
  const [attached, captioned] = [await save('attached'), await save('captioned')];
  const [shown, wallpaper] = [await save('shown'), await save('wallpaper')];
  const unused = await save('unused');
  const group = await foundGroup(person);
  const ofGroup = await save('wallpaper of a group', group);
  const variables = createIsolatedPackagePersistentVarGateway(group);
  const variable = { packageId: newid(), scope: 'groupUser', name: 'wallpapers' } as const;
  const attachment: Row = { file: attached.fileId };
  // The object contains itself, so a search for ids that did not remember where it has been would
  // not come to an end.
  attachment.itself = attachment;
  // One file is named in the middle of a text, one in an object within a list, and one as the key
  // of a record.
  await notes.save({
    title: `![The sea](${shown.fileId})`,
    attachments: [attachment],
    captionsByFileId: { [captioned.fileId]: 'At the sea' },
  });
  // The variable lives in the group's store but names a personal file as well, so references have
  // to be gathered from all stores before any one store is judged.
  await variables.set(variable, [wallpaper.fileId, ofGroup.fileId]);
  await collectAfter(0);
  await collectAfter(40);
  const used = [attached, captioned, shown, wallpaper, ofGroup];
  assert.deepEqual(await holds(...used, unused), [...used.map(() => true), false]);
});

test('a picture outlives a release that lacks its field, and goes once no row names it', async (t) => {
  const { personal, save, collectAfter, holds } = await openDevice(t);
  const id = { name: 'id', type: 'id' } as const;
  const photo = { name: 'photo', ...FILE } as const;
  const table = { packageId: newid(), tableName: 'Trips', primaryKeyName: 'id' };
  const trips = createIsolatedPackageTableGateway(personal);
  // Gives version 1 of the table, with the photo field, and version 2 without it.
  const [first, second] = [[id, photo], [id]].map((fields, place) => ({
    ...table,
    versionNumber: place + 1,
    fields,
  }));
  const [sea, town] = [await save('sea'), await save('town')];
  const tripId = newid();
  await trips.register(first!);
  await trips.save(first!, { id: tripId, photo: sea.fileId });
  await trips.save(first!, { id: newid(), photo: town.fileId });
  // The newer version no longer declares `photo`, but the two saved rows still hold their ids. The
  // pictures have to be found in the rows, as the current fields would not lead to them.
  await trips.register(second!);
  await collectAfter(0);
  await collectAfter(40);
  assert.deepEqual(await holds(sea, town), [true, true]);
  // With the row of `sea` gone nothing names that picture, and its 37 days begin at the next run.
  // The other row still names `town`.
  await personal.tableContainer.getTableByName(`Trips_${table.packageId}`)?.delete(tripId);
  await collectAfter(0);
  await collectAfter(40);
  assert.deepEqual(await holds(sea, town), [false, true]);

  // Another device runs a later release, which has the field again.
  const definitions = TableDefinitions(personal);
  const recorded = await definitions.findOne({ name: `Trips_${table.packageId}` });
  // Version 3 comes in as a saved definition, without being registered here, and declares the
  // field again. `town` must not be lost in the meantime.
  const metaData = { ...recorded!.metaData, fields: [id, photo] as Field[], versionNumber: 3 };
  await definitions.save({ ...recorded!, metaData, versionNumber: 3 });
  await collectAfter(0);
  await collectAfter(40);
  assert.deepEqual(await holds(town), [true]);
});

test('a file that is referenced or copied while the collector runs is spared', async (t) => {
  const { person, storage, notes, save, collectAfter, holds } = await openDevice(t);
  const group = await foundGroup(person);
  const [referenced, copied, unused] = [await save('one'), await save('two'), await save('three')];
  const set = await save('four', group);
  const variable = { packageId: newid(), scope: 'groupUser', name: 'wallpaper' } as const;
  await collectAfter(0);
  // Bound before the mock takes its place, so that `writeFirst` reaches the real method and not
  // itself.
  const storedAmong = storage.storedAmong.bind(storage);
  // Puts three files to use in three ways while a run is under way: by a row, by a copy of the
  // file's record in another store, and by a variable. The run has already judged all four files
  // as expired by then, as the count of 4 below shows.
  async function writeFirst(hashes: readonly string[]) {
    await notes.save({ title: '', cover: referenced.fileId });
    await Files(group).saveFileRecord(copied);
    await createIsolatedPackagePersistentVarGateway(group).set(variable, set.fileId);
    return storedAmong(hashes);
  }
  t.mock.method(storage, 'storedAmong', writeFirst, { times: 1 });

  // The second call starts while the first one is still at its run for day 6, and is turned away
  // at once. Its 0 days leave the shared clock where the first call put it.
  const [first, second] = await Promise.all([collectAfter(40), collectAfter(0)]);
  assert.deepEqual([first.expiredFiles, second.state], [4, 'skipped']);
  assert.deepEqual(await holds(referenced, copied, set, unused), [true, true, true, false]);
});

test("a group's retention holds, and a removed group keeps everything", async (t) => {
  const { person, personal, save, collectAfter, holds } = await openDevice(t);
  // Founds a group with its own retention. The signed row is saved in the group's store and in the
  // user's own.
  async function groupWith(days: number | 'never') {
    const group = await foundGroup(person);
    const row = await Groups(group).get(group.dataContextId);
    const signed = await Groups(group).signAndSave({ ...row!, fileRetention: { days } });
    await Groups(personal).save(signed);
    return group;
  }
  const [brief, forever, removed] = [
    await groupWith(1),
    await groupWith('never'),
    await groupWith(0),
  ];
  const files = [
    await save('brief', brief),
    await save('forever', forever),
    await save('removed', removed),
  ];
  // A personal file with the same contents as the file of the group about to be removed. It
  // expires in the long wait below, so that the chunk then depends on the removed group's store
  // alone.
  await save('removed');
  await collectAfter(0);
  await removeGroup(person.userContext, removed.dataContextId);
  person.userContext.removeGroupDataContext(removed.dataContextId);

  // One day of retention and a week of grace are over at 8.1 days, so `brief` goes. The removed
  // group had a retention of 0 days and would have lost its file by now if it were still judged.
  await collectAfter(8.1);
  assert.deepEqual(await holds(...files), [false, true, true]);
  // Takes 167 runs, 166 of six days and a last one of four.
  await collectAfter(1000);
  assert.deepEqual(await holds(...files), [false, true, true]);
  // Reading the removed group's store to learn which chunks it owns must not bring the group back.
  assert.equal(person.userContext.groupIds().includes(removed.dataContextId), false);
});

test('a bundle goes a week after its last version, but not while one is held back', async (t) => {
  const { personal, saveBundle, collectAfter, holds } = await openDevice(t);
  const bundles = [
    await saveBundle('used'),
    await saveBundle('held'),
    await saveBundle('unwritten'),
    await saveBundle('unused'),
  ];
  // The fourth bundle gets a row as well, but it is left out here and saved nowhere, so nothing
  // names that bundle.
  const [used, held, unwritten] = bundles.map(({ fileId }) =>
    packageVersionRow({ packageBundleFileId: fileId }),
  );
  await PackageVersions(personal).signAndSave(used!);
  const store = await openTrackedStore(personal);
  const tableName = 'PackageVersions';
  // Neither row reaches the table: one change is held back in the log, the other is active but
  // recorded as failed. Both may still be written later, and their bundles must be there when that
  // happens.
  for (const row of [held!, unwritten!]) {
    const recordId = row.packageVersionId;
    const content = { op: 'set', path: '/', value: JSON.stringify(row), createdAt: 1 } as const;
    const change = makeChange({ tableName, recordId, ...content }, Date.now(), newid());
    store.commit(() => store.log.append(change, row === held ? 'held' : 'active'));
  }
  await store.recoveryQueue.recordFailure({
    tableName,
    recordId: unwritten!.packageVersionId,
    error: 'schema',
  });

  await collectAfter(0);
  // 'unused' loses both its chunk and its row, which leaves 3 of the 4 rows.
  assert.equal((await collectAfter(7.1)).rowsDeleted, 1);
  assert.deepEqual(await holds(...bundles), [true, true, true, false]);
  assert.equal(await Files(personal).count(), 3);
});

test('a bundle that was saved again meanwhile outlives the delete of a device that has not heard of it', async (t) => {
  const { person, personal, saveBundle, collectAfter } = await openDevice(t);
  const bundle = await saveBundle('released later');
  await collectAfter(0);
  const record = { tableName: 'Files', recordId: bundle.fileId };
  // A save of the same row as another device would send it, dated 10 ms ahead. Waiting until that
  // moment has passed makes the collector's delete the later of the two, so judging by time alone
  // would leave the row deleted.
  const savedElsewhere = forgeChange({ ...record, value: bundle }, Date.now() + 10);
  await eventually(() => assert.ok(Date.now() > savedElsewhere.createdAt));
  assert.equal((await collectAfter(7.1)).rowsDeleted, 1);

  const store = await SyncedStore.open({ user: person, groupId: null });
  // The save arrives after the delete was made, and the row has to be back all the same.
  await store.receive([savedElsewhere], { userId: person.userId });
  assert.ok(await Files(personal).get(bundle.fileId));
});

test('the chunks of a bundle deleted elsewhere go after the grace, and a Reader deletes no row', async (t) => {
  const { person, personal, saveBundle, collectAfter, holds } = await openDevice(t);
  const group = await joinGroup(
    await foundGroup(await openPerson()),
    person,
    GroupMemberRole.Reader,
  );
  const [deleted, ofGroup] = [await saveBundle('deleted'), await saveBundle('of the group', group)];
  await Files(personal).dataSource.delete(deleted);

  // The first run comes at 2 days and notes the group's bundle as unused there. The 7.1 days that
  // follow therefore exceed the week by themselves.
  await collectAfter(2);
  assert.deepEqual(await holds(deleted, ofGroup), [true, true]);
  await collectAfter(7.1);
  assert.deepEqual(await holds(deleted, ofGroup), [false, false]);
  // The chunk is freed on this device, but the row belongs to a group in which the person is a
  // Reader, so it stays for the others.
  assert.equal(await Files(group).count(), 1);
});

test('nothing is freed on a guess: not past an unknown table, nor past an unreadable store', async (t) => {
  const { person, service, save, collectAfter, holds } = await openDevice(t);
  const group = await foundGroup(person);
  const file = await save('file');
  await collectAfter(0);

  // A single store that fails to answer is enough to skip the whole run, since its rows might name
  // files of any store.
  const unreadable = t.mock.method(person.databaseOf(group.dataContextId), 'all', () =>
    Promise.reject(new Error('disk I/O error')),
  );
  const skipped = await collectAfter(40);
  assert.deepEqual([skipped.state, skipped.reason], ['skipped', 'disk I/O error']);
  unreadable.mock.restore();

  // Made with plain SQL, so the table has no definition that would tell which columns hold file
  // ids. The file is then reported as `unindexed` instead of unused, and indexing again cannot
  // settle it either.
  await person
    .databaseOf()
    .exec(`CREATE TABLE Albums_${newid()} AS SELECT '${file.fileId}' AS cover`);
  assert.match((await collectAfter(0)).problems.join(), /^Albums_\w+: its definition isn't known/);
  assert.equal((await service.listFiles(person.userId)).files[0]?.state, 'unindexed');
  assert.equal((await service.reindex()).problems.length, 1);
  assert.deepEqual(await holds(file), [true]);
});

test('references count on every page of a table whose package is gone', async (t) => {
  const { person, personal, notes, save, collectAfter, holds } = await openDevice(t);
  const file = await save('file');
  // Puts 450 blank rows beside the one that names the file, so reading just the first page of the
  // table is not enough.
  await notes.bulkSave(Array.from({ length: 450 }, () => ({ title: '' })));
  await notes.save({ noteId: newid(), title: '', cover: file.fileId });
  // Takes the table's instance away, as when its package is no longer loaded, while the rows stay
  // in the database.
  personal.tableContainer.tableInstances.delete(NOTES);

  await collectAfter(0);
  assert.deepEqual([(await collectAfter(40)).problems, await holds(file)], [[], [true]]);
  // The counterpart: once the column is empty the file does go, so it was this reference that held
  // it.
  await person.databaseOf().exec(`UPDATE ${NOTES} SET cover = NULL`);
  await collectAfter(0);
  await collectAfter(40);
  assert.deepEqual(await holds(file), [false]);
});

test('months in which the device was off, or a clock far ahead for an hour, cost no file', async (t) => {
  const person = await openPerson();
  let now = Date.now();
  const storage = testChunkStorage(() => now);
  // Stands for one stretch in which the device is on: the clock jumps, a new service makes its
  // first run, and is disposed. The timers must be mocked before the service is made, because its
  // constructor sets the ten-minute wait. The daily timer that follows is also set during the
  // tick, so it stays with the mock and does not fire.
  async function runFor(days: number, use = async (_service: FileService) => {}) {
    now += days * DAY_MS;
    t.mock.timers.enable({ apis: ['setTimeout'] });
    const service = testFileService(person, { storage });
    t.mock.timers.tick(10 * 60_000);
    t.mock.timers.reset();
    await eventually(async () => assert.ok((await service.getStatus()).collection.lastRun));
    service.install();
    await use(service);
    await service.dispose();
  }

  let file: FileRow | undefined;
  await runFor(0, async () => {
    file = await Files(person.personal).saveFile({ name: 'only copy', keep: false }, 'only copy');
  });
  const holdsFile = () => storage.has(file!.chunkHashes![0]!);
  // The file is noted at day 1. The jumps of 90, 365 and -365 days are left out of the count, so
  // the five runs of 6 days bring it to 30, and the file stays. The 7 days after that are not too
  // long an absence, and make it 37.
  for (const days of [1, 90, 365, -365, 6, 6, 6, 6, 6]) await runFor(days);
  assert.ok(await holdsFile());
  await runFor(7);
  assert.ok(!(await holdsFile()));
});

test('what others may use by now is not deleted', async (t) => {
  // Stands for whether others have fetched this device's changes. As long as they have not, they
  // may be using a file without this device knowing.
  let isRead = false;
  const device = await openDevice(t, { wasRead: async () => isRead });
  const { save, saveBundle, collectAfter, holds } = device;
  const file = await save('file');
  await collectAfter(0);
  await collectAfter(20);
  const bundle = await saveBundle('own');
  await collectAfter(0);
  // The file has been unused for 40 days and the bundle for 20, both beyond their usual waits, yet
  // neither expires while `wasRead` answers false.
  assert.equal((await collectAfter(20)).expiredFiles, 0);
  assert.deepEqual(await holds(file, bundle), [true, true]);
  isRead = true;
  assert.equal((await collectAfter(0)).rowsDeleted, 1);
  assert.deepEqual(await holds(file, bundle), [false, false]);

  isRead = false;
  const late = await save('late');
  await collectAfter(0);
  // Without a reader the wait is a month longer, 37 and 30 days: at 66 days the chunk is still
  // there, at 68 it is gone.
  await collectAfter(66);
  assert.deepEqual(await holds(late), [true]);
  await collectAfter(2);
  assert.deepEqual(await holds(late), [false], 'nobody has come for another month');
});

test('the collector runs by itself, and stops when it is disposed', async (t) => {
  const person = await openPerson();
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const service = testFileService(person);
  t.mock.timers.tick(10 * 60_000);
  t.mock.timers.reset();
  await eventually(async () =>
    assert.equal((await service.getStatus()).collection.lastRun?.state, 'completed'),
  );

  await Files(person.personal).saveFile({ name: 'empty' }, '');
  // Not awaited, so that the disposal meets the run under way. The run must end as 'stopped'
  // instead of failing or going on.
  const running = service.collect();
  await service.dispose();
  assert.equal((await running).state, 'stopped');
});
