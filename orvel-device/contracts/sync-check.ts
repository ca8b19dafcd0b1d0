/*
 * Lets members count changes in a store and look for sync gaps, and lets the owner repair them.
 * Counting is the costly part, so it runs through a queue keyed by the caller's user id. That
 * queue belongs to the module, so one person's counts in different groups also wait for each
 * other.
 */
import {
  ownerTool,
  provideSystemContract,
  readerTool,
} from '../../sdk/contracts/provider/system-provider';
import { getSyncCheckContractDefinition } from '../../sdk/contracts/system/sync-check';
import type { SyncCheckContract } from '../../sdk/contracts/system/sync-check-shape';
import { KeyedQueue } from '../../sdk/util/keyed-queue';
import { getSyncGaps } from '../diagnostics/stores';
import { getDeviceRuntime } from '../runtime/device-runtime';

/** The counts of each person, one at a time: all at once would hold up everything else for seconds. */
const countsByUserId = new KeyedQueue<string | undefined>();

export function provideSyncCheck(): void {
  provideSystemContract<SyncCheckContract>(getSyncCheckContractDefinition, async (dataContext) => {
    const runtime = getDeviceRuntime(dataContext.userContext);
    const { connectionManager, syncEngine, statusMonitor } = runtime;
    await statusMonitor.follow();
    return {
      observables: { status: statusMonitor.syncCheckStatus },
      tools: {
        countChanges: readerTool(
          (request, { incomingCallContext: { callerUserId, callerDeviceId } }) =>
            countsByUserId.run(callerUserId, async () => {
              // Looked up once the queue reaches this request, not when it came in, so a device
              // that has left in the meantime gets an error instead of a count.
              const link = callerDeviceId ? connectionManager.getLink(callerDeviceId) : undefined;
              if (callerDeviceId && !link)
                throw new Error('The device that asked is no longer connected');
              // Stays undefined for a call that names no device, which then counts without waiting
              // for turns.
              const turn = link && (() => link.turn());
              await turn?.();
              const store = await syncEngine.store(dataContext.dataContextId);
              // The store gets the same function, so a long count can wait for a turn between its
              // steps.
              return store.countChanges(request, turn);
            }),
        ),
        getSyncGaps: readerTool(async ({ dataContextId }) => ({
          gaps: await getSyncGaps(runtime, dataContextId),
        })),
        checkSyncGaps: readerTool(async ({ dataContextId }) => {
          if (dataContextId) await syncEngine.store(dataContextId); // fails for an unknown one
          return syncEngine.gaps.checkSyncGaps(dataContextId);
        }),
        repairSyncGaps: ownerTool(({ dataContextId, deviceId }) =>
          syncEngine.gaps.repairSyncGaps(dataContextId, deviceId),
        ),
      },
    };
  });
}
