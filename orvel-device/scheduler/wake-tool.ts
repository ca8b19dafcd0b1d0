import type { UserContext } from '../../sdk/context/user-context';
import { isRetirementOf } from '../../sdk/contracts/provider/retired-endpoint-error';
import { chooseDataContext, resolveEndpointIn } from '../../sdk/contracts/router/data-context';
import type { ContractProviderEndpoint } from '../../sdk/contracts/types';
import { fromJSONString } from '../../sdk/util/serial-json';
import { nextTurn } from '../../sdk/util/timers';
import type { Schedule } from './schedules';

export type WakeOutcome =
  | { kind: 'answered' }
  | { kind: 'failed'; error: unknown }
  /** The tool has not run to its end: its package, worker or group is not there at present. */
  | { kind: 'missed'; error: unknown };

/** Runs a scheduled tool as the user of this device, on the package that scheduled it. */
export async function wakeTool(userContext: UserContext, schedule: Schedule): Promise<WakeOutcome> {
  const { contractId, version, dataContextId, packageId, toolName, payload } = schedule;
  const address = { contractId, version, dataContextId, providerPackageId: packageId };
  const { userId } = userContext;
  let endpoint: ContractProviderEndpoint | undefined;
  try {
    const dataContext = chooseDataContext(userContext, dataContextId);
    const caller = { callerUserId: userId, localUserId: userId, callerPackageId: packageId };
    const context = { ...caller, dataContext };
    // This waits until the store's packages have loaded.
    endpoint = await resolveEndpointIn(dataContext, {
      ...address,
      context,
      notify: async () => {},
    });
    const args = payload === undefined ? [] : [fromJSONString(payload)];
    const run = { member: 'tool', operation: 'run', name: toolName, args } as const;
    await endpoint.handleCall({ ...address, ...run }, context);
    return { kind: 'answered' };
  } catch (error) {
    const isMissed =
      !endpoint || isRetirementOf(endpoint, error) || (await hasLostWorker(userContext, schedule));
    return { kind: isMissed ? 'missed' : 'failed', error };
  } finally {
    endpoint?.dispose();
  }
}

async function hasLostWorker(userContext: UserContext, schedule: Schedule): Promise<boolean> {
  const { dataContextId, packageId } = schedule;
  await nextTurn(); // a worker's open calls fail before its health tells of its end
  const store = userContext.groupDataContexts.get(dataContextId) ?? userContext.userDataContext;
  const status = store.packageLoader?.isolatedRuntime?.getPackageHealth?.(packageId)?.status;
  return status === 'down' || status === 'starting';
}
