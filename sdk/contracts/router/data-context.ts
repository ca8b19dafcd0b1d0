import type { DataContext } from '../../context/data-context';
import type { UserContext } from '../../context/user-context';
import { createContractProviderEndpoint } from '../provider/endpoint';
import { requireContractResolver } from '../provider/resolvers';
import { findServingVersion } from '../registry/serving-version';
import type {
  ContractCall,
  ContractCallAuthorization,
  ContractEndpointRequest,
  ContractProviderEndpoint,
  ContractVersion,
  GetVariable,
} from '../types';
import { resolveRemoteTargetEndpoint } from './remote-endpoint';

/** Answers only a store that the user has: `getDataContext` would create one for any id. */
export function chooseDataContext(userContext: UserContext, dataContextId?: string): DataContext {
  if (!dataContextId || dataContextId === userContext.userId) return userContext.userDataContext;
  if (!userContext.groupIds().includes(dataContextId)) {
    throw new Error(`Permission denied: data context '${dataContextId}' is not available locally`);
  }
  return userContext.getDataContext(dataContextId);
}

export async function activeProviderIn(
  { packageLoader }: DataContext,
  { contractId, version }: ContractVersion,
): Promise<string | undefined> {
  await packageLoader?.whenServing(contractId);
  return packageLoader?.getActiveContractProviderPackageId(contractId, version);
}

/**
 * The version that answers a call from a screen older than the release that runs, and the package that had the call's own
 * version: another one would get what people have typed. Nothing for any other call.
 */
export async function replacementIn(
  { packageLoader }: DataContext,
  call: ContractCall,
): Promise<Pick<ContractCallAuthorization, 'version' | 'providerPackageId'>> {
  if (!packageLoader || call.targetDeviceId) return {};
  const { contractId } = call;
  await packageLoader.whenServing(contractId);
  const { contractRegistry: registry } = packageLoader;
  const providerPackageId =
    call.providerPackageId ?? registry.getLastProviderPackageId(contractId, call.version);
  if (!providerPackageId) return {};
  const version = findServingVersion(registry, call, providerPackageId);
  return version === call.version ? {} : { version, providerPackageId };
}

export async function resolveEndpointIn(
  dataContext: DataContext,
  request: ContractEndpointRequest,
  resolveVariable?: GetVariable,
): Promise<ContractProviderEndpoint> {
  const { userContext, packageLoader } = dataContext;
  return (
    resolveRemoteTargetEndpoint(request, { localDeviceId: userContext.deviceId(), userContext }) ??
    packageLoader?.resolveContractEndpoint(request, { resolveVariable }) ??
    resolverEndpoint(dataContext, request, resolveVariable)
  );
}

/** An endpoint for code of this process, found without a package loader. Before sign-in there is no data context. */
export async function resolverEndpoint(
  dataContext: DataContext | undefined,
  { contractId, version, providerPackageId, context, notify }: ContractEndpointRequest,
  getVariable?: GetVariable,
): Promise<ContractProviderEndpoint> {
  const resolver = requireContractResolver(contractId, version, providerPackageId);
  const resolution = await resolver({ dataContext });
  const toolContext = dataContext &&
    getVariable && { dataContextId: dataContext.dataContextId, getVariable };
  return createContractProviderEndpoint(toolContext ? { ...resolution, toolContext } : resolution, {
    context,
    notify,
  });
}
