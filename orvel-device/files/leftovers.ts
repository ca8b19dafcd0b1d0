import type { UnfinishedFile } from '../../sdk/data/files/chunk-store';
import { type ChunkDatabase, IN_LIST } from './chunk-database';
import type { HostChunkStorage } from './host-chunk-storage';

/**
 * Notes the chunks that may have lost their last file row, or never get one. Nothing else leads to them: without a note,
 * they would fill the disk for good. Chunks without one stay, since the store that lists them may only be lost for now.
 */
export class Leftovers {
  /** Called when a save has ended without a row. */
  onAbandoned = () => {};
  readonly #database: ChunkDatabase;
  readonly #unfinished = new Set<ReadonlySet<string>>();

  constructor(database: ChunkDatabase) {
    this.#database = database;
  }

  /** Begins a save. Each chunk that it brings is noted along with its bytes, so that a kill leaves both or none. */
  startFile(storage: HostChunkStorage): UnfinishedFile {
    const hashes = new Set<string>();
    this.#unfinished.add(hashes);
    return {
      put: (hash, bytes) => {
        hashes.add(hash);
        return storage.put(hash, bytes, true);
      },
      end: async (isSaved) => {
        this.#unfinished.delete(hashes);
        if (!isSaved) this.onAbandoned();
        // On a full disk this fails, and leaves it to the next look through the stores.
        else await this.forget([...hashes]).catch(() => {});
      },
    };
  }

  /** Whether a file that is being saved has the chunk. */
  isInUse(hash: string): boolean {
    return [...this.#unfinished].some((hashes) => hashes.has(hash));
  }

  /** Notes chunks as free to go from that time on, unless a row lists them by then. */
  async note(hashes: readonly string[], dueAt: number): Promise<void> {
    (await this.#database.open()).run(
      `INSERT INTO LeftoverChunks SELECT hash, ? FROM Chunks WHERE hash ${IN_LIST}
        ON CONFLICT DO UPDATE SET dueAt = max(dueAt, excluded.dueAt)`,
      [dueAt, JSON.stringify(hashes)],
    );
  }

  async forget(hashes: readonly string[]): Promise<void> {
    (await this.#database.open()).run(`DELETE FROM LeftoverChunks WHERE hash ${IN_LIST}`, [
      JSON.stringify(hashes),
    ]);
  }

  /** The latest come first: that cuts off the end of the file, and no other chunk has to move into their place. */
  async dueBy(time: number): Promise<string[]> {
    const rows = (await this.#database.open()).all<{ hash: string }>(
      `SELECT hash FROM LeftoverChunks JOIN ChunkContents USING (hash) WHERE dueAt <= ?
        ORDER BY ChunkContents.rowid DESC`,
      [time],
    );
    return rows.map(({ hash }) => hash);
  }
}
