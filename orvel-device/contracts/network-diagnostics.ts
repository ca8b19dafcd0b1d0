/*
 * Gives readers a view of the device's network: connections, devices, groups, remote logs and
 * recovery entries. The setup takes the runtime once and the tools share it, together with the
 * status monitor that feeds both the live status and the last sync times. Apart from the mesh
 * statistics, the answers are put together by functions of the diagnostics modules.
 */
import { provideSystemContract, readerTool } from '../../sdk/contracts/provider/system-provider';
import { getNetworkDiagnosticsContractDefinition } from '../../sdk/contracts/system/network';
import type { NetworkDiagnosticsContract } from '../../sdk/contracts/system/network-shape';
import {
  getConnections,
  getDeviceDetails,
  getDisconnectedDevices,
  getOverview,
} from '../diagnostics/devices';
import { queryRemoteLogs } from '../diagnostics/remote-logs';
import { getGroupDetails, getGroupSyncStatus, getSyncRecoveryEntries } from '../diagnostics/stores';
import { getDeviceRuntime } from '../runtime/device-runtime';

export function provideNetworkDiagnostics(): void {
  provideSystemContract<NetworkDiagnosticsContract>(
    getNetworkDiagnosticsContractDefinition,
    async ({ userContext }) => {
      const runtime = getDeviceRuntime(userContext);
      const { connectionManager, statusMonitor } = runtime;
      // Has to settle before the contract exists: if it rejects, the setup rejects too and hands
      // out no tools.
      await statusMonitor.follow();
      // Passed on as an arrow function so that lastSyncOf is still called on statusMonitor when
      // getGroupSyncStatus uses it as a plain callback.
      const lastSyncOf = (storeId: string) => statusMonitor.lastSyncOf(storeId);
      return {
        observables: { status: statusMonitor.networkStatus },
        tools: {
          getMeshStats: readerTool(({ limit }) => ({
            stats: connectionManager.meshMetrics.snapshot(limit),
          })),
          getOverview: readerTool(() => ({ overview: getOverview(runtime) })),
          getConnections: readerTool(async () => ({ connections: await getConnections(runtime) })),
          getGroupSyncStatus: readerTool(async ({ groupId }) => {
            // Awaited again on each call, so the sync times are read after it has settled; a
            // rejection here fails this one call.
            await statusMonitor.follow();
            return { groups: await getGroupSyncStatus(runtime, lastSyncOf, groupId) };
          }),
          getDeviceDetails: readerTool(async ({ deviceId }) => ({
            device: await getDeviceDetails(runtime, deviceId),
          })),
          getGroupDetails: readerTool(async ({ groupId }) => ({
            group: await getGroupDetails(runtime, groupId),
          })),
          getDisconnectedDevices: readerTool(async () => ({
            devices: await getDisconnectedDevices(runtime),
          })),
          queryRemoteLogs: readerTool(({ deviceId, query }) =>
            queryRemoteLogs(connectionManager, deviceId, query),
          ),
          getSyncRecoveryEntries: readerTool(async ({ dataContextId }) => ({
            entries: await getSyncRecoveryEntries(runtime, dataContextId),
          })),
        },
      };
    },
  );
}
