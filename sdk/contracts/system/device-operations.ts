/*
 * Declares how a device reports its status, answers a bounded read-only query, and lists, finds
 * and runs its installed tools. The constants state the limits once, and the status type has a
 * place for each, so a caller can learn them before sending work. The definition leaves enforcing
 * them to the provider. Unlike contracts wrapped in `freshCopies`, this getter returns the same
 * object on each call.
 */
import { deviceOperationsContractId, orvelSystemPackageId } from '../../system/ids';
import type { ToolCatalogEntry } from '../catalog/entry';
import { declareSystemContract, tool } from './declare';

export const DEVICE_OPERATIONS_CONTRACT_VERSION = 1;
/**
 * The same id that `declareSystemContract` registers the contract under, exported so that a caller
 * can name the provider without repeating the choice.
 */
export const deviceOperationsProviderPackageId = orvelSystemPackageId;
export const DEVICE_OPERATIONS_MAX_QUERY_LENGTH = 20_000;
export const DEVICE_OPERATIONS_MAX_ROWS = 500;
/**
 * A decimal million, so slightly less than one MiB (1,048,576 bytes).
 */
export const DEVICE_OPERATIONS_MAX_RESULT_BYTES = 1_000_000;
export const DEVICE_OPERATIONS_MAX_TOOLS = 100;

export interface DeviceOperationsContract {
  tools: {
    getDeviceStatus(): Promise<DeviceOperationsStatus>;
    queryDatabase(input: { query: string }): Promise<BoundedQueryResult>;
    listTools(input?: { limit?: number }): Promise<{ tools: ToolCatalogEntry[] }>;
    /**
     * A search without a match is an ordinary answer that lacks `tool`, so check for it before
     * use.
     */
    getTool(input: { toolIdOrName: string }): Promise<{ tool?: ToolCatalogEntry }>;
    /**
     * The result has whatever shape the chosen tool gives, hence `unknown`: the caller must narrow
     * it before use.
     */
    runTool(input: {
      toolIdOrName: string;
      args?: Record<string, unknown>;
    }): Promise<{ result: unknown }>;
  };
}

export interface DeviceOperationsStatus {
  deviceId: string;
  userId: string;
  dataContextId: string;
  contractVersion: number;
  capabilities: string[];
  /**
   * Carries the provider's limits in the answer, so a caller needn't assume that its own constants
   * match those of the answering device.
   */
  limits: { maxQueryLength: number; maxRows: number; maxResultBytes: number; maxTools: number };
}

export interface BoundedQueryResult {
  columns: string[];
  /** The values of each row, in the order of `columns`. */
  rows: unknown[][];
  /**
   * Counts the rows returned, not the rows that matched. Under a limit of 500 rows, a query
   * matching 800 returns at most 500 with `truncated` true, so this number must not be taken for a
   * total.
   */
  rowCount: number;
  truncated: boolean;
}

/**
 * The definition is built once and shared by all who call the getter. A change made by one caller
 * would be seen by the others, so treat it as read-only or clone it first.
 */
export const getDeviceOperationsContractDefinition = declareSystemContract(
  deviceOperationsContractId,
  DEVICE_OPERATIONS_CONTRACT_VERSION,
  () => ({
    name: 'System Device Operations',
    description:
      'Status, a bounded read-only database query and installed-tool operations, authorised by the owner.',
    tools: [
      tool('getDeviceStatus', "Read this device's identity, supported operations and limits.", {
        outputs: {
          'deviceId: id': 'The answering device.',
          'userId: id': 'Its user.',
          'dataContextId: id': 'The selected data context.',
          'contractVersion: number': 'The supported contract version.',
          'capabilities: string[]': 'The supported operations.',
          'limits: object': 'The limits that the provider enforces.',
        },
      }),
      tool('queryDatabase', 'Run one bounded read-only SELECT or approved PRAGMA statement.', {
        inputs: { 'query: string': 'One read-only SQLite statement.' },
        outputs: {
          'columns: string[]': 'The names of the result columns.',
          'rows: any[]': 'The result rows.',
          'rowCount: number': 'How many rows are returned.',
          'truncated: boolean': "Whether the provider's limits left rows out.",
        },
      }),
      tool('listTools', 'List the installed tools of the selected data context.', {
        inputs: { 'limit?: number': 'The most tools to return.' },
        outputs: { 'tools: object[]': 'The installed tools.' },
      }),
      tool('getTool', 'Find one tool by its exact id, its exact name or an unambiguous text.', {
        inputs: { 'toolIdOrName: string': 'A tool id, an exact name or a search text.' },
        outputs: { 'tool?: object': 'The matching tool, when there is one.' },
      }),
      tool('runTool', 'Find an installed tool of the selected data context and run it.', {
        inputs: {
          'toolIdOrName: string': 'A tool id or an exact name.',
          'args?: object': "The tool's arguments.",
        },
        outputs: { 'result: any': "The tool's result." },
      }),
    ],
  }),
);
