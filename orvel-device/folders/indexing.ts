import type {
  FolderEntry,
  FolderIndexResult,
} from '../../sdk/contracts/system/local-folders-shape';
import type { LocalFolderGrant } from '../../sdk/data/packages/local-folders';
import { errorMessage } from '../../sdk/util/errors';
import type { BlockIndex, IndexedFile } from './block-index';
import { BlockCutter } from './blocks';
import type { JobControl } from './jobs';
import { type FileStamp, inFolder, isSameStamp, type OpenFolder, stampOf } from './open-folder';
import { type WalkStep, walk } from './reading';
import { failureAt, isAtOrUnder, isMissing, pathToNames } from './relative-path';

/** The blocks that are recorded in one commit. One for each file would cost more than hashing a small one. */
const BLOCKS_PER_COMMIT = 256;
/** How often a file is hashed that changes meanwhile: its blocks would be those of a state that it never had. */
const TRIES_PER_FILE = 3;

/** One run that brings the index of a file or a folder up to date. */
export class Indexing {
  readonly #grant: LocalFolderGrant;
  readonly #index: BlockIndex;
  readonly #job: JobControl;
  readonly #cutter = new BlockCutter();
  readonly #result: FolderIndexResult = { files: 0, rehashed: 0, skipped: 0, removed: 0 };
  readonly #failures: { relPath: string; error: unknown }[] = [];
  /** The indexed files that this run has yet to meet. Whatever is left at the end has gone from the disk. */
  #unseenByPath = new Map<string, FileStamp>();
  /** The paths indexed in this run. Two names that differ only in how their accents are composed would share a row. */
  readonly #seenPaths = new Set<string>();
  readonly #unrecorded: IndexedFile[] = [];
  #unrecordedBlocks = 0;

  constructor(grant: LocalFolderGrant, index: BlockIndex, job: JobControl) {
    this.#grant = grant;
    this.#index = index;
    this.#job = job;
  }

  /** Indexes a file or folder. An entry that cannot be read fails the run, once all others have been indexed. */
  async run(relPath: string): Promise<FolderIndexResult> {
    const { grantId } = this.#grant;
    try {
      await this.#indexPath(pathToNames(relPath));
    } finally {
      await this.#record(); // also when cancelled: the next run need not hash these again
    }
    const gone = [...this.#unseenByPath.keys()].filter(
      (path) => !this.#failures.some((failure) => isAtOrUnder(path, failure.relPath.normalize())),
    );
    await this.#index.forget(grantId, gone);
    const [failure, ...others] = this.#failures;
    if (!failure) return { ...this.#result, removed: gone.length };
    const more = others.length > 0 ? ` (and ${others.length} more)` : '';
    throw new Error(
      `Could not index ${errorMessage(failureAt(failure.relPath, failure.error))}${more}`,
    );
  }

  async #indexPath(names: string[]): Promise<void> {
    const { grantId } = this.#grant;
    const name = names.at(-1);
    // A root that is missing is a disk that was taken out, and says nothing of its files.
    await inFolder(this.#grant, [], async (root) => {
      if (name === undefined) await this.#indexFolder(root);
    });
    if (name === undefined) return;
    try {
      await inFolder(this.#grant, names.slice(0, -1), (parent) => this.#indexEntry(parent, name));
    } catch (error) {
      if (!isMissing(error)) throw error;
      this.#unseenByPath = await this.#index.stampsUnder(grantId, names.join('/'));
    }
  }

  async #indexEntry(parent: OpenFolder, givenName: string): Promise<void> {
    const name = await parent.spell(givenName);
    const entry = await parent.describe(name);
    if (entry?.kind === 'dir') {
      const folder = await parent.enter(name);
      return this.#indexFolder(folder).finally(() => folder.close());
    }
    this.#unseenByPath = await this.#index.stampsUnder(this.#grant.grantId, parent.relPathOf(name));
    if (entry) await this.#indexFiles({ folder: parent, entries: [entry] });
  }

  async #indexFolder(folder: OpenFolder): Promise<void> {
    this.#unseenByPath = await this.#index.stampsUnder(this.#grant.grantId, folder.relPath);
    const onUnreadable = (relPath: string, error: unknown) =>
      this.#failures.push({ relPath, error });
    for await (const step of walk(folder, { isRecursive: true, onUnreadable })) {
      await this.#indexFiles(step);
    }
  }

  async #indexFiles({ folder, entries }: WalkStep): Promise<void> {
    const files = entries.filter(({ kind }) => kind === 'file');
    this.#job.signal.throwIfAborted();
    this.#job.addProgress({ total: files.length });
    for (const file of files) {
      try {
        await this.#indexFile(folder, file);
      } catch (error) {
        this.#job.signal.throwIfAborted();
        if (!isMissing(error)) this.#failures.push({ relPath: file.relPath, error });
      }
      this.#job.addProgress({ done: 1 });
      if (this.#unrecordedBlocks >= BLOCKS_PER_COMMIT) await this.#record();
    }
  }

  async #indexFile(folder: OpenFolder, entry: FolderEntry): Promise<void> {
    const indexedPath = entry.relPath.normalize();
    if (this.#seenPaths.has(indexedPath)) {
      throw new Error(`"${entry.relPath}": another file has the same name, spelled in other codes`);
    }
    this.#seenPaths.add(indexedPath);
    const known = this.#unseenByPath.get(indexedPath);
    const hashed = known && isSameStamp(known, entry) ? undefined : await this.#hash(folder, entry);
    this.#unseenByPath.delete(indexedPath);
    this.#result.files++;
    this.#result[hashed ? 'rehashed' : 'skipped']++;
    if (!hashed) return;
    this.#unrecorded.push(hashed);
    this.#unrecordedBlocks += Math.max(hashed.blocks.length, 1);
  }

  /** The file's blocks. Answers nothing for a file that keeps changing: its row stays as it is until the next run. */
  async #hash(
    folder: OpenFolder,
    { name, relPath }: FolderEntry,
  ): Promise<IndexedFile | undefined> {
    for (let tries = 0; tries < TRIES_PER_FILE; tries++) {
      const { handle, stamp } = await folder.openFile(name);
      try {
        const blocks = await this.#cutter.cut(handle, this.#job.signal);
        const stampAfter = stampOf(await handle.stat({ bigint: true }));
        if (isSameStamp(stamp, stampAfter)) return { relPath, ...stamp, blocks };
      } finally {
        await handle.close();
      }
    }
    return undefined;
  }

  #record(): Promise<void> {
    this.#unrecordedBlocks = 0;
    return this.#index.record(this.#grant.grantId, this.#unrecorded.splice(0));
  }
}
