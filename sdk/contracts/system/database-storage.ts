/*
 * Declares the contract for listing, vacuuming and purging the device's database files. The
 * interfaces type what callers send and receive, and the definition describes the same tools again
 * as field lists for use at run time. No type ties the two together, so a changed tool or field
 * has to be changed in both. Loading the module registers the contract; the field lists are built
 * when the definition is first asked for.
 */
import { storageContractId } from '../../system/ids';
import type { ContractTool } from '../types';
import { declareSystemContract, freshCopies, tool } from './declare';

export const STORAGE_CONTRACT_VERSION = 1;

export interface StorageContract {
  tools: {
    getStorage(): Promise<{ databases: DatabaseUsage[] }>;
    vacuum(input?: { dataContextIds?: string[] }): Promise<{ databases: VacuumedDatabase[] }>;
    purgeRemovedGroups(input?: { groupIds?: string[]; orphans?: boolean }): Promise<PurgeResult>;
  };
}

export interface DatabaseUsage {
  dataContextId: string;
  /** An orphan is the file of a group that the personal store has no row for. */
  kind: 'personal' | 'group' | 'removed' | 'orphan';
  name?: string;
  /** The file with its write-ahead log. */
  bytes: number;
  /** What VACUUM would give back. Known only of the databases that are open. */
  freeBytes?: number;
}

export interface VacuumedDatabase {
  dataContextId: string;
  bytesBefore: number;
  bytesAfter: number;
}

/**
 * One purge can have both outcomes, so a resolved promise doesn't mean that everything named is
 * gone: read `refused` too.
 */
export interface PurgeResult {
  deleted: DatabaseUsage[];
  refused: { dataContextId: string; reason: string }[];
}

/**
 * The inner getter keeps one definition for good and `freshCopies` clones it on each call, so a
 * caller may change its copy without affecting the next one.
 */
export const getStorageContractDefinition = freshCopies(
  declareSystemContract(storageContractId, STORAGE_CONTRACT_VERSION, () => ({
    name: 'System Storage',
    description: "This device's database files: sizes, free space, VACUUM and purging.",
    tools: tools(),
  })),
);

/**
 * Arrays are declared here as plain `any`: "dataContextIds?: any" becomes a field named
 * dataContextIds of type any, marked optional but not as an array.
 */
function tools(): ContractTool[] {
  return [
    tool(
      'getStorage',
      "List this device's database files (personal, groups, removed groups, orphans) with their sizes and free space.",
      {
        outputs: { 'databases: any': 'Each database file.' },
      },
    ),
    tool(
      'vacuum',
      "Run VACUUM on this device's open databases, or the ones named, to return their free space.",
      {
        inputs: { 'dataContextIds?: any': 'The ids of the databases; every open one when absent.' },
        outputs: { 'databases: any': "Each database's size before and after." },
      },
    ),
    tool(
      'purgeRemovedGroups',
      "Delete this device's files of removed groups (or the ones named) and of orphans. Permanent: a restored group can then only sync again from another member.",
      {
        inputs: {
          'groupIds?: any': 'The ids of the removed groups or orphans to delete.',
          'orphans?: boolean': "Also delete every orphan's files.",
        },
        outputs: {
          'deleted: any': 'The databases deleted.',
          'refused: any': 'The databases not deleted, and why.',
        },
      },
    ),
  ];
}
