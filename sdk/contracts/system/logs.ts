/*
 * Exposes the device's console logs as a contract with one table and no tools: the definition
 * describes the table from its metadata, and the resolver binds it to the data context it is
 * given.
 */
import type { DataContext } from '../../context/data-context';
import {
  type ConsoleLog,
  consoleLogsMetaData,
  consoleLogsOf,
} from '../../logging/console-logs-table';
import { logsContractId } from '../../system/ids';
import type { ContractResolution } from '../types';
import { declareSystemContract } from './declare';

export const LOGS_CONTRACT_VERSION = 1;

export interface LogsContract {
  tables: { ConsoleLogs: ConsoleLog };
}

export const getLogsContractDefinition = declareSystemContract(
  logsContractId,
  LOGS_CONTRACT_VERSION,
  () => {
    // The metadata may lack a description, so an empty one stands in.
    const { name, description = '', primaryKeyName, fields } = consoleLogsMetaData;
    return {
      name: 'System Logs',
      description: "Read and write the local device's console logs.",
      tables: [{ name, description, primaryKeyName, fields }],
    };
  },
  resolveLogsContract,
);

/** The provider of System Logs: every process that serves contract calls answers it itself. */
export function resolveLogsContract({
  dataContext,
}: {
  dataContext?: DataContext;
}): ContractResolution {
  // The type lets dataContext be absent, so this stops early with a clear message.
  if (!dataContext) throw new Error('System Logs needs a data context');
  return {
    contractId: logsContractId,
    version: LOGS_CONTRACT_VERSION,
    tables: { ConsoleLogs: consoleLogsOf(dataContext) },
  };
}
