// A table with its whole chain against the same statements on the bare driver, with the same
// cipher and durability. The table is local-only: tracked saves have a bench of their own.
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { schemaToFields, z, zodPeerId } from '../sdk/orm/schema/field-schemas';
import { TableStatements } from '../sdk/orm/sql/statements';
import type { ITableMetaData } from '../sdk/orm/types';
import { newid } from '../sdk/util/ids';
import { openForWriting } from '../server/database/encrypted-file';
import { TEST_DB_SECRET } from '../test/support/database';
import { scratchFolder } from '../test/support/scratch';
import { openTestUser } from '../test/support/user-context';
import { race, report } from './measure';

const STORED_ROWS = 200_000;
const BULK_SIZE = 1000;
const PAGE_SIZE = 100;
/** Many, because a checkpoint of the log falls into some rounds and not into others. */
const ROUNDS = 25;

const noteSchema = z.object({
  noteId: zodPeerId,
  title: z.string(),
  body: z.string(),
  isDone: z.boolean(),
  createdAt: z.number(),
  dueAt: z.date().optional(),
});
type Note = z.infer<typeof noteSchema>;

/**
 * Both stores are built from this one description, so their columns and the index on createdAt
 * agree.
 */
const metaData: ITableMetaData = {
  name: 'Notes',
  primaryKeyName: 'noteId',
  fields: schemaToFields(noteSchema),
  indexes: [{ fields: ['createdAt'] }],
  localOnly: true,
};

const user = await openTestUser();
const table = user.userContext.userDataContext.tableContainer.getTable(metaData, noteSchema);
const bare = openBareStore();
/**
 * Numbers the notes across the whole bench. It also becomes createdAt, so no two notes share that
 * value and sorting by it is unambiguous.
 */
let noteCount = 0;

// 200 rounds of 1,000. Both stores get the very same notes, ids included, which is what lets
// measurePages compare where the two ended.
while (noteCount < STORED_ROWS) {
  const notes = newNotes(BULK_SIZE);
  bare.saveAll(notes);
  await table.bulkSave(notes);
}
await measurePages();
await measureSaves('Saves one by one', 500, (notes) => saveOneByOne(notes), bare.saveOneByOne);
await measureSaves('Saves in bulk', BULK_SIZE, (notes) => table.bulkSave(notes), bare.saveAll, 2);
// Every note made must have been saved: 200,000, then 26 batches of 500 and 26 of 1,000, which
// makes 239,000. A batch that was prepared but never used would fail here.
assert.equal(await table.count(), noteCount);
bare.close();
user.close();

async function measurePages(): Promise<void> {
  const pageCount = 100;
  // Each round begins at another row, or our texts would all be compiled already.
  const starts = bare.page({ noteId: '', createdAt: STORED_ROWS / 2 });
  // The length of each list is also the number of the round: a run starts at the row with that
  // index and then adds the id it ended on.
  const ourEnds: unknown[] = [];
  const bareEnds: unknown[] = [];
  const timing = await race(
    async () => {
      const cursor = table.cursor({}, { sortBy: ['-createdAt'], skipPast: starts[ourEnds.length] });
      // 100 pages of 100 rows are 10,000 steps, so the cursor rests on the 10,000th row after the
      // start, the same row that ends the last bare page.
      for (let row = 0; row < pageCount * PAGE_SIZE; row++) await cursor.next();
      ourEnds.push(cursor.value?.noteId);
    },
    () => {
      let last = starts[bareEnds.length]!;
      // The last row of a page is the position after which the next one begins. A page must never
      // be empty here, and starting near row 100,000 leaves ample rows below.
      for (let page = 0; page < pageCount; page++) last = bare.page(last).at(-1)!;
      bareEnds.push(last.noteId);
    },
    ROUNDS,
  );
  // Equal lists show that both sides read equally far from the same starts, in the same order.
  assert.deepEqual(ourEnds, bareEnds);
  const name = 'Pages newest first in the middle of 200,000 rows';
  report({ name, ...timing, aim: 1.5, per: [pageCount, 'pages'] });
}

async function measureSaves(
  name: string,
  size: number,
  save: (notes: Note[]) => Promise<unknown>,
  saveBare: (notes: Note[]) => void,
  aim?: number,
): Promise<void> {
  // The notes are made before the clock runs. There is one batch more than ROUNDS, and a call
  // beyond that would receive undefined.
  const batches = Array.from({ length: ROUNDS + 1 }, () => newNotes(size));
  // Two separate iterators over one array, so both sides save the same notes in the same order
  // without using up each other's batches.
  const [ours, theirs] = [batches.values(), batches.values()];
  const timing = await race(
    () => save(ours.next().value!),
    () => saveBare(theirs.next().value!),
    ROUNDS,
  );
  report({ name, ...timing, aim, per: [size, 'rows'] });
}

async function saveOneByOne(notes: Note[]): Promise<void> {
  for (const note of notes) await table.save(note);
}

/**
 * Raises noteCount only in the last property, so the other properties see the same number. Note 6
 * is done, has a due date and gets createdAt 6; note 7 is not done and has no dueAt key, since
 * spreading false adds nothing.
 */
function newNotes(count: number): Note[] {
  return Array.from({ length: count }, () => ({
    noteId: newid(),
    title: `Note ${noteCount}`,
    body: 'Some words that a person might write down. '.repeat(3),
    isDone: noteCount % 3 === 0,
    ...(noteCount % 2 === 0 && { dueAt: new Date() }),
    createdAt: noteCount++,
  }));
}

function openBareStore() {
  type Position = Pick<Note, 'noteId' | 'createdAt'>;
  const sqlite = openForWriting(join(scratchFolder(), 'bare.sqlite'), TEST_DB_SECRET);
  const statements = new TableStatements(metaData);
  sqlite.exec(statements.create).exec(statements.createIndex(metaData.indexes![0]!));
  const exists = sqlite.prepare(statements.exists);
  const insert = sqlite.prepare(statements.insert);
  // The condition repeats the sort order: older rows come next, and among rows of equal age those
  // with a greater id. Changing one without the other would skip or repeat rows between pages.
  const page = sqlite.prepare<Position, Position>(
    `SELECT * FROM Notes
     WHERE createdAt < $createdAt OR (createdAt = $createdAt AND noteId > $noteId)
     ORDER BY createdAt DESC, noteId LIMIT ${PAGE_SIZE}`,
  );
  const saveOneByOne = (notes: Note[]) => {
    for (const { noteId, title, body, isDone, createdAt, dueAt } of notes) {
      // Looks for the id before inserting. When this throws within saveAll the transaction undoes
      // the whole batch, while in a plain saveOneByOne the earlier rows stay.
      if (exists.get(noteId)) throw new Error('Every note of the bench is new');
      // The values are bound by position and must follow the field order of the schema. SQLite has
      // no booleans or dates, so they go in as 0 or 1 and as ISO text, and a missing date as null.
      insert.run(noteId, title, body, Number(isDone), createdAt, dueAt?.toISOString() ?? null);
    }
  };
  return {
    saveOneByOne,
    saveAll: sqlite.transaction(saveOneByOne),
    // Whole rows may be passed in, as measurePages does; just the two position fields are bound.
    page: ({ noteId, createdAt }: Position) => page.all({ noteId, createdAt }),
    close: () => sqlite.close(),
  };
}
