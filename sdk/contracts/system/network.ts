/*
 * Declares two contracts about the device's network: one reads its state, the other changes it.
 * The ids that the diagnostics tools return are what the control tools take, and each control tool
 * answers with the same success and message pair. For a stuck record, a caller reads the entry
 * with getSyncRecoveryEntries and passes its context, table and record to resolveSyncRecovery.
 */
import {
  fixedNetworkDiagnosticsToolIds,
  networkControlContractId,
  networkDiagnosticsContractId,
} from '../../system/ids';
import { deriveToolCatalogId } from '../../system/tool-catalog-ids';
import type { ContractTool } from '../types';
import { declareSystemContract, readOnly, tool } from './declare';

/**
 * Also goes into the derived id of getMeshStats, so raising it affects that id as well as the
 * contract.
 */
export const NETWORK_DIAGNOSTICS_CONTRACT_VERSION = 1;
/**
 * Counted apart from the diagnostics version, so either contract can change alone.
 */
export const NETWORK_CONTROL_CONTRACT_VERSION = 1;

/**
 * Built when the module loads, so it has to stay below the version constant it reads. The fixed
 * ids are spread last and would win over a derived id of the same name.
 */
export const networkDiagnosticsToolIds = {
  getMeshStats: deriveToolCatalogId({
    contractId: networkDiagnosticsContractId,
    version: NETWORK_DIAGNOSTICS_CONTRACT_VERSION,
    toolName: 'getMeshStats',
  }),
  ...fixedNetworkDiagnosticsToolIds,
} as const;

export const getNetworkDiagnosticsContractDefinition = declareSystemContract(
  networkDiagnosticsContractId,
  NETWORK_DIAGNOSTICS_CONTRACT_VERSION,
  () => ({
    name: 'System Network Diagnostics',
    description: 'Portable local network, connection and synchronization diagnostics.',
    tools: diagnosticsTools(),
    observables: [
      readOnly('status', 'object', 'A live summary of connection and synchronization status.'),
    ],
  }),
);

/**
 * Has no observables: the effect of these tools shows in the status of the diagnostics contract.
 */
export const getNetworkControlContractDefinition = declareSystemContract(
  networkControlContractId,
  NETWORK_CONTROL_CONTRACT_VERSION,
  () => ({
    name: 'System Network Control',
    description: 'Explicit local operations on device connections and synchronization.',
    tools: controlTools(),
  }),
);

/**
 * A groupId here can also name the personal context, not just a group.
 */
function diagnosticsTools(): ContractTool[] {
  // For the two tools that need a live connection, getDeviceDetails and queryRemoteLogs. An id
  // from getDisconnectedDevices does not qualify while that device stays away.
  const connectedDevice = { 'deviceId: id': 'A connected device.' };
  // The limit of getMeshStats applies to the attempts alone: with 0, the answer still has complete
  // counters. When queryRemoteLogs reports truncated, a narrower query is the way to see the rows
  // left out.
  return [
    tool('getMeshStats', 'Read how connections came about: attempts, percentiles and counters.', {
      inputs: {
        'limit?: number':
          'How many recent attempts, 0 to 500; 50 by default. Counters are always complete.',
      },
      outputs: { 'stats: object': 'Connectivity measurements since the runtime started.' },
    }),
    tool('getOverview', 'Read aggregate network and group information.', {
      outputs: { 'overview: object': 'This device, its connections and its load.' },
    }),
    tool('getConnections', 'List the active device connections and their health.', {
      outputs: { 'connections: object[]': 'The details of each active connection.' },
    }),
    tool('getGroupSyncStatus', 'Read the sync status of one context, or of every local context.', {
      inputs: { 'groupId?: id': 'A personal or group context.' },
      outputs: { 'groups: object[]': 'The synchronization details of each context.' },
    }),
    tool('getDeviceDetails', 'Read the details of one device that is connected now.', {
      inputs: connectedDevice,
      outputs: { 'device?: object': 'Absent when the device is not connected.' },
    }),
    tool('getGroupDetails', 'Read the membership details of one local data context.', {
      inputs: { 'groupId: id': 'A personal or group context.' },
      outputs: { 'group?: object': 'The membership details.' },
    }),
    tool('getDisconnectedDevices', 'List the known devices without an active connection.', {
      outputs: { 'devices: object[]': 'The devices.' },
    }),
    tool('queryRemoteLogs', 'Read the console logs of a directly connected, authorized device.', {
      inputs: {
        ...connectedDevice,
        'query?: object':
          'Log filters: sinceTimestamp, level, process, search, pageSize and timeoutMs.',
      },
      outputs: {
        'deviceId: id': 'The device that was queried.',
        'truncated: boolean': 'Whether matching rows were left out.',
        'logs: object[]': 'The matching console log rows, newest first.',
        'queriedAt: number': 'When the query completed on this device.',
      },
    }),
    tool(
      'getSyncRecoveryEntries',
      'List the records whose synchronized changes could not be materialized.',
      {
        inputs: { 'dataContextId?: id': 'One context; every context when absent.' },
        outputs: { 'entries: object[]': 'The entries of the sync recovery queue.' },
      },
    ),
  ];
}

function controlTools(): ContractTool[] {
  // One object shared by all the control tools, so it must not be changed in place for one of
  // them. Callers have to check success, as an operation that did not complete can come back as an
  // ordinary result.
  const outputs = {
    'success: boolean': 'Whether the operation completed.',
    'message: string': 'A readable result.',
  };
  // Shared by connecting, disconnecting and deleting. deleteDevice wants a device that is not
  // connected, so a connected one has to be disconnected first.
  const onDevice = { inputs: { 'deviceId: id': 'The target device.' }, outputs };
  // Leaving out the id widens the reset to every local context, so a caller that means one context
  // must make sure the id is set.
  const onContexts = {
    inputs: { 'dataContextId?: id': 'One context; every local context when absent.' },
    outputs,
  };
  // Required, unlike in onContexts: a recovery call works on the queue of one context and cannot
  // span several.
  const context = { 'dataContextId: id': 'The context whose queue holds the entry.' };
  // Covers the time a person takes to decide. If they look at row A and a newer change replaces it
  // with row B, a call with A's id leaves B alone; without the id, only table and record pick the
  // entry.
  const queueRow = {
    'syncRecoveryId?: id':
      'The queue row. When set, a row that was replaced meanwhile is left as it is.',
  };
  // retrySyncRecovery with just a dataContextId retries the whole queue of that context.
  // resolveSyncRecovery requires table and record, so one call decides about one record, which
  // matters because "deleteEverywhere" reaches beyond this device.
  return [
    tool(
      'refreshNetworkInfo',
      'Refresh the network information and the preferred connection choices.',
      { outputs },
    ),
    tool(
      'connectToDevice',
      'Connect directly to one known device, waiting up to 15 seconds for the connection.',
      onDevice,
    ),
    tool('disconnectDevice', 'Close the active connection to one device.', onDevice),
    tool('deleteDevice', 'Forget one known device that is not connected.', onDevice),
    tool('syncGroupNow', 'Notify the connected devices of changes in one data context.', {
      inputs: { 'groupId: id': 'A personal or group context.' },
      outputs,
    }),
    tool('resetChangeTracking', 'Reset change tracking and rebuild it from the rows.', onContexts),
    tool('resetDeviceSyncInfo', 'Clear the sync checkpoints of the other devices.', onContexts),
    tool('retrySyncRecovery', 'Retry one recovery entry, or every entry of a data context.', {
      inputs: {
        ...context,
        'tableName?: string': 'The table of one entry.',
        'recordId?: string': 'The record of one entry.',
        ...queueRow,
      },
      outputs,
    }),
    tool(
      'resolveSyncRecovery',
      "Resolve one recovery entry: keep this device's record, delete it everywhere, or ignore it here.",
      {
        inputs: {
          ...context,
          'tableName: string': "The entry's table.",
          'recordId: string': "The entry's record.",
          'resolution: string': '"keepLocal", "deleteEverywhere" or "ignoreLocal".',
          ...queueRow,
        },
        outputs,
      },
    ),
  ];
}
