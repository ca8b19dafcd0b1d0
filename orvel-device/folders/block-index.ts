import type { DataContext } from '../../sdk/context/data-context';
import {
  type LocalFolderBlock,
  type LocalFolderBlockRow,
  LocalFolderBlocks,
  type LocalFolderFile,
  LocalFolderFiles,
  type LocalFolderGrant,
} from '../../sdk/data/packages/local-folders';
import type { SqlDatabase } from '../../sdk/orm/types';
import { batchesOf } from '../../sdk/util/batches';
import { newid } from '../../sdk/util/ids';
import { KeyedQueue } from '../../sdk/util/keyed-queue';
import { nextTurn } from '../../sdk/util/timers';
import { blockHashOf } from './blocks';
import type { FileStamp } from './open-folder';
import { readFileRange } from './reading';

export type IndexedFile = FileStamp & { relPath: string; blocks: LocalFolderBlock[] };

/** The driver blocks, and a grant may hold millions of rows. */
const ROWS_AT_ONCE = 500;
/** The places of one block that are read at most: a block of zeros can lie in thousands, all of them outdated. */
const PLACES_TRIED = 16;
const IN_LIST = 'IN (SELECT value FROM json_each(?))';

/**
 * Records the blocks of each granted file, and where each of them lies. A file's row is removed
 * first and written last, so a crash at worst has the file hashed again. Paths are kept in normal
 * form C.
 */
export class BlockIndex {
  readonly #personal: DataContext;
  readonly #db: SqlDatabase;
  readonly #turns = new KeyedQueue<this>();
  #hasTables = false;

  constructor(personal: DataContext, db: SqlDatabase) {
    this.#personal = personal;
    this.#db = db;
  }

  fileAt(grantId: string, relPath: string): Promise<LocalFolderFile | undefined> {
    return this.#inTurn(async () => {
      const row = await this.#db.get<{ fileIndexId: string }>(
        'SELECT fileIndexId FROM LocalFolderFiles WHERE grantId = ? AND relPath = ?',
        [grantId, relPath.normalize()],
      );
      return row && LocalFolderFiles(this.#personal).get(row.fileIndexId);
    });
  }

  /** The stamps of the indexed files at or under a path, by their path. */
  async stampsUnder(grantId: string, givenPath: string): Promise<Map<string, FileStamp>> {
    const path = givenPath.normalize();
    const select = 'SELECT relPath, size, mtimeMs, inode FROM LocalFolderFiles WHERE grantId = ?';
    const read = (condition: string, ...params: string[]) =>
      this.#inTurn(() =>
        this.#db.all<FileStamp & { relPath: string }>(
          `${select} AND ${condition} ORDER BY relPath LIMIT ${ROWS_AT_ONCE}`,
          [grantId, ...params],
        ),
      );
    const stampsByPath = new Map(
      (await read('relPath = ?', path)).map((row) => [row.relPath, row]),
    );
    // "0" follows "/", so the range holds exactly what begins with the folder's path and a slash.
    let after = path && `${path}/`;
    for (;;) {
      const page = await (path
        ? read('relPath > ? AND relPath < ?', after, `${path}0`)
        : read('relPath > ?', after));
      for (const row of page) stampsByPath.set(row.relPath, row);
      if (page.length < ROWS_AT_ONCE) return stampsByPath;
      after = page.at(-1)!.relPath;
      await nextTurn();
    }
  }

  record(grantId: string, given: readonly IndexedFile[]): Promise<void> {
    const filesByPath = new Map(given.map((file) => [file.relPath.normalize(), file]));
    const files = [...filesByPath].map(([relPath, { size, mtimeMs, inode, blocks }]) => {
      return { fileIndexId: newid(), grantId, relPath, size, mtimeMs, inode, blocks };
    });
    return this.#inTurn(async () => {
      if (files.length === 0) return;
      await this.#delete(grantId, [...filesByPath.keys()]);
      for (const rows of batchesOf(files.flatMap(blockRowsOf), ROWS_AT_ONCE)) {
        await LocalFolderBlocks(this.#personal).bulkSave(rows);
        await nextTurn();
      }
      await LocalFolderFiles(this.#personal).bulkSave(files);
    });
  }

  async forget(grantId: string, indexedPaths: readonly string[]): Promise<void> {
    for (const batch of batchesOf(indexedPaths, ROWS_AT_ONCE)) {
      await this.#inTurn(() => this.#delete(grantId, batch));
      await nextTurn();
    }
  }

  async forgetUnder(grantId: string, relPath: string): Promise<void> {
    await this.forget(grantId, [...(await this.stampsUnder(grantId, relPath)).keys()]);
  }

  /** Follows a file or folder to its new path, so that nothing needs hashing again. */
  async move(grantId: string, from: string, to: string): Promise<void> {
    const [oldPath, newPath] = [from.normalize(), to.normalize()];
    if (oldPath === newPath) return;
    await this.forgetUnder(grantId, newPath);
    const movedPaths = [...(await this.stampsUnder(grantId, oldPath)).keys()];
    for (const batch of batchesOf(movedPaths, ROWS_AT_ONCE)) {
      await this.#inTurn(async () => {
        for (const table of ['LocalFolderBlocks', 'LocalFolderFiles']) {
          await this.#db.exec(
            `UPDATE OR REPLACE ${table} SET relPath = ? || substr(relPath, length(?) + 1)
              WHERE grantId = ? AND relPath ${IN_LIST}`,
            [newPath, oldPath, grantId, JSON.stringify(batch)],
          );
        }
      });
      await nextTurn();
    }
  }

  /** Which of the hashes the index lists in one of the grants. */
  listedAmong(grants: readonly LocalFolderGrant[], hashes: readonly string[]): Promise<string[]> {
    return this.#inTurn(async () => {
      const rows = await this.#db.all<{ hash: string }>(
        `SELECT wanted.value AS hash FROM json_each(?) AS wanted WHERE EXISTS
          (SELECT 1 FROM LocalFolderBlocks WHERE blockHash = wanted.value AND +grantId ${IN_LIST})`,
        [JSON.stringify(hashes), idsOf(grants)],
      );
      return rows.map(({ hash }) => hash);
    });
  }

  /** The index may be out of date, so only bytes that still have the hash are answered. */
  async readBlock(grants: readonly LocalFolderGrant[], hash: string): Promise<Buffer | undefined> {
    const places = await this.#inTurn(() =>
      // The plus keeps SQLite on the index of hashes; that of the grant would be a scan.
      this.#db.all<LocalFolderBlockRow>(
        `SELECT * FROM LocalFolderBlocks WHERE blockHash = ? AND +grantId ${IN_LIST}
          LIMIT ${PLACES_TRIED}`,
        [hash, idsOf(grants)],
      ),
    );
    for (const { grantId, relPath, offset, length } of places) {
      const grant = grants.find((one) => one.grantId === grantId)!;
      const bytes = await readFileRange(grant, relPath, offset, length).catch(() => {});
      if (bytes && blockHashOf(bytes) === hash) return bytes;
    }
    return undefined;
  }

  async #delete(grantId: string, indexedPaths: readonly string[]): Promise<void> {
    for (const table of ['LocalFolderFiles', 'LocalFolderBlocks']) {
      await this.#db.exec(`DELETE FROM ${table} WHERE grantId = ? AND relPath ${IN_LIST}`, [
        grantId,
        JSON.stringify(indexedPaths),
      ]);
    }
  }

  #inTurn<Result>(work: () => Promise<Result>): Promise<Result> {
    return this.#turns.run(this, async () => {
      if (!this.#hasTables) {
        // A table is made on its first use, and the statements here go past it.
        await LocalFolderFiles(this.#personal).list({}, { pageSize: 1 });
        await LocalFolderBlocks(this.#personal).list({}, { pageSize: 1 });
        this.#hasTables = true;
      }
      return work();
    });
  }
}

function blockRowsOf({
  grantId,
  relPath,
  mtimeMs,
  blocks,
}: LocalFolderFile): LocalFolderBlockRow[] {
  let end = 0;
  return blocks.map(({ hash: blockHash, size: length }) => {
    const offset = end;
    end += length;
    return { blockRowId: newid(), blockHash, grantId, relPath, offset, length, mtimeMs };
  });
}

function idsOf(grants: readonly LocalFolderGrant[]): string {
  return JSON.stringify(grants.map(({ grantId }) => grantId));
}
