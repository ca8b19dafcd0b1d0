// Change tracking and synchronisation against the bare statements that they cannot do without.

import { join } from 'node:path';
import { changeTrackingMetaData } from '../sdk/data/changes/change-record';
import { TableStatements } from '../sdk/orm/sql/statements';
import { MAX_ID, newid } from '../sdk/util/ids';
import { openForWriting } from '../server/database/encrypted-file';
import { TEST_DB_SECRET } from '../test/support/database';
import { NOTES, type Note, notesMetaData } from '../test/support/notes-table';
import { scratchFolder } from '../test/support/scratch';
import { SyncedStore } from '../test/support/synced-stores';
import { race, report, reportSize, timeMs } from './measure';

const TEXT = 'x'.repeat(140);
const newNotes = (count: number): Note[] =>
  Array.from({ length: count }, (_, stars) => ({ noteId: newid(), title: TEXT, stars }));

/** The same two tables with the same indexes and cipher, written by kept statements. */
function openBareStore() {
  const sqlite = openForWriting(join(scratchFolder(), 'bare'), TEST_DB_SECRET);
  // The order of the two descriptions decides which statement is which: rows first, changes
  // second.
  const [insertRow, insertChange] = [notesMetaData(), changeTrackingMetaData].map((metaData) => {
    const statements = new TableStatements(metaData);
    sqlite.exec(statements.create);
    for (const index of metaData.indexes ?? []) sqlite.exec(statements.createIndex(index));
    return sqlite.prepare(statements.insert);
  });
  // Starts at the clock and then grows by one for each change, across transactions too. Reading
  // the clock each time would give equal values to changes made within one millisecond.
  let appliedAt = Date.now();
  // Each call is one transaction: 5,000 notes in a bulk share a commit, while notes passed singly
  // pay for one each.
  return sqlite.transaction((notes: Note[]) => {
    const [transactionId, createdAt] = [newid(), Date.now()];
    for (const note of notes) {
      insertRow!.run(note.noteId, note.title, note.stars, null);
      // The change holds the whole note as JSON at the root path. The notes of one call share a
      // transaction id and a creation time, but each change has its own id.
      const change = [NOTES, note.noteId, 'set', '/', JSON.stringify(note), createdAt];
      insertChange!.run(newid(), transactionId, ...change, ++appliedAt, null);
    }
  });
}

async function openNotes() {
  const store = await SyncedStore.open();
  return { store, notes: await store.table<Note>(notesMetaData()) };
}

async function trackedSaves(): Promise<void> {
  const [{ notes }, saveBare] = [await openNotes(), openBareStore()];
  // Both sides make their notes inside the timed function, so that cost weighs on each alike.
  const bulk = await race(
    () => notes.bulkSave(newNotes(5000)),
    () => saveBare(newNotes(5000)),
  );
  report({ name: 'tracked saves, 5,000 in a bulk', ...bulk, aim: 2, per: [5000, 'rows'] });
  const single = await race(
    async () => {
      for (const note of newNotes(300)) await notes.save(note);
    },
    () => {
      for (const note of newNotes(300)) saveBare([note]);
    },
  );
  report({ name: 'tracked saves, one by one', ...single, aim: 2, per: [300, 'rows'] });
}

async function firstSynchronisation(count: number): Promise<void> {
  const [from, to, saveBare] = [await openNotes(), await openNotes(), openBareStore()];
  // The count has to be a multiple of 1,000. With 1,500 the length 1.5 is cut to one page, and the
  // check on the row count below would throw.
  const pages = Array.from({ length: count / 1000 }, () => newNotes(1000));
  for (const page of pages) await from.notes.bulkSave(page);
  // The source was filled beforehand, so just the pull is timed. The receiving store starts
  // without notes, and this can be measured only once per pair.
  const oursMs = await timeMs(() => to.store.pullFrom(from.store));
  const bareMs = await timeMs(() => pages.forEach(saveBare));
  if ((await to.notes.count()) !== count) throw new Error('The synchronisation lost rows');
  const name = `first sync of ${count.toLocaleString('en')} rows, both ends`;
  report({ name, oursMs, bareMs, per: [count, 'rows'] });
}

/** A store with that many changes, put in by one statement, and a device that has read them all. */
async function caughtUpWith(count: number) {
  const [full, reader] = [await SyncedStore.open(), await SyncedStore.open()];
  const { db, log } = full.sync.store;
  // Counts i from 1 up to the number asked for and writes one change for each. Padding with zeros
  // makes the ids sort as text in the order of i: 42 becomes 000000000000042 followed by ten
  // random hex digits, 25 characters in all. The parameters are bound in the order of the question
  // marks, first the count and then the table name.
  db.execSync(
    `WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < ?)
    INSERT INTO ChangeTrackingV2 SELECT printf('00%013d', i) || lower(hex(randomblob(5))), NULL, ?,
      printf('%025d', i), 'set', '/', '{}', i, i, NULL FROM n`,
    [count, NOTES],
  );
  // Must follow the insert, so that the checkpoint lies at the newest change. Without it the first
  // poll would fetch the whole log instead of finding nothing new.
  reader.sync.store.checkpoints.set(full.deviceId, log.latestAppliedAt());
  return {
    async poll() {
      for (let round = 0; round < 200; round++) await reader.pullFrom(full);
    },
    digest: () => full.sync.countChanges({ before: MAX_ID }),
    // Takes the characters from the 16th on, which are the random digits. Their maximum does not
    // follow from the order of the ids, so every matching row has to be read.
    scan: () =>
      db.getSync(
        'SELECT max(substr(changeId, 16)) FROM ChangeTrackingV2 WHERE tableName = ? AND supersededAt IS NULL',
        [NOTES],
      ),
  };
}

async function idlePollsAndDigests(): Promise<void> {
  const [small, large] = [await caughtUpWith(10_000), await caughtUpWith(500_000)];
  // The large store takes the place of ours and the small one that of the bare side. The ratio
  // thus shows how much a poll slows down when the log is fifty times as long.
  const polls = await race(large.poll, small.poll, 15);
  report({
    name: 'idle poll at 500,000 changes, against 10,000',
    ...polls,
    aim: 1.3,
    per: [200, 'polls'],
  });
  for (const [store, count] of [
    [small, 10_000],
    [large, 500_000],
  ] as const) {
    const name = `digest of ${count.toLocaleString('en')} changes, against a scan of their ids`;
    report({ name, ...(await race(store.digest, store.scan, 1)), per: [count, 'changes'] });
  }
}

/** Every row is edited twenty times, at intervals of three days. */
async function storeSizeAfterEdits(): Promise<void> {
  let now = Date.now();
  // The store reads this variable through the function, so raising it below moves the store's
  // clock without waiting.
  const store = await SyncedStore.open({ storeOptions: { now: () => now } });
  const notes = await store.table<Note>(notesMetaData());
  const rows = newNotes(2000);
  // Pass 0 writes the rows and passes 1 to 20 edit them, so the last edit falls on day 60. The
  // number in the title makes each pass a real change.
  for (let edit = 0; edit <= 20; edit++) {
    await notes.bulkSave(rows.map((row) => ({ ...row, title: `${edit} ${row.title}` })));
    // Runs after every pass, as old history would otherwise pile up and count towards the size.
    await store.sync.deleteOldHistoryIfDue();
    now += 3 * 24 * 3_600_000;
  }
  const bytes = (sql: string) => store.sync.store.db.getSync<{ bytes: number }>(sql)!.bytes;
  // Ours is the whole database, history and indexes included. The bare figure counts just the
  // pages of the notes table itself.
  reportSize({
    name: 'size of a store after 20 edits of each row',
    oursBytes: bytes(
      'SELECT page_count * page_size AS bytes FROM pragma_page_count, pragma_page_size',
    ),
    bareBytes: bytes(`SELECT sum(pgsize) AS bytes FROM dbstat WHERE name = '${NOTES}'`),
    aim: 40,
  });
}

// One after the other, so that no measurement competes with another for the processor or the disk.
await trackedSaves();
await firstSynchronisation(100_000);
await idlePollsAndDigests();
await storeSizeAfterEdits();
