// A device that saves bulks, or takes them from another store, until it is killed.
import { idFromKey, newid } from '../../../sdk/util/ids';
import { serveCommands } from '../commands';
import { NOTES, notesMetaData } from '../notes-table';
import { SyncedStore } from '../synced-stores';

const BULK_SIZE = 10_000;

/**
 * One id serves as user, store and device, and it is derived from the name rather than drawn at
 * random.
 */
const open = (name: string) => {
  const id = idFromKey(name);
  return SyncedStore.open({ userId: id, storeId: id, deviceId: id });
};
/**
 * These top-level awaits mean that the program cannot be started with `isShippedBuild`.
 */
const [writer, reader] = [await open('writer'), await open('reader')];
const notes = await writer.table(notesMetaData());
await reader.table(notesMetaData());

/** The process kills itself at that statement, which no signal from outside could aim at. */
function dieAtStatement({ sync }: SyncedStore, statementNumber: number): void {
  const { db } = sync.store;
  const execSync = db.execSync.bind(db);
  let count = 0;
  db.execSync = (sql, params) => {
    // Counting starts at 1 when armed. With 3, two statements run and the process dies before the
    // third; with 0 no statement matches, so all run.
    if (++count === statementNumber) process.kill(process.pid, 'SIGKILL');
    return execSync(sql, params);
  };
}

/**
 * `matches` counts notes whose title equals that of their current change. A note stored without
 * its change therefore leaves `matches` below `rows`.
 */
async function audit(store: SyncedStore) {
  await store.dataContext.tableContainer.getTable(NOTES).count();
  return store.sync.store.db.getSync<
    Record<'rows' | 'changes' | 'matches', number> & { integrity: string }
  >(
    `SELECT (SELECT count(*) FROM ${NOTES}) AS rows,
      (SELECT count(*) FROM ChangeTrackingV2 WHERE tableName = '${NOTES}') AS changes,
      (SELECT count(*) FROM ${NOTES} CROSS JOIN ChangeTrackingV2 ON tableName = '${NOTES}'
        AND recordId = noteId AND supersededAt IS NULL AND value ->> 'title' = title) AS matches,
      (SELECT quick_check FROM pragma_quick_check) AS integrity`,
  )!;
}

/**
 * Already resolved, so `isSaved` answers at once when no bulk was begun.
 */
let saving: Promise<unknown> = Promise.resolve();

const commands = {
  /** Answers as the bulk begins; `isSaved` answers once it is committed. */
  startBulk(fatalStatement = 0) {
    dieAtStatement(writer, fatalStatement);
    const rows = Array.from({ length: BULK_SIZE }, () => ({ noteId: newid(), title: newid() }));
    // Deferred to a later turn, so the command can answer before the save occupies or kills the
    // process.
    saving = new Promise((resolve) => setImmediate(() => resolve(notes.bulkSave(rows))));
  },
  isSaved: () => saving.then(() => true),
  // Unlike `startBulk` this waits for the work, so with a fatal statement the caller's promise
  // rejects when the process ends.
  async pull(fatalStatement = 0) {
    dieAtStatement(reader, fatalStatement);
    await reader.pullFrom(writer);
  },
  auditWriter: () => audit(writer),
  auditReader: () => audit(reader),
  digests: async () => [await writer.digest(), await reader.digest()],
};

export type BulkWriter = typeof commands;
serveCommands(commands);
