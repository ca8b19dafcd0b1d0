const MIB = 1024 * 1024;

/** The most bytes that one `save`, `read` or `appendSave` call carries. */
export const FILES_MAX_CALL_BYTES = 8 * MIB;
/** The largest file that can be saved. */
export const FILES_MAX_FILE_BYTES = 1024 * MIB;
/** The largest file that `readWholeFile` takes into memory, unless it is told otherwise. */
export const FILES_WHOLE_READ_MAX_BYTES = 64 * MIB;

export interface FileDescription {
  name: string;
  mimeType?: string;
}

export interface SavedFile extends FileDescription {
  fileId: string;
  fileSize: number;
  fileHash: string;
}

export interface FileRange {
  fileId: string;
  offset?: number;
  length?: number;
}

export interface FileContents extends FileDescription {
  bytes: Uint8Array;
  /** The size of the whole file, however much of it was read. */
  fileSize: number;
}

/** The tools of System Files that save. */
export interface FileSavingTools {
  save(input: FileDescription & { bytes: Uint8Array }): Promise<SavedFile>;
  startSave(input: FileDescription): Promise<{ sessionId: string }>;
  appendSave(input: { sessionId: string; bytes: Uint8Array }): Promise<{ bytesWritten: number }>;
  finishSave(input: { sessionId: string }): Promise<SavedFile>;
  cancelSave(input: { sessionId: string }): Promise<{ cancelled: boolean }>;
}

/** A `Blob` or a `File`, or anything else that can be read a range at a time. */
export interface BlobLike {
  readonly size: number;
  slice(start: number, end: number): { arrayBuffer(): Promise<ArrayBufferLike> };
}

/**
 * Saves a file of up to 1 GiB, in as many calls as its size needs.
 *
 * @example
 * const { name, type: mimeType } = picked;
 * const { fileId } = await saveWholeFile(files.tools, { name, mimeType, bytes: picked });
 */
export async function saveWholeFile(
  files: FileSavingTools,
  { bytes, ...description }: FileDescription & { bytes: Uint8Array | BlobLike },
): Promise<SavedFile> {
  const { size, read } = byteSource(bytes);
  if (size <= FILES_MAX_CALL_BYTES) {
    return files.save({ ...description, bytes: await read(0, size) });
  }
  if (size > FILES_MAX_FILE_BYTES) {
    throw new Error(`System Files: a file can be at most ${FILES_MAX_FILE_BYTES / MIB} MiB`);
  }
  const { sessionId } = await files.startSave(description);
  try {
    for (let offset = 0; offset < size; offset += FILES_MAX_CALL_BYTES) {
      const end = Math.min(offset + FILES_MAX_CALL_BYTES, size);
      await files.appendSave({ sessionId, bytes: await read(offset, end) });
    }
    return await files.finishSave({ sessionId });
  } catch (error) {
    try {
      await files.cancelSave({ sessionId });
    } catch {
      // The host drops an idle session by itself, and the caller needs the first failure.
    }
    throw error;
  }
}

/**
 * Reads a whole file into memory, in as many calls as its size needs.
 *
 * @example
 * const { bytes, mimeType } = await readWholeFile(files.tools.read, fileId);
 */
export async function readWholeFile(
  read: (range: FileRange) => Promise<FileContents>,
  fileId: string,
  { maxBytes = FILES_WHOLE_READ_MAX_BYTES }: { maxBytes?: number } = {},
): Promise<FileContents> {
  const first = await read({ fileId, length: FILES_MAX_CALL_BYTES });
  const { fileSize } = first;
  if (fileSize > maxBytes) {
    throw new Error(
      `File ${fileId} is ${fileSize} bytes, over readWholeFile's limit of ${maxBytes} bytes; read it in ranges`,
    );
  }
  if (first.bytes.length >= fileSize) return first;

  const bytes = new Uint8Array(fileSize);
  bytes.set(first.bytes);
  for (let offset = first.bytes.length; offset < fileSize; ) {
    const piece = (await read({ fileId, offset, length: FILES_MAX_CALL_BYTES })).bytes;
    if (piece.length === 0) throw new Error(`File ${fileId} ended early at ${offset} bytes`);
    if (offset + piece.length > fileSize) {
      throw new Error(`File ${fileId} runs past its size of ${fileSize} bytes`);
    }
    bytes.set(piece, offset);
    offset += piece.length;
  }
  return { ...first, bytes };
}

interface ByteSource {
  size: number;
  read(start: number, end: number): Promise<Uint8Array>;
}

function byteSource(bytes: Uint8Array | BlobLike): ByteSource {
  if (bytes instanceof Uint8Array) {
    return { size: bytes.length, read: async (start, end) => bytes.subarray(start, end) };
  }
  if (typeof bytes?.slice !== 'function' || !Number.isSafeInteger(bytes.size) || bytes.size < 0) {
    throw new Error('System Files: bytes must be a Uint8Array or a Blob-like source');
  }
  return {
    size: bytes.size,
    read: async (start, end) => new Uint8Array(await bytes.slice(start, end).arrayBuffer()),
  };
}
