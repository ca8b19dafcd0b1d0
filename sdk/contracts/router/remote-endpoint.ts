import type { UserContext } from '../../context/user-context';
import { processState } from '../../util/process-slot';
import { describeCall, isToolRun } from '../call';
import { CONTRACT_REQUEST_CHANNEL } from '../channels';
import { isSystemContractId } from '../system-contracts';
import type {
  ContractCallContext,
  ContractEndpointRequest,
  ContractProviderEndpoint,
  IContractTransport,
} from '../types';

export interface RemoteTarget {
  deviceId: string;
  dataContextId: string;
}

/** Gives a transport whose calls reach that device's remote router. */
export type RemoteContractTransportFactory = (
  target: RemoteTarget,
) => IContractTransport | Promise<IContractTransport>;

/** Answers whether a direct connection to the device exists or could be made. */
export type RemoteDeviceConnector = (target: RemoteTarget) => Promise<boolean>;

/** Filled by the device runtime, which alone knows connections. */
const hooks = processState<{
  defaultFactory?: RemoteContractTransportFactory;
  factoriesByUserContext: WeakMap<UserContext, RemoteContractTransportFactory | undefined>;
  connectorsByUserContext: WeakMap<UserContext, RemoteDeviceConnector | undefined>;
}>('@orvel-app/orvel-sdk/remote-contract-hooks', () => ({
  factoriesByUserContext: new WeakMap(),
  connectorsByUserContext: new WeakMap(),
}));

/** An endpoint when the request is for another device; nothing when it is for this one. */
export function resolveRemoteTargetEndpoint(
  request: ContractEndpointRequest,
  { localDeviceId, userContext }: { localDeviceId?: string; userContext?: UserContext },
): ContractProviderEndpoint | undefined {
  if (!request.targetDeviceId || request.targetDeviceId === localDeviceId) return undefined;
  return createRemoteContractEndpoint(request, getRemoteContractTransportFactory(userContext));
}

/** Forwards tool runs. The caller's context stays here: the other device goes by the connection. */
export function createRemoteContractEndpoint(
  request: ContractEndpointRequest,
  factory = hooks.defaultFactory,
): ContractProviderEndpoint {
  const { targetDeviceId: deviceId, dataContextId } = request;
  if (!deviceId) throw new Error('Remote contract endpoint requires a target device id');
  assertNoPackageCallsSystem(request.contractId, request.context);
  if (!dataContextId) {
    throw new Error('Remote contract endpoint requires an authorized data context id');
  }
  if (!factory) {
    throw new Error(
      `Cannot reach device ${deviceId}: no remote contract transport is registered on this host`,
    );
  }

  let isDisposed = false;
  return {
    async handleCall(call, context = request.context) {
      if (isDisposed) throw new Error(`Remote contract endpoint for ${deviceId} is disposed`);
      if (!isToolRun(call)) {
        throw new Error(`Contract ${describeCall(call)} cannot be forwarded to a remote device`);
      }
      assertNoPackageCallsSystem(call.contractId, request.context);
      assertNoPackageCallsSystem(call.contractId, context);
      const { targetDeviceId: _, ...forwarded } = call;
      const transport = await factory({ deviceId, dataContextId });
      return transport.emit(CONTRACT_REQUEST_CHANNEL, { ...forwarded, dataContextId });
    },
    dispose() {
      isDisposed = true;
    },
  };
}

/** Refuses packages another device's system contracts: over there they would pass for the user. */
function assertNoPackageCallsSystem(contractId: string, context: ContractCallContext): void {
  if (!context.callerPackageId || !isSystemContractId(contractId)) return;
  throw new Error(
    `Permission denied: packages cannot call system contract ${contractId} on another device`,
  );
}

/** Sets how other devices are reached, for one user context or as the default. No factory removes what is set. */
export function setRemoteContractTransportFactory(
  factory: RemoteContractTransportFactory | undefined,
  { userContext }: { userContext?: UserContext } = {},
): void {
  if (userContext) hooks.factoriesByUserContext.set(userContext, factory);
  else hooks.defaultFactory = factory;
}

export function getRemoteContractTransportFactory(
  userContext?: UserContext,
): RemoteContractTransportFactory | undefined {
  return (userContext && hooks.factoriesByUserContext.get(userContext)) ?? hooks.defaultFactory;
}

export function setRemoteDeviceConnector(
  connector: RemoteDeviceConnector | undefined,
  userContext: UserContext,
): void {
  hooks.connectorsByUserContext.set(userContext, connector);
}

/** Whether a direct connection exists or could be made. Nothing is sent over it. */
export async function connectToRemoteDevice(
  target: RemoteTarget,
  userContext: UserContext,
): Promise<boolean> {
  return (await hooks.connectorsByUserContext.get(userContext)?.(target)) ?? false;
}
