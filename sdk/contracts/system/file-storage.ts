import { fileStorageContractId } from '../../system/ids';
import type { ContractTool } from '../types';
import { declareSystemContract, field, freshCopies, optional, tool } from './declare';

export const FILE_STORAGE_CONTRACT_VERSION = 1;

export const getFileStorageContractDefinition = freshCopies(
  declareSystemContract(fileStorageContractId, FILE_STORAGE_CONTRACT_VERSION, () => ({
    name: 'System File Storage',
    description: "This device's file storage, its collection and the legacy migration.",
    tools: [...storeTools(), ...migrationTools()],
  })),
);

function storeTools(): ContractTool[] {
  const lists = ['contexts', 'problems'];
  const counts = [
    'files',
    'expiredFiles',
    'liveChunks',
    'chunksFreed',
    'bytesFreed',
    'rowsDeleted',
    'startedAt',
    'finishedAt',
  ];
  return [
    tool('getStatus', "Report the chunk store's size and the legacy migration's state.", {
      outputs: [
        field('store', 'object', 'The chunks stored and their total bytes.'),
        optional('legacy', 'object', 'The legacy store, while it exists.'),
        field('migration', 'object', "The migration's state and last run."),
        optional('collection', 'object', "The collection's state, last run and next run."),
      ],
    }),
    tool(
      'collect',
      'Free the unshared chunks of expired files on this device, or preview the collection.',
      {
        inputs: [optional('dryRun', 'boolean', 'Report only, delete nothing.')],
        outputs: [
          field('state', 'string', '"completed", "skipped" or "stopped".'),
          field('dryRun', 'boolean', 'dryRun'),
          optional('reason', 'string', 'Why it skipped or stopped.'),
          ...lists.map((name) => field(name, 'any', name)),
          ...counts.map((name) => field(name, 'number', name)),
        ],
      },
    ),
    tool(
      'listFiles',
      "List this context's files and their collection deadlines on this device, in pages.",
      {
        inputs: [
          optional('after', 'string', 'Continue after this file id.'),
          optional('limit', 'number', 'The page size, 1 to 200; 50 by default.'),
        ],
        outputs: [
          field('files', 'any', 'The page of files.'),
          optional('nextCursor', 'string', 'Continue with this cursor.'),
          field('summary', 'object', "The context's counts, logical bytes and retention."),
        ],
      },
    ),
    tool('reindex', 'Rebuild the file references in every loaded context after raw SQL edits.', {
      outputs: [
        field('contexts', 'number', 'The contexts reindexed.'),
        field('problems', 'any', 'The tables that could not be opened or indexed.'),
      ],
    }),
  ];
}

function migrationTools(): ContractTool[] {
  return [
    tool('migrate', "Copy the account's chunks from the legacy store and verify them.", {
      outputs: [
        field(
          'verified',
          'boolean',
          'Whether every chunk that the legacy store had is now stored.',
        ),
        field('problems', 'any', 'Why it stopped before copying, if it did.'),
        field('contexts', 'number', 'The contexts read.'),
        field('files', 'number', 'The Files rows read.'),
        field('needed', 'number', 'The distinct chunks that the rows list, less the skipped ones.'),
        field('skippedBundleChunks', 'number', 'Chunks that only orphaned package bundles list.'),
        field('alreadyStored', 'number', 'Needed chunks that were stored already.'),
        field('copied', 'number', 'Needed chunks that were copied.'),
        field('missing', 'number', 'Needed chunks that this device never had.'),
        field('corrupt', 'number', 'Needed chunks stored with the wrong bytes.'),
        field('startedAt', 'number', 'Milliseconds since the epoch.'),
        field('finishedAt', 'number', 'Milliseconds since the epoch.'),
      ],
    }),
    tool(
      'removeLegacyChunks',
      'Delete the legacy chunk store once every account on this device has migrated.',
      {
        outputs: [
          field('removed', 'boolean', 'False when there was nothing to remove.'),
          optional('location', 'string', 'Where it was.'),
        ],
      },
    ),
  ];
}
