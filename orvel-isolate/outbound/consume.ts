import { callDenied, describeCall, isToolRun, parseContractCall } from '../../sdk/contracts/call';
import { strictCallToAnotherDevice } from '../../sdk/contracts/provider/dispatch-authority';
import { isRetirementOf } from '../../sdk/contracts/provider/retired-endpoint-error';
import type {
  Caller,
  ContractCall,
  ContractCallContext,
  ContractEndpointRequest,
  ContractNotify,
  ContractProviderEndpoint,
} from '../../sdk/contracts/types';
import { findContractEntry } from '../../sdk/package-runtime/artifact/lookups';
import { notifyHandlerName } from '../../worker/handler-names';
import type { PackageBuild } from '../build';
import { isForUser, ownCaller } from '../services';
import type { HostCallOrigin } from './host-calls';
import { assertQueryFits } from './query-size';

const ignoreNotification: ContractNotify = async () => {};

/** A package's call or subscription to a contract that it consumes or provides itself. */
export async function consume(message: unknown, origin: HostCallOrigin): Promise<unknown> {
  const { build, deliveries, caller } = origin;
  const call = readCall(message, build);
  if (call.operation === 'unsubscribe') return deliveries.end(notifyHandlerName(call));
  if (call.operation === 'subscribe') return subscribe(call, origin);
  if (!caller) {
    throw new Error(
      `Permission denied: ${describeCall(call)} needs the context of a call that is still running`,
    );
  }
  if (call.targetDeviceId && caller.authority?.strictActionScope) throw strictCallToAnotherDevice();
  if (call.targetDeviceId && !isForUser(build.services, caller.callerUserId)) {
    throw callDenied(call, 'remote callers cannot relay through this device');
  }
  const { reply, endpoint } = await send(call, build, caller, ignoreNotification);
  endpoint.dispose();
  return reply;
}

function readCall(message: unknown, { services }: PackageBuild): ContractCall {
  const call = parseContractCall(message);
  if (call.member === 'table') assertQueryFits(call.operation, call.args, services.limits);
  // Whatever the package says, it stays in its own data context.
  call.dataContextId = services.options.dataContextId;
  if (call.targetDeviceId && !isToolRun(call)) {
    throw new Error(`Contract ${describeCall(call)} cannot be forwarded to a remote device`);
  }
  if (call.targetDeviceId === services.options.getDeviceId()) call.targetDeviceId = undefined;
  return call;
}

/** Subscribes the package. A delivery acts for whoever has caused it, or for the user if that is not known. */
function subscribe(call: ContractCall, { build, deliveries }: HostCallOrigin): Promise<void> {
  const { services } = build;
  const caller = ownCaller(services);
  return deliveries.begin(notifyHandlerName(call), async (deliver) => {
    const { endpoint } = await send(call, build, caller, ({ value }) =>
      deliver(value, services.publisher ?? caller),
    );
    return () => endpoint.dispose();
  });
}

/** Sends the call to its provider. Answers the reply, and the endpoint for the caller to dispose. */
async function send(
  call: ContractCall,
  build: PackageBuild,
  caller: Caller,
  notify: ContractNotify,
) {
  const { contractId, version, dataContextId, targetDeviceId } = call;
  const local = build.services.options.getLocalUserContext();
  const context: ContractCallContext = {
    ...caller,
    localUserId: local?.userId,
    dataContext: local?.dataContext,
    callerPackageId: build.manifest.packageId,
  };
  for (let isFirstTry = true; ; isFirstTry = false) {
    const providerPackageId = chooseProvider(call, build);
    const request = {
      contractId,
      version,
      dataContextId,
      targetDeviceId,
      providerPackageId,
      context,
      notify,
    };
    const endpoint = await resolveEndpoint(request, build);
    try {
      return { reply: await endpoint.handleCall(call, context), endpoint };
    } catch (error) {
      endpoint.dispose();
      if (!isFirstTry || !isRetirementOf(endpoint, error)) throw error;
    }
  }
}

/** The provider that the manifest allows for this call. Nothing if the host is to find one. */
function chooseProvider(call: ContractCall, build: PackageBuild): string | undefined {
  const { contractId, version, providerPackageId: named } = call;
  const { packageId, consumes } = build.manifest;
  if (build.implementationOf(call) && (named ?? packageId) === packageId) return packageId;
  const consumed = findContractEntry(consumes, contractId, version);
  if (!consumed) {
    throw new Error(`Permission denied: the package does not consume ${contractId} v${version}`);
  }
  const { providerPackageIds: allowed = [], fallbackToDefaultProvider } = consumed;
  const takesAnyProvider = allowed.length === 0 || fallbackToDefaultProvider;
  if (named) {
    if (takesAnyProvider || allowed.includes(named)) return named;
    throw new Error(
      `Permission denied: the package does not consume ${contractId} v${version} from ${named}`,
    );
  }
  // A provider that is named but not registered is loaded on demand.
  return build.services.options.registry.selectProvider(consumed)?.providerPackageId ?? allowed[0];
}

async function resolveEndpoint(
  request: ContractEndpointRequest,
  { services }: PackageBuild,
): Promise<ContractProviderEndpoint> {
  const { providerGateway } = services.options;
  if (request.targetDeviceId) return providerGateway.resolveEndpoint(request);
  try {
    return services.resolveEndpoint(request) ?? (await providerGateway.resolveEndpoint(request));
  } catch (error) {
    // The gateway finds only providers in the host, but may have loaded the package that this runtime now has.
    const loadedMeanwhile = services.resolveEndpoint(request);
    if (loadedMeanwhile) return loadedMeanwhile;
    throw error;
  }
}
