import { deviceOperationsContractId, orvelSystemPackageId } from '../../system/ids';
import type { ToolCatalogEntry } from '../catalog/entry';
import { declareSystemContract, field, list, optional, tool } from './declare';

export const DEVICE_OPERATIONS_CONTRACT_VERSION = 1;
export const deviceOperationsProviderPackageId = orvelSystemPackageId;
/** In characters. */
export const DEVICE_OPERATIONS_MAX_QUERY_LENGTH = 20_000;
export const DEVICE_OPERATIONS_MAX_ROWS = 500;
export const DEVICE_OPERATIONS_MAX_RESULT_BYTES = 1_000_000;
export const DEVICE_OPERATIONS_MAX_TOOLS = 100;

export interface DeviceOperationsContract {
  tools: {
    getDeviceStatus(): Promise<DeviceOperationsStatus>;
    queryDatabase(input: { query: string }): Promise<BoundedQueryResult>;
    listTools(input?: { limit?: number }): Promise<{ tools: ToolCatalogEntry[] }>;
    getTool(input: { toolIdOrName: string }): Promise<{ tool?: ToolCatalogEntry }>;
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
  limits: { maxQueryLength: number; maxRows: number; maxResultBytes: number; maxTools: number };
}

export interface BoundedQueryResult {
  columns: string[];
  /** The values of each row, in the order of `columns`. */
  rows: unknown[][];
  rowCount: number;
  truncated: boolean;
}

export const getDeviceOperationsContractDefinition = declareSystemContract(
  deviceOperationsContractId,
  DEVICE_OPERATIONS_CONTRACT_VERSION,
  () => ({
    name: 'System Device Operations',
    description:
      'Status, a bounded read-only database query and installed-tool operations, authorised by the owner.',
    tools: [
      tool('getDeviceStatus', "Read this device's identity, supported operations and limits.", {
        outputs: [
          field('deviceId', 'id', 'The answering device.'),
          field('userId', 'id', 'Its user.'),
          field('dataContextId', 'id', 'The selected data context.'),
          field('contractVersion', 'number', 'The supported contract version.'),
          list('capabilities', 'string', 'The supported operations.'),
          field('limits', 'object', 'The limits that the provider enforces.'),
        ],
      }),
      tool('queryDatabase', 'Run one bounded read-only SELECT or approved PRAGMA statement.', {
        inputs: [field('query', 'string', 'One read-only SQLite statement.')],
        outputs: [
          list('columns', 'string', 'The names of the result columns.'),
          list('rows', 'any', 'The result rows.'),
          field('rowCount', 'number', 'How many rows are returned.'),
          field('truncated', 'boolean', "Whether the provider's limits left rows out."),
        ],
      }),
      tool('listTools', 'List the installed tools of the selected data context.', {
        inputs: [optional('limit', 'number', 'The most tools to return.')],
        outputs: [list('tools', 'object', 'The installed tools.')],
      }),
      tool('getTool', 'Find one tool by its exact id, its exact name or an unambiguous text.', {
        inputs: [field('toolIdOrName', 'string', 'A tool id, an exact name or a search text.')],
        outputs: [optional('tool', 'object', 'The matching tool, when there is one.')],
      }),
      tool('runTool', 'Find an installed tool of the selected data context and run it.', {
        inputs: [
          field('toolIdOrName', 'string', 'A tool id or an exact name.'),
          optional('args', 'object', "The tool's arguments."),
        ],
        outputs: [field('result', 'any', "The tool's result.")],
      }),
    ],
  }),
);
