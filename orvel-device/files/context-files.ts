/*
 * Saves and reads the files of one data context, whole in a single call or, for larger ones, piece
 * by piece. A save in pieces is a session that holds an open write stream: it is started, gets its
 * pieces in order, and is finished or cancelled. Each step has to name the saver that began it. A
 * session leaves the map before its stream is finalized or aborted, so no later call can reach a
 * stream that is closing. Files are saved with `keep: false`, which leaves them to the collector
 * unless something refers to them.
 */
import type { DataContext } from '../../sdk/context/data-context';
import { packageChunkReader } from '../../sdk/data/files/file-chunks';
import type { FileRow } from '../../sdk/data/files/file-row';
import { Files } from '../../sdk/data/files/files-table';
import { FILE_FETCH_WINDOW } from '../../sdk/data/files/limits';
import type { FileWriteStream } from '../../sdk/data/files/write-stream';
import {
  FILES_MAX_CALL_BYTES,
  type FileContents,
  type FileDescription,
  type FileRange,
  type SavedFile,
} from '../../sdk/define/whole-file';
import { newid } from '../../sdk/util/ids';
import { unrefTimer } from '../../sdk/util/timers';
import { assertByteCount } from './byte-count';

/** The package that began a save, or nothing for the user. Nobody else may go on with it. */
type Saver = string | undefined;

interface SaveSession {
  readonly saver: Saver;
  readonly stream: FileWriteStream;
  readonly idleTimer: NodeJS.Timeout;
}

/** When a save in pieces ends that got no more. It holds up to a chunk in memory, and its caller may be gone. */
export const SAVE_IDLE_LIMIT_MS = 10 * 60_000;
export const MAX_OPEN_SAVES = 64;

/** One data context's files, for callers outside the host. What no row refers to any more is collected in time. */
export class ContextFiles {
  readonly #dataContext: DataContext;
  readonly #sessionsById = new Map<string, SaveSession>();

  constructor(dataContext: DataContext) {
    this.#dataContext = dataContext;
  }

  async save({
    name,
    mimeType,
    bytes,
  }: FileDescription & { bytes: Uint8Array }): Promise<SavedFile> {
    assertFitsOneCall(bytes);
    return summaryOf(
      await Files(this.#dataContext).saveFile({ name, mimeType, keep: false }, bytes),
    );
  }

  /**
   * Returns at most `FILES_MAX_CALL_BYTES`, even if more is asked for. A caller sees from
   * `fileSize` whether there is more, and goes on with a higher offset. When a package reads, its
   * chunks come through a reader made for packages.
   */
  async read(
    { fileId, offset = 0, length = FILES_MAX_CALL_BYTES }: FileRange,
    readerPackageId?: string,
  ): Promise<FileContents> {
    assertByteCount('offset', offset);
    assertByteCount('length', length);
    const stream = await Files(this.#dataContext).openReadStream(
      fileId,
      FILE_FETCH_WINDOW,
      false,
      readerPackageId ? packageChunkReader(this.#dataContext.dataContextId) : undefined,
    );
    if (!stream) throw new Error(`File ${fileId} not found`);
    const bytes = await stream.readRange(offset, Math.min(length, FILES_MAX_CALL_BYTES));
    const { fileSize, name, mimeType } = stream.getMetadata();
    return { bytes, fileSize, name, ...(mimeType && { mimeType }) };
  }

  /** Answers the session's id. */
  startSave({ name, mimeType }: FileDescription, saver: Saver): string {
    // The limit holds for each saver by itself, so a package with 64 open saves gets an error for
    // the next one while others can still begin theirs.
    const open = [...this.#sessionsById.values()].filter((session) => session.saver === saver);
    if (open.length >= MAX_OPEN_SAVES) {
      throw new Error(`At most ${MAX_OPEN_SAVES} files can be saved in pieces at a time`);
    }
    const sessionId = newid();
    this.#sessionsById.set(sessionId, {
      saver,
      stream: Files(this.#dataContext).createWriteStream({ name, mimeType, keep: false }),
      idleTimer: unrefTimer(
        setTimeout(() => void this.cancelSave(sessionId, saver), SAVE_IDLE_LIMIT_MS),
      ),
    });
    return sessionId;
  }

  /** Answers the bytes saved so far. A failure ends the session: the file would lack this piece. */
  async appendSave(sessionId: string, bytes: Uint8Array, saver: Saver): Promise<number> {
    const { stream, idleTimer } = this.#require(sessionId, saver);
    // Starts the idle time afresh, so a long save may go on as long as its pieces keep coming.
    idleTimer.refresh();
    try {
      // Inside the `try`, so a piece that is too large ends the session just as a failed write
      // does.
      assertFitsOneCall(bytes);
      await stream.write(bytes);
      return stream.getBytesWritten();
    } catch (error) {
      await this.cancelSave(sessionId, saver);
      throw error;
    }
  }

  async finishSave(sessionId: string, saver: Saver): Promise<SavedFile> {
    const { stream } = this.#require(sessionId, saver);
    // Comes before `finalize`, so that the idle timer cannot abort the stream halfway and a second
    // call finds no session.
    this.#end(sessionId);
    try {
      return summaryOf(await stream.finalize());
    } catch (error) {
      // Called on the stream itself, since `cancelSave` would no longer find the session.
      await stream.abort();
      throw error;
    }
  }

  /** False when there was no such session any more. */
  async cancelSave(sessionId: string, saver: Saver): Promise<boolean> {
    const session = this.#find(sessionId, saver);
    if (!session) return false;
    this.#end(sessionId);
    await session.stream.abort();
    return true;
  }

  #require(sessionId: string, saver: Saver): SaveSession {
    const session = this.#find(sessionId, saver);
    if (!session) throw new Error(`Save session ${sessionId} has ended, or never began`);
    return session;
  }

  /**
   * A session of another saver looks the same as one that does not exist, so the error gives
   * nothing away about it.
   */
  #find(sessionId: string, saver: Saver): SaveSession | undefined {
    const session = this.#sessionsById.get(sessionId);
    return session?.saver === saver ? session : undefined;
  }

  /**
   * Does no harm for an id that is unknown, as clearing an undefined timer has no effect.
   */
  #end(sessionId: string): void {
    clearTimeout(this.#sessionsById.get(sessionId)?.idleTimer);
    this.#sessionsById.delete(sessionId);
  }
}

function assertFitsOneCall(bytes: Uint8Array): void {
  // The type alone does not bind callers from outside, so it is checked at run time. A Node
  // `Buffer` passes, being a subclass.
  if (!(bytes instanceof Uint8Array)) throw new Error('System Files: bytes must be a Uint8Array');
  if (bytes.length <= FILES_MAX_CALL_BYTES) return;
  throw new Error(
    `System Files: one call can carry at most ${FILES_MAX_CALL_BYTES} bytes; save the file in pieces`,
  );
}

function summaryOf({ fileId, name, fileSize, fileHash, mimeType }: FileRow): SavedFile {
  return { fileId, name, fileSize, fileHash, ...(mimeType && { mimeType }) };
}
