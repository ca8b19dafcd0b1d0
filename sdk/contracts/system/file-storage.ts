/*
 * Declares the tools that report on the device's chunk store, collect expired files, list and
 * reindex files, and move chunks out of the legacy store. Two helpers each build a part of the
 * tool list, and the definition joins them. The migration tools have an order: `migrate` copies
 * and verifies first, and `removeLegacyChunks` follows once every account on the device has
 * migrated. The matching TypeScript types are kept apart from this definition, so a change to a
 * field is needed in both places.
 */
import { fileStorageContractId } from '../../system/ids';
import type { ContractTool } from '../types';
import { declareSystemContract, freshCopies, tool } from './declare';

export const FILE_STORAGE_CONTRACT_VERSION = 1;

/**
 * Both lists are built inside the callback, so the work waits for the first call of the getter.
 * After that each caller gets a clone of the kept definition.
 */
export const getFileStorageContractDefinition = freshCopies(
  declareSystemContract(fileStorageContractId, FILE_STORAGE_CONTRACT_VERSION, () => ({
    name: 'System File Storage',
    description: "This device's file storage, its collection and the legacy migration.",
    tools: [...storeTools(), ...migrationTools()],
  })),
);

/**
 * These tools work on the current store. `collect` has one set of outputs for a preview and a real
 * run, so a caller must look at `dryRun` before taking `bytesFreed` as space regained. `listFiles`
 * works in pages: pass `nextCursor` back as `after`, and stop when it is absent. With 120 files
 * and the default page of 50, that takes three calls, giving 50, 50 and 20.
 */
function storeTools(): ContractTool[] {
  return [
    tool('getStatus', "Report the chunk store's size and the legacy migration's state.", {
      outputs: {
        'store: object': 'The chunks stored and their total bytes.',
        'legacy?: object': 'The legacy store, while it exists.',
        'migration: object': "The migration's state and last run.",
        'collection?: object': "The collection's state, last run and next run.",
      },
    }),
    tool(
      'collect',
      'Free the unshared chunks of expired files on this device, or preview the collection.',
      {
        inputs: { 'dryRun?: boolean': 'Report only, delete nothing.' },
        outputs: {
          'state: string': '"completed", "skipped" or "stopped".',
          'dryRun: boolean': 'dryRun',
          'reason?: string': 'Why it skipped or stopped.',
          'contexts: any': 'contexts',
          'problems: any': 'problems',
          'files: number': 'files',
          'expiredFiles: number': 'expiredFiles',
          'liveChunks: number': 'liveChunks',
          'chunksFreed: number': 'chunksFreed',
          'bytesFreed: number': 'bytesFreed',
          'rowsDeleted: number': 'rowsDeleted',
          'startedAt: number': 'startedAt',
          'finishedAt: number': 'finishedAt',
        },
      },
    ),
    tool(
      'listFiles',
      "List this context's files and their collection deadlines on this device, in pages.",
      {
        inputs: {
          'after?: string': 'Continue after this file id.',
          'limit?: number': 'The page size, 1 to 200; 50 by default.',
        },
        outputs: {
          'files: any': 'The page of files.',
          'nextCursor?: string': 'Continue with this cursor.',
          'summary: object': "The context's counts, logical bytes and retention.",
        },
      },
    ),
    tool('reindex', 'Rebuild the file references in every loaded context after raw SQL edits.', {
      outputs: {
        'contexts: number': 'The contexts reindexed.',
        'problems: any': 'The tables that could not be opened or indexed.',
      },
    }),
  ];
}

/**
 * `verified` speaks only of chunks that the legacy store had, so it can be true while `missing` is
 * above zero. With 10 chunks needed, 6 stored already, 3 copied and 1 that this device never had,
 * nothing was left behind. Removal depends on all accounts, not just the one that migrated last;
 * `getStatus` lists those still waiting under `legacy.unmigratedAccountIds`.
 */
function migrationTools(): ContractTool[] {
  return [
    tool('migrate', "Copy the account's chunks from the legacy store and verify them.", {
      outputs: {
        'verified: boolean': 'Whether every chunk that the legacy store had is now stored.',
        'problems: any': 'Why it stopped before copying, if it did.',
        'contexts: number': 'The contexts read.',
        'files: number': 'The Files rows read.',
        'needed: number': 'The distinct chunks that the rows list, less the skipped ones.',
        'skippedBundleChunks: number': 'Chunks that only orphaned package bundles list.',
        'alreadyStored: number': 'Needed chunks that were stored already.',
        'copied: number': 'Needed chunks that were copied.',
        'missing: number': 'Needed chunks that this device never had.',
        'corrupt: number': 'Needed chunks stored with the wrong bytes.',
        'startedAt: number': 'Milliseconds since the epoch.',
        'finishedAt: number': 'Milliseconds since the epoch.',
      },
    }),
    tool(
      'removeLegacyChunks',
      'Delete the legacy chunk store once every account on this device has migrated.',
      {
        outputs: {
          'removed: boolean': 'False when there was nothing to remove.',
          'location?: string': 'Where it was.',
        },
      },
    ),
  ];
}
