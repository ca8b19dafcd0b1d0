/*
 * Declares how files are saved and read within the caller's own data context. A file within the
 * call limit goes through `save` at once; a larger one starts a session, is appended piece by
 * piece, and is then finished or cancelled. The session id links those calls, and the file id from
 * a finished save is what `read` takes. The size limits come from the whole-file module, which is
 * also exported again from here.
 */
import {
  FILES_MAX_CALL_BYTES,
  FILES_MAX_FILE_BYTES,
  type FileContents,
  type FileRange,
  type FileSavingTools,
} from '../../define/whole-file';
import { filesContractId } from '../../system/ids';
import type { ContractTool } from '../types';
import { declareSystemContract, freshCopies, tool } from './declare';

export * from '../../define/whole-file';

export const FILES_CONTRACT_VERSION = 1;

export interface FilesContract {
  tools: FilesTools;
}

/**
 * The saving tools are inherited from the whole-file module and only reading is added, so a change
 * to the saving signatures there changes this contract too.
 */
export interface FilesTools extends FileSavingTools {
  read(input: FileRange): Promise<FileContents>;
}

/**
 * Derived from the byte limit so that the descriptions follow it: 8,388,608 bytes would read "8
 * MiB". A limit that isn't a whole number of MiB would show a fraction.
 */
const CALL_LIMIT = `${FILES_MAX_CALL_BYTES / 1024 ** 2} MiB`;
const FILE_LIMIT = `${FILES_MAX_FILE_BYTES / 1024 ** 3} GiB`;

export const getFilesContractDefinition = freshCopies(
  declareSystemContract(filesContractId, FILES_CONTRACT_VERSION, () => ({
    name: 'System Files',
    description: "Save and read files in the caller's own data context.",
    tools: tools(),
  })),
);

/**
 * Fields used by several tools are written once and spread where needed, so one edit changes them
 * all. The key is the signature itself: renaming it or dropping its "?" alters the field, not just
 * its label.
 */
function tools(): ContractTool[] {
  const name = { 'name: string': "The file's name, such as avatar.jpg." };
  const mimeType = { 'mimeType?: string': 'Its MIME type, such as image/jpeg.' };
  const fileId = { 'fileId: id': 'The id to read the file with.' };
  const fileSize = { 'fileSize: number': 'The size of the whole file, in bytes.' };
  const fileHash = { 'fileHash: string': "The hash of the file's chunk hashes." };
  // The spread order is the order of the output fields, since `fieldsOf` walks the keys as they
  // were inserted: fileId, name, fileSize, fileHash, mimeType.
  const summary = { ...fileId, ...name, ...fileSize, ...fileHash, ...mimeType };
  const sessionId = { 'sessionId: id': 'The write session.' };
  return [
    tool('save', `Save a file of up to ${CALL_LIMIT} in this context and return its id.`, {
      inputs: { ...name, ...mimeType, 'bytes: blob': `The whole file, at most ${CALL_LIMIT}.` },
      outputs: summary,
    }),
    tool('read', `Read up to ${CALL_LIMIT} of a file in this context from an offset.`, {
      inputs: {
        ...fileId,
        'offset?: number': 'The first byte to return; 0 by default.',
        'length?: number': `The most bytes to return; by default the rest, up to ${CALL_LIMIT}.`,
      },
      outputs: { 'bytes: blob': 'The bytes read.', ...fileSize, ...name, ...mimeType },
    }),
    tool(
      'startSave',
      `Start saving a file of more than ${CALL_LIMIT} and up to ${FILE_LIMIT} in pieces.`,
      {
        inputs: { ...name, ...mimeType },
        outputs: sessionId,
      },
    ),
    tool('appendSave', 'Add the next piece to a file that is being saved.', {
      inputs: { ...sessionId, 'bytes: blob': `The next bytes, at most ${CALL_LIMIT}.` },
      outputs: { 'bytesWritten: number': 'The bytes saved so far.' },
    }),
    tool('finishSave', 'Finish saving a file and return its id.', {
      inputs: sessionId,
      outputs: summary,
    }),
    tool('cancelSave', 'Stop saving a file; nothing is saved.', {
      inputs: sessionId,
      outputs: { 'cancelled: boolean': 'False when the session had already ended.' },
    }),
  ];
}
