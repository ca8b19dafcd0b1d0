import type { DataContext } from '../../context/data-context';
import { Table } from '../../orm/table/table';
import type { SaveOptions } from '../../orm/types';
import { ASKED, UNASKED } from '../../orm/unasked';
import { defineSystemTable } from '../system-table';
import { registerTableWriteCheck } from '../write-check';
import { claimChunks, getChunkStore } from './chunk-registry';
import { type ChunkReader, fetchChunk, userChunkReader } from './file-chunks';
import { cutIntoChunks, type FileData, fileDataToBytes } from './file-hash';
import { type FileRow, fileSchema, filesTableName, isRuntimeBundleFile } from './file-row';
import { checkFileWrite } from './file-write-check';
import { assertFileSizeFits, FILE_FETCH_WINDOW } from './limits';
import { FileReadStream } from './read-stream';
import { type FileMetadata, FileWriteStream } from './write-stream';

/** A row lists a file's chunks and never changes. Contents are written and read in the host. */
export class FilesTable extends Table<FileRow> {
  get #storeId(): string | undefined {
    return this.dataContext?.dataContextId;
  }

  createWriteStream(metadata: FileMetadata): FileWriteStream {
    return new FileWriteStream(metadata, this);
  }

  async saveFile(metadata: FileMetadata, data: FileData): Promise<FileRow> {
    const bytes = fileDataToBytes(data);
    assertFileSizeFits(bytes.length);
    const stream = this.createWriteStream(metadata);
    try {
      // The bytes are written in pieces, or the stream would hold a second copy of the whole.
      for (const chunk of cutIntoChunks(bytes)) await stream.write(chunk);
      return await stream.finalize();
    } catch (error) {
      await stream.abort();
      throw error;
    }
  }

  /** Saves a complete row, such as one from `source`, and answers the row that stands. */
  async saveFileRecord(row: FileRow, source?: DataContext): Promise<FileRow> {
    const stored = await this.get(row.fileId);
    checkFileWrite(stored, row, row.fileId);
    await claimChunks(row.chunkHashes, this.#storeId, source?.dataContextId);
    const isBundle = isRuntimeBundleFile(row);
    if (stored && !isBundle) return stored;
    // A bundle is written again, to outrank the delete of a device that found it unused.
    const saved = await super.save(stored ?? { ...row }, {
      ...ASKED,
      insertOnly: !stored,
      restoreIfDeleted: isBundle,
      saveAsSnapshot: isBundle,
    });
    checkFileWrite(saved, row, row.fileId); // another form of it may have arrived meanwhile
    return saved;
  }

  async openReadStream(
    fileId: string,
    readAhead?: number,
    skipVerification?: boolean,
    readChunk: ChunkReader = userChunkReader(this.#storeId),
  ): Promise<FileReadStream | undefined> {
    const file = await this.get(fileId);
    return file && new FileReadStream(file, readAhead, skipVerification, readChunk);
  }

  /** The file's bytes. Answers nothing when there is no such file, or a chunk is missing or damaged. */
  async getFileContents(
    fileId: string,
    { skipVerification }: { skipVerification?: boolean } = {},
  ): Promise<Uint8Array | undefined> {
    const stream = await this.openReadStream(fileId, FILE_FETCH_WINDOW, skipVerification);
    return stream?.readAll();
  }

  /** Whether all of the file is on this device. No other one is asked. */
  async isHere(fileId: string): Promise<boolean> {
    const file = await this.get(fileId);
    if (!file) return false;
    const { chunkHashes = [], fileSize } = file;
    const store = await getChunkStore();
    for (const hash of chunkHashes) if (!(await store.has(hash))) return false;
    return chunkHashes.length > 0 || fileSize === 0;
  }

  /** Brings as much of the file onto this device as can be had. True when that is all of it. */
  async fetchFile(fileId: string): Promise<boolean> {
    const file = await this.get(fileId);
    if (!file) return false;
    const hashes = file.chunkHashes ?? [];
    let isComplete = hashes.length > 0 || file.fileSize === 0;
    for (let start = 0; start < hashes.length; start += FILE_FETCH_WINDOW) {
      const found = await Promise.all(
        hashes
          .slice(start, start + FILE_FETCH_WINDOW)
          .map((hash) => fetchChunk(hash, this.#storeId)),
      );
      if (found.includes(false)) isComplete = false;
    }
    return isComplete;
  }

  /** Deletes the row of an unused file, unless another device has saved it again since and needs it. */
  async deleteFile(fileId: string): Promise<void> {
    const stored = await this.get(fileId);
    if (!stored) return;
    checkFileWrite(stored, undefined, fileId);
    await super.delete(stored, UNASKED);
  }

  override async insert(_row: FileRow): Promise<FileRow> {
    throw new Error('Direct inserts forbidden; use saveFile() or saveFileRecord()');
  }

  override async update(_row: FileRow): Promise<FileRow> {
    throw new Error('Direct updates forbidden; use saveFile() or saveFileRecord()');
  }

  override async save(_row: FileRow, _options?: SaveOptions): Promise<FileRow> {
    throw new Error('Direct saves forbidden; use saveFile() or saveFileRecord()');
  }

  override async delete(_idOrRow: string | FileRow): Promise<void> {
    throw new Error('Direct deletes forbidden; use deleteFile()');
  }
}

export const Files = defineSystemTable({
  name: filesTableName,
  description: 'Files stored in the chunked file system for peer sharing',
  schema: fileSchema,
  primaryKeyName: 'fileId',
  tableClass: FilesTable,
});

export const filesMetaData = Files.metaData;

registerTableWriteCheck<FileRow>(filesTableName, async (stored, incoming, { recordId }) =>
  checkFileWrite(stored, incoming, recordId),
);
