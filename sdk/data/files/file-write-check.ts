import { writeNotAuthorized, writeRefusedForGood } from '../write-check';
import { fileHashOf, isChunkHash } from './file-hash';
import {
  type FileRow,
  fileIdFor,
  filesTableName,
  isLegacyFileId,
  isRuntimeBundleFile,
  isSameFile,
} from './file-row';
import { FILE_CHUNK_SIZE, FILE_MAX_SIZE, FILE_MAX_SIZE_TEXT } from './limits';

const CANNOT_BE_DELETED = "a file can't be deleted";

/** Fails unless the write is allowed. No incoming row means a delete. */
export function checkFileWrite(
  stored: FileRow | undefined,
  incoming: FileRow | undefined,
  recordId: string,
): void {
  if (!incoming) {
    checkDelete(stored, recordId);
  } else if (stored) {
    if (!isSameFile(stored, incoming)) throw refusal("a file can't change");
  } else {
    const problem = fileRowProblem(incoming, recordId);
    if (problem) throw refusal(`the file is refused: ${problem}`);
  }
}

/** Why a new row is refused. It may come from another device, so no member's type is trusted. */
export function fileRowProblem(row: FileRow, recordId: string): string | undefined {
  const { fileId, name, fileSize, fileHash, mimeType, keep } = row;
  if (fileId !== recordId) return "the row's id isn't its record id";
  if (!Number.isSafeInteger(fileSize) || fileSize < 0) {
    return "its size isn't a whole number of bytes";
  }
  if (fileSize > FILE_MAX_SIZE) return `it's over the ${FILE_MAX_SIZE_TEXT} limit`;
  if (isLegacyFileId(fileId)) return undefined;

  if (typeof name !== 'string') return "its name isn't text";
  if (typeof (mimeType ?? '') !== 'string') return "its MIME type isn't text";
  if (typeof (keep ?? false) !== 'boolean') return "keep isn't a boolean";
  const chunkHashes = row.chunkHashes ?? [];
  if (!Array.isArray(chunkHashes) || !chunkHashes.every(isChunkHash)) {
    return "its chunk list isn't a list of chunk hashes";
  }
  if (chunkHashes.length !== Math.ceil(fileSize / FILE_CHUNK_SIZE)) {
    return "its chunk count doesn't match its size";
  }
  if (fileHash !== fileHashOf(chunkHashes)) return "its hash doesn't match its chunk list";
  const isDerived = (typeof keep === 'boolean' ? [keep] : [false, true]).some(
    (candidate) => fileId === fileIdFor({ ...row, keep: candidate }),
  );
  return isDerived ? undefined : "its id isn't derived from its content";
}

function checkDelete(stored: FileRow | undefined, recordId: string): void {
  if (stored && !isRuntimeBundleFile(stored)) throw refusal(CANNOT_BE_DELETED);
  // Anybody can work out the id of a file that is yet to be saved, and could bar it in advance.
  if (!stored && !isLegacyFileId(recordId)) {
    throw writeRefusedForGood(filesTableName, CANNOT_BE_DELETED);
  }
}

function refusal(reason: string): Error {
  return writeNotAuthorized(filesTableName, reason);
}
