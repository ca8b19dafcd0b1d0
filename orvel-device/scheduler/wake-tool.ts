import type { DataContext } from '../../sdk/context/data-context';
import type { IPackageLoader } from '../../sdk/context/types';
import type { UserContext } from '../../sdk/context/user-context';
import { packageLoaderOf } from '../../sdk/contracts/catalog/describe';
import { isRetirementOf } from '../../sdk/contracts/provider/retired-endpoint-error';
import { chooseDataContext, resolveEndpointIn } from '../../sdk/contracts/router/data-context';
import type { ContractProviderEndpoint } from '../../sdk/contracts/types';
import { findImplementation } from '../../sdk/package-runtime/artifact/lookups';
import { isBehindStoredTables } from '../../sdk/package-runtime/gateways/stored-tables';
import { fromJSONString } from '../../sdk/util/serial-json';
import { nextTurn } from '../../sdk/util/timers';
import type { Schedule } from './schedules';

export type WakeOutcome =
  | { kind: 'answered' }
  | { kind: 'failed'; error: unknown }
  /** The tool has not run to its end: its package, worker or group is not there at present. */
  | { kind: 'missed'; error: unknown };

/** Runs a scheduled tool on the package that scheduled it, for whoever had called that. */
export async function wakeTool(userContext: UserContext, schedule: Schedule): Promise<WakeOutcome> {
  const { contractId, dataContextId, packageId, toolName, payload } = schedule;
  const { userId } = userContext;
  let endpoint: ContractProviderEndpoint | undefined;
  try {
    const dataContext = chooseDataContext(userContext, dataContextId);
    const loader = packageLoaderOf(dataContext);
    await loader.catalogReady; // by then the store's packages have loaded
    const version = findVersion(loader, packageId, schedule) ?? schedule.version;
    const address = { contractId, version, dataContextId, providerPackageId: packageId };
    const { callerUserId = userId } = schedule;
    const caller = { callerUserId, localUserId: userId, callerPackageId: packageId };
    const context = { ...caller, dataContext };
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
      !endpoint ||
      isRetirementOf(endpoint, error) ||
      (await hasLostWorker(userContext, schedule)) ||
      (await waitsForRelease(userContext, schedule));
    return { kind: isMissed ? 'missed' : 'failed', error };
  } finally {
    endpoint?.dispose();
  }
}

type ToolName = Pick<Schedule, 'contractId' | 'version' | 'toolName'>;

/** The contract's version that serves the package's tool: a release may have replaced the one that its code names. */
export function findVersion(
  { contractRegistry, isolatedRuntime }: IPackageLoader,
  packageId: string,
  { contractId, version, toolName }: ToolName,
): number | undefined {
  const { provides = [] } = isolatedRuntime?.getManifest?.(packageId) ?? {};
  const later = contractRegistry
    .getProvidedVersions(contractId, packageId)
    .filter((each) => each >= version);
  return later.find((each) => {
    // The definition leaves out the private tools, as reminders mostly are.
    const defined = contractRegistry.getProviderDefinition(contractId, each, packageId);
    const served = findImplementation(provides, { contractId, version: each });
    return [defined, served].some((one) => one?.tools.some(({ name }) => name === toolName));
  });
}

async function hasLostWorker(userContext: UserContext, schedule: Schedule): Promise<boolean> {
  await nextTurn(); // a worker's open calls fail before its health tells of its end
  const runtime = storeOf(userContext, schedule).packageLoader?.isolatedRuntime;
  const status = runtime?.getPackageHealth?.(schedule.packageId)?.status;
  return status === 'down' || status === 'starting';
}

async function waitsForRelease(userContext: UserContext, schedule: Schedule): Promise<boolean> {
  const store = storeOf(userContext, schedule);
  const manifest = store.packageLoader?.isolatedRuntime?.getManifest?.(schedule.packageId);
  return manifest !== undefined && isBehindStoredTables(store, manifest);
}

function storeOf(userContext: UserContext, { dataContextId }: Schedule): DataContext {
  return userContext.groupDataContexts.get(dataContextId) ?? userContext.userDataContext;
}
