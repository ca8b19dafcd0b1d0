import { provideSystemContract } from '../../sdk/contracts/provider/system-provider';
import { getNetworkDiagnosticsContractDefinition } from '../../sdk/contracts/system/network';
import type { NetworkDiagnosticsContract } from '../../sdk/contracts/system/network-shape';
import { AccessLevel } from '../../sdk/system/levels';
import {
  getConnections,
  getDeviceDetails,
  getDisconnectedDevices,
  getOverview,
} from '../diagnostics/devices';
import { queryRemoteLogs } from '../diagnostics/remote-logs';
import { getGroupDetails, getGroupSyncStatus, getSyncRecoveryEntries } from '../diagnostics/stores';
import { getDeviceRuntime } from '../runtime/device-runtime';

const accessLevel = AccessLevel.Reader;

export function provideNetworkDiagnostics(): void {
  provideSystemContract<NetworkDiagnosticsContract>(
    getNetworkDiagnosticsContractDefinition,
    async ({ userContext }) => {
      const runtime = getDeviceRuntime(userContext);
      const { connectionManager, statusMonitor } = runtime;
      await statusMonitor.follow();
      const lastSyncOf = (storeId: string) => statusMonitor.lastSyncOf(storeId);
      return {
        observables: { status: statusMonitor.networkStatus },
        tools: {
          getMeshStats: {
            accessLevel,
            run: ({ limit }) => ({ stats: connectionManager.meshMetrics.snapshot(limit) }),
          },
          getOverview: { accessLevel, run: () => ({ overview: getOverview(runtime) }) },
          getConnections: {
            accessLevel,
            run: async () => ({ connections: await getConnections(runtime) }),
          },
          getGroupSyncStatus: {
            accessLevel,
            async run({ groupId }) {
              await statusMonitor.follow();
              return { groups: await getGroupSyncStatus(runtime, lastSyncOf, groupId) };
            },
          },
          getDeviceDetails: {
            accessLevel,
            run: async ({ deviceId }) => ({ device: await getDeviceDetails(runtime, deviceId) }),
          },
          getGroupDetails: {
            accessLevel,
            run: async ({ groupId }) => ({ group: await getGroupDetails(runtime, groupId) }),
          },
          getDisconnectedDevices: {
            accessLevel,
            run: async () => ({ devices: await getDisconnectedDevices(runtime) }),
          },
          queryRemoteLogs: {
            accessLevel,
            run: ({ deviceId, query }) => queryRemoteLogs(connectionManager, deviceId, query),
          },
          getSyncRecoveryEntries: {
            accessLevel,
            run: async ({ dataContextId }) => ({
              entries: await getSyncRecoveryEntries(runtime, dataContextId),
            }),
          },
        },
      };
    },
  );
}
