/*
 * Declares the tools that find and repair changes which other devices hold and this one lacks.
 * Counts with digests let two devices be compared without listing every change; the findings can
 * then be read, refreshed or repaired. The observable carries a live summary of the latest checks.
 */
import { syncCheckContractId } from '../../system/ids';
import { AccessLevel } from '../../system/levels';
import type { ContractTool } from '../types';
import { declareSystemContract, readOnly, tool } from './declare';

export const SYNC_CHECK_CONTRACT_VERSION = 1;

/**
 * Only countChanges is given a remoteAccessLevel, here Reader. It is spread over the declared tool
 * in a new object, so the gap tools keep exactly what their own declarations say.
 */
export const getSyncCheckContractDefinition = declareSystemContract(
  syncCheckContractId,
  SYNC_CHECK_CONTRACT_VERSION,
  () => ({
    name: 'System Sync Check',
    description: 'Find changes another device has that this device is missing, and repair them.',
    tools: [{ ...countTool(), remoteAccessLevel: AccessLevel.Reader }, ...gapTools()],
    observables: [
      readOnly('status', 'object', 'A live summary of the latest checks on this device.'),
    ],
  }),
);

/**
 * Narrowing and grouping combine: prefix "a" with prefixLength 2 counts the ids that start with
 * "a", grouped by their first two characters. Results come in pages, so a caller passes the last
 * prefix it received as afterPrefix. With 1,200 groups that takes pages of 500, 500 and 200 rows.
 */
function countTool(): ContractTool {
  return tool(
    'countChanges',
    "Count this device's active changes per table, or per table and change id prefix, with a digest of their ids.",
    {
      inputs: {
        'before: string': 'Count only change ids below this one.',
        'excludedTableNames?: string[]': 'Tables to leave out.',
        'tableName?: string': 'Count only this table.',
        'prefix?: string': 'Count only ids that start with this.',
        'prefixLength?: number': 'Also group by this many leading id characters.',
        'afterPrefix?: string': 'Resume after this prefix; a page holds up to 500 rows.',
      },
      outputs: {
        'excludedTableNames: string[]': 'The tables that this device never syncs.',
        'counts: object[]': 'The counts and digests.',
      },
    },
  );
}

/**
 * The three tools go from reading to changing: getSyncGaps returns what earlier checks found,
 * checkSyncGaps compares again but only reports, and repairSyncGaps fetches and applies changes.
 */
function gapTools(): ContractTool[] {
  // Shared by the two reporting tools, where an absent context means every context. Repair
  // declares its own required dataContextId, so it works on one context at a time.
  const inputs = {
    'dataContextId?: id': 'A personal or group context; every context when absent.',
  };
  const message = { 'message: string': 'A readable result.' };
  return [
    tool(
      'getSyncGaps',
      'List the changes that the latest checks found on another device but not here.',
      { inputs, outputs: { 'gaps: object[]': 'The findings, one per context and device.' } },
    ),
    tool('checkSyncGaps', 'Compare with each connected device now. Only reports.', {
      inputs,
      outputs: {
        'compared: number': 'How many comparisons with a device were completed.',
        'missingCount: number': 'How many missing changes were found.',
        'truncated?: boolean': 'Another check is needed to finish the comparison.',
        ...message,
      },
    }),
    tool(
      'repairSyncGaps',
      'Fetch the missing changes of one context from the devices that have them, and apply them as sync would.',
      {
        inputs: {
          'dataContextId: id': 'A personal or group context.',
          'deviceId?: id': 'Repair only what this device has.',
        },
        outputs: {
          'repaired: number': 'How many of the missing changes this device now holds.',
          'remaining: number': 'How many changes are still missing.',
          ...message,
        },
      },
    ),
  ];
}
