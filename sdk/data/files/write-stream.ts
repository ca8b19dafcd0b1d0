import { hashBytes } from '../../crypto/hashes';
import { bytesToText } from '../../crypto/utf8';
import { KeyedQueue } from '../../util/keyed-queue';
import { getChunkStore } from './chunk-registry';
import type { UnfinishedFile } from './chunk-store';
import { fileDataToBytes, fileHashOf } from './file-hash';
import { type FileRow, fileIdFor } from './file-row';
import { assertFileSizeFits, FILE_CHUNK_SIZE } from './limits';

export interface FileMetadata {
  name: string;
  mimeType?: string;
  /** Whether the file stays also when nothing references it. It does unless this is false. */
  keep?: boolean;
}

interface FileRecordSink {
  saveFileRecord(row: FileRow): Promise<FileRow>;
}

/** Saves a file a chunk at a time. Writes count in the order of their calls, awaited or not. */
export class FileWriteStream {
  readonly #metadata: FileMetadata;
  readonly #files: FileRecordSink;
  readonly #storing = new KeyedQueue<this>();
  #state: 'open' | 'finalizing' | 'finalized' | 'aborted' = 'open';
  #bytesWritten = 0;
  #chunkHashes: string[] = [];
  /** Complete chunks. One that the store refused stays at the front, for the next try. */
  #unstoredChunks: Uint8Array[] = [];
  /** Filled in place: joining a buffer anew at each small write would be quadratic. */
  #unfinishedChunk: Uint8Array | undefined;
  #stored: UnfinishedFile | undefined;

  constructor(metadata: FileMetadata, files: FileRecordSink) {
    this.#metadata = { ...metadata };
    this.#files = files;
  }

  /** The caller may reuse the memory at once. */
  async write(bytes: Uint8Array): Promise<void> {
    if (this.isAborted()) throw new Error('Cannot write to aborted stream');
    if (this.#state !== 'open') throw new Error('Cannot write to finalized stream');
    assertFileSizeFits(this.#bytesWritten + bytes.length);
    this.#append(bytes);
    if (this.#unstoredChunks.length > 0) await this.#storeCompleteChunks();
  }

  /** Saves the file's row. After a failure the stream is open again, with all that was written. */
  async finalize(): Promise<FileRow> {
    if (this.isAborted()) throw new Error('Cannot finalize aborted stream');
    if (this.#state !== 'open') throw new Error('Stream already finalized');
    this.#state = 'finalizing';
    try {
      await this.#storeCompleteChunks();
      const chunkHashes = [...this.#chunkHashes];
      const lastChunk = this.#unfinishedChunk?.subarray(0, this.#bytesWritten % FILE_CHUNK_SIZE);
      if (lastChunk) chunkHashes.push(await this.#storeChunk(lastChunk));
      const saved = await this.#files.saveFileRecord(this.#buildRow(chunkHashes));
      this.#chunkHashes = chunkHashes;
      this.#unfinishedChunk = undefined;
      this.#state = 'finalized';
      await this.#stored?.end(true);
      return saved;
    } catch (error) {
      this.#state = 'open';
      throw error;
    }
  }

  /** Ends the save. Of the chunks that are stored already, those stay that other files share. */
  async abort(): Promise<void> {
    if (this.isAborted()) return;
    if (this.#state !== 'open') throw new Error('Cannot abort finalized stream');
    this.#state = 'aborted';
    this.#chunkHashes = [];
    this.#unstoredChunks = [];
    this.#unfinishedChunk = undefined;
    await this.#storing.idle();
    await this.#stored?.end(false);
  }

  getBytesWritten(): number {
    return this.#bytesWritten;
  }

  getChunkCount(): number {
    return this.#chunkHashes.length;
  }

  isFinalized(): boolean {
    return this.#state === 'finalized';
  }

  isAborted(): boolean {
    return this.#state === 'aborted';
  }

  #append(bytes: Uint8Array): void {
    for (let offset = 0; offset < bytes.length; ) {
      const filled = this.#bytesWritten % FILE_CHUNK_SIZE;
      const piece = bytes.subarray(offset, offset + FILE_CHUNK_SIZE - filled);
      this.#unfinishedChunk ??= new Uint8Array(FILE_CHUNK_SIZE);
      this.#unfinishedChunk.set(piece, filled);
      this.#bytesWritten += piece.length;
      offset += piece.length;
      if (filled + piece.length < FILE_CHUNK_SIZE) return;
      this.#unstoredChunks.push(this.#unfinishedChunk);
      this.#unfinishedChunk = undefined;
    }
  }

  #storeCompleteChunks(): Promise<void> {
    return this.#storing.run(this, async () => {
      while (this.#unstoredChunks[0]) {
        const hash = await this.#storeChunk(this.#unstoredChunks[0]);
        if (this.isAborted()) return;
        this.#unstoredChunks.shift();
        this.#chunkHashes.push(hash);
      }
    });
  }

  async #storeChunk(chunk: Uint8Array): Promise<string> {
    const hash = hashBytes(chunk);
    const store = await getChunkStore();
    this.#stored ??= store.startFile?.();
    await (this.#stored ?? store).put(hash, chunk);
    return hash;
  }

  #buildRow(chunkHashes: string[]): FileRow {
    const { name, mimeType, keep } = this.#metadata;
    const content = {
      name: cleanText(name),
      fileSize: this.#bytesWritten,
      fileHash: fileHashOf(chunkHashes),
      mimeType: cleanText(mimeType ?? ''),
      chunkHashes,
      keep: keep ?? true,
    };
    return { fileId: fileIdFor(content), ...content };
  }
}

/** The text as every store and link gives it back; the id is derived from it, and must still fit. */
function cleanText(text: string): string {
  const [beforeNul = ''] = bytesToText(fileDataToBytes(text)).split('\0', 1);
  return beforeNul.replace(/^\uFEFF+/, '');
}
