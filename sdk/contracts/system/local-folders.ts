/*
 * Declares the contract through which packages reach folders that an operator has granted: its
 * tools, its events and their limits. The functions here only build descriptions; the work itself
 * is the host's. A caller gets a grantId from requestGrant and passes it, with relative paths, to
 * the reading, job and changing tools. index and assemble return a jobId, which getJob and
 * cancelJob take and which the job events carry.
 */
import { localFoldersContractId, orvelSystemPackageId } from '../../system/ids';
import type { ContractEvent, ContractTool } from '../types';
import { declareSystemContract, fieldsOf, tool } from './declare';

const KIB = 1024;
const MIB = 1024 * KIB;

export const LOCAL_FOLDERS_CONTRACT_VERSION = 1;
/**
 * The system package itself is the provider, as it is for mentions and notifications.
 */
export const localFoldersProviderPackageId = orvelSystemPackageId;

/**
 * 262,144 bytes. The description of readRange prints this number, so a change here also changes
 * what callers read. A file of 600 KiB takes three calls, at offsets 0, 262144 and 524288.
 */
export const LOCAL_FOLDERS_READ_RANGE_MAX = 256 * KIB;
/**
 * The three chunk sizes must keep the order minimum, average, maximum. Changing one moves the
 * block boundaries, so the same file would give other hashes than those already indexed.
 */
export const LOCAL_FOLDERS_CHUNK_MIN = 256 * KIB;
/**
 * A target, not a fixed size: a file of 100 MiB gives roughly 100 blocks.
 */
export const LOCAL_FOLDERS_CHUNK_AVG = MIB;
export const LOCAL_FOLDERS_CHUNK_MAX = 4 * MIB;
/** Inside each granted root. It holds the trash, and listings and change events leave it out. */
export const LOCAL_FOLDERS_RESERVED_DIR = '.orvel';
/**
 * One hour, 3,600,000 ms, which is six times the stall limit below.
 */
export const LOCAL_FOLDERS_JOB_TTL_MS = 60 * 60_000;
/** How long an assemble job may run without progress. */
export const LOCAL_FOLDERS_ASSEMBLE_STALL_MS = 10 * 60_000;
/** How many block hashes one device asks another about at a time. */
export const LOCAL_FOLDERS_HAVE_BATCH = 2000;
/**
 * Works together with the byte limit below; whichever is reached first counts. Blocks of 1 MiB
 * stop at 32 blocks, or 32 MiB, while blocks of 4 MiB stop at 16, which already make 64 MiB.
 */
export const LOCAL_FOLDERS_GETBLOCKS_MAX_BLOCKS = 32;
/**
 * Must not fall below LOCAL_FOLDERS_CHUNK_MAX, or a single block of the largest size would not
 * fit.
 */
export const LOCAL_FOLDERS_GETBLOCKS_MAX_BYTES = 64 * MIB;

/**
 * In these fragments the key holds the field's name, a "?" if it is optional, and its type; the
 * value describes it. Spreading merges by the whole key, so "relPath: string" does not replace
 * "relPath?: string": both would stay.
 */
const grantId = { 'grantId: id': 'The folder grant that the call works in.' };
const jobId = { 'jobId: id': 'The job, as index or assemble returned it.' };
const filePath = { 'relPath: string': 'A relative file path.' };
/**
 * The order is part of the data, because assemble writes the file in it. getFileBlocks gives the
 * same shape that assemble takes.
 */
const blocks = { 'blocks: object[]': 'The ordered blocks, each with hash and size.' };
/**
 * Shared with total by getJob and jobProgress, so that polling and listening report progress in
 * the same terms.
 */
const done = { 'done: number': 'The units completed.' };
const total = { 'total: number': 'The units discovered.' };
/**
 * Optional because getJob and jobFinished also report jobs that did not fail.
 */
const failure = { 'error?: string': 'The failure message.' };

/**
 * The builder can call the functions below because function declarations are hoisted. The
 * constants above are not, so they have to stay before this call.
 */
export const getLocalFoldersContractDefinition = declareSystemContract(
  localFoldersContractId,
  LOCAL_FOLDERS_CONTRACT_VERSION,
  () => ({
    name: 'System Local Folders',
    description:
      'Scoped access to operator-granted folders on this device: listing, bounded reads, indexing, assemble, move and trash.',
    tools: [...grantTools(), ...readingTools(), ...jobTools(), ...changingTools()],
    events: events(),
  }),
);

/**
 * The mode chosen in requestGrant decides what the grant is good for later: "read" is enough for
 * getFileBlocks, while index, assemble, move and trash need "readwrite".
 */
function grantTools(): ContractTool[] {
  const groupId = { 'groupId: id': 'The group that the folder is associated with.' };
  const mode = { 'mode: string': '"read" or "readwrite".' };
  // Optional in the output too, so a caller must expect grants that name no package.
  const packageId = { 'packageId?: id': 'The package that is allowed to use the grant.' };
  // absolutePath is written out twice because it differs: optional going in, as the picker can
  // supply it, and required coming out.
  return [
    tool(
      'requestGrant',
      'Grant a local folder. On the desktop, leaving out absolutePath opens the folder picker. Isolated packages cannot create grants.',
      {
        inputs: {
          ...groupId,
          ...mode,
          ...packageId,
          'absolutePath?: string':
            'An absolute directory path, for operator callers only; absent opens the folder picker.',
        },
        outputs: {
          ...grantId,
          ...groupId,
          'absolutePath: string': 'The granted root.',
          ...mode,
          ...packageId,
          'createdAt: number': 'Milliseconds since the epoch.',
        },
      },
    ),
    tool(
      'listGrants',
      'List the active grants. An isolated caller sees only the grants scoped to its package.',
      {
        outputs: { 'grants: object[]': 'The active grants on this device.' },
      },
    ),
    tool(
      'revokeGrant',
      'Revoke a grant; access stops at once. An isolated caller can revoke only its own grants.',
      {
        inputs: grantId,
        outputs: { 'revoked: boolean': 'Whether the grant is now revoked.' },
      },
    ),
  ];
}

function readingTools(): ContractTool[] {
  // Kept apart from filePath because stat also describes directories and symlinks.
  const relPath = { 'relPath: string': 'A relative path.' };
  // In readRange, a caller should advance by bytesRead and not by the length it asked for: a
  // request for 300,000 bytes at offset 0 returns at most 262,144.
  return [
    tool(
      'list',
      `List the entries under a relative path inside a grant, leaving out "${LOCAL_FOLDERS_RESERVED_DIR}".`,
      {
        inputs: {
          ...grantId,
          'relPath?: string': 'A relative directory; empty lists the root.',
          'recursive?: boolean': 'List the whole subtree.',
        },
        outputs: { 'entries: object[]': 'The directory entries, each as stat describes it.' },
      },
    ),
    tool('stat', 'Describe one relative path inside a grant.', {
      inputs: { ...grantId, ...relPath },
      outputs: {
        ...relPath,
        'name: string': 'The last path segment.',
        'kind: string': '"file", "dir" or "symlink".',
        'size: number': 'In bytes.',
        'mtimeMs: number': 'The modification time, in milliseconds since the epoch.',
        'inode: string': "The file's identity as text.",
      },
    }),
    tool('readRange', `Read at most ${LOCAL_FOLDERS_READ_RANGE_MAX} bytes at an offset.`, {
      inputs: {
        ...grantId,
        ...filePath,
        'offset: number': 'The byte offset.',
        'length: number': 'The requested length, capped by the host.',
      },
      outputs: {
        'dataBase64: string': 'The bytes in base64.',
        'bytesRead: number': 'How many bytes were read.',
      },
    }),
  ];
}

/**
 * To copy a file between devices, one side indexes it and reads its list with getFileBlocks; the
 * other passes that list to assemble, which pulls the blocks it lacks.
 */
function jobTools(): ContractTool[] {
  // getFileBlocks answers from the index, so its size and mtimeMs may be out of date; comparing
  // them with stat shows whether the file has changed since. In assemble, mode is a plain number:
  // rw-r--r-- is octal 644, so 420.
  return [
    tool(
      'index',
      'Start a host job that splits files into content-defined blocks and hashes them into the local block index. One that cannot be read fails the job, once all others are indexed. Needs a readwrite grant.',
      {
        inputs: {
          ...grantId,
          'relPath?: string': 'A relative file or directory; empty indexes the whole grant.',
        },
        outputs: jobId,
      },
    ),
    tool(
      'getFileBlocks',
      'The indexed blocks of one file. A read grant is enough; indexed is false when the file has not been indexed.',
      {
        inputs: { ...grantId, ...filePath },
        outputs: {
          'indexed: boolean': 'Whether an index row exists for the path.',
          'size?: number': "The file's size at index time.",
          'mtimeMs?: number': 'Its modification time at index time.',
          ...blocks,
        },
      },
    ),
    tool(
      'assemble',
      'Start a host job that writes a file from an ordered block list. Missing blocks are pulled from devices that opted in. Needs a readwrite grant.',
      {
        inputs: {
          ...grantId,
          'relPath: string': 'The relative file to create or replace.',
          ...blocks,
          'mtimeMs?: number': 'Applied to the finished file.',
          'mode?: number': 'Unix permission bits, the low 9.',
          'sources?: id[]': 'The devices that are allowed to serve blocks.',
        },
        outputs: jobId,
      },
    ),
    tool('getJob', 'The status of an index or assemble job, also after it has finished.', {
      inputs: jobId,
      outputs: {
        ...jobId,
        'kind: string': '"index" or "assemble".',
        'status: string': '"running", "done", "error" or "cancelled".',
        ...done,
        ...total,
        ...failure,
        'result?: object': 'The counts, when the status is "done".',
      },
    }),
    tool(
      'cancelJob',
      'Cancel a running index or assemble job. An assemble keeps its partial file.',
      {
        inputs: jobId,
        outputs: { 'cancelled: boolean': 'Whether a running job was cancelled.' },
      },
    ),
  ];
}

/**
 * trash only moves a path into the reserved folder of the same root, where list no longer shows
 * it; purgeTrash is what deletes for good.
 */
function changingTools(): ContractTool[] {
  // The age limit of purgeTrash is strict: with olderThanDays 7 on the 20th, trash dated the 12th
  // goes and trash dated the 13th stays. With 0, today's trash still stays.
  return [
    tool(
      'move',
      'Move a path inside a readwrite grant, atomically where the operating system allows.',
      {
        inputs: {
          ...grantId,
          'from: string': 'The relative source path.',
          'to: string': 'The relative destination path.',
        },
        outputs: { 'moved: boolean': 'Whether the move completed.' },
      },
    ),
    tool(
      'trash',
      `Move a path to "${LOCAL_FOLDERS_RESERVED_DIR}/trash/<date>/" inside a readwrite grant.`,
      {
        inputs: { ...grantId, 'relPath: string': 'A relative path.' },
        outputs: {
          'trashed: boolean': 'Whether the path was moved to the trash.',
          'trashPath: string': "The relative path inside the grant's trash.",
        },
      },
    ),
    tool(
      'purgeTrash',
      'Delete trash entries older than the given number of days. Until then, the trash also keeps every file that was replaced.',
      {
        inputs: {
          ...grantId,
          'olderThanDays: number': 'Delete trash dated strictly before this many days ago.',
        },
        outputs: { 'removed: number': 'The trash entries removed.' },
      },
    ),
  ];
}

/**
 * fieldsOf takes the same key notation as the tools, so the fragments serve here too. jobFinished
 * carries no result; a listener that wants the counts calls getJob with the jobId.
 */
function events(): ContractEvent[] {
  return [
    {
      name: 'changed',
      description: `Debounced file-system changes inside a grant, leaving out the reserved "${LOCAL_FOLDERS_RESERVED_DIR}" folder.`,
      payloadFields: fieldsOf({
        ...grantId,
        'changes: object[]': 'The changes, each with relPath and kind.',
      }),
    },
    {
      name: 'jobProgress',
      description: 'Progress of a host index or assemble job.',
      payloadFields: fieldsOf({ ...jobId, ...done, ...total }),
    },
    {
      name: 'jobFinished',
      description: 'An index or assemble job finished, failed or was cancelled.',
      payloadFields: fieldsOf({
        ...jobId,
        'status: string': '"done", "error" or "cancelled".',
        ...failure,
      }),
    },
  ];
}
