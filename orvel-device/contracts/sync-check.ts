import { provideSystemContract } from '../../sdk/contracts/provider/system-provider';
import { getSyncCheckContractDefinition } from '../../sdk/contracts/system/sync-check';
import type { SyncCheckContract } from '../../sdk/contracts/system/sync-check-shape';
import { AccessLevel } from '../../sdk/system/levels';
import { getSyncGaps } from '../diagnostics/stores';
import { getDeviceRuntime } from '../runtime/device-runtime';

export function provideSyncCheck(): void {
  provideSystemContract<SyncCheckContract>(getSyncCheckContractDefinition, async (dataContext) => {
    const runtime = getDeviceRuntime(dataContext.userContext);
    const { syncEngine, statusMonitor } = runtime;
    await statusMonitor.follow();
    return {
      observables: { status: statusMonitor.syncCheckStatus },
      tools: {
        countChanges: {
          accessLevel: AccessLevel.Reader,
          run: async (request) =>
            (await syncEngine.store(dataContext.dataContextId)).countChanges(request),
        },
        getSyncGaps: {
          accessLevel: AccessLevel.Reader,
          run: async ({ dataContextId }) => ({ gaps: await getSyncGaps(runtime, dataContextId) }),
        },
        checkSyncGaps: {
          accessLevel: AccessLevel.Reader,
          async run({ dataContextId }) {
            if (dataContextId) await syncEngine.store(dataContextId); // fails for an unknown one
            return syncEngine.gaps.checkSyncGaps(dataContextId);
          },
        },
        repairSyncGaps: {
          accessLevel: AccessLevel.Owner,
          run: ({ dataContextId, deviceId }) =>
            syncEngine.gaps.repairSyncGaps(dataContextId, deviceId),
        },
      },
    };
  });
}
