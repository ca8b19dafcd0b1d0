/*
 * Answers contract calls that arrive from another device, either through a router that lasts as
 * long as the connection or one call at a time. Both ways authorise the call first, run it in the
 * data context that the authorisation names, and check the caller's rights again before the answer
 * leaves. The router keeps endpoints between calls, while the single-call path resolves a provider
 * for each call and keeps nothing.
 */
import type { UserContext } from '../../context/user-context';
import type { DeviceInfo } from '../../data/devices/device-records';
import { parseContractCall } from '../call';
import { createContractProvider } from '../provider/provider';
import { requireContractResolver } from '../provider/resolvers';
import type { ContractCall, ContractCallAuthorization, IContractTransport } from '../types';
import { activeProviderIn, chooseDataContext, resolveEndpointIn } from './data-context';
import {
  authorizeRemoteAnswer,
  authorizeRemoteContractCall,
  remoteCallContext,
} from './remote-authorization';
import { isSelfTrustedContractCaller } from './remote-caller';
import { type ContractProviderRouter, createContractProviderRouter } from './router';

export interface RemoteCaller {
  userContext: UserContext;
  remoteIdentity: DeviceInfo;
}

/** Answers the calls of one verified device connection. Dispose it when the connection closes. */
export function createUserContextContractProviderRouter(
  transport: IContractTransport,
  { userContext, remoteIdentity }: RemoteCaller,
): ContractProviderRouter {
  // Notifies only the user's own devices: one may stop being that while its connection lasts.
  const toOwnDevices: IContractTransport = {
    on: (channel, handler) => transport.on(channel, handler),
    // A withheld notification resolves to undefined instead of rejecting, so the provider that
    // sent it sees no error.
    emit: async (channel, notification) =>
      (await isSelfTrustedContractCaller(userContext, remoteIdentity))
        ? transport.emit(channel, notification)
        : undefined,
  };
  return createContractProviderRouter(toOwnDevices, {
    context: remoteCallContext(userContext.userDataContext, remoteIdentity),
    authorizeCall: (call) => authorizeRemoteContractCall(call, userContext, remoteIdentity),
    authorizeAnswer: (call) => authorizeRemoteAnswer(call, userContext, remoteIdentity),
    // Asked only when the authorisation names no package; by then the request carries the
    // authorised data context, not the one the caller wished for.
    resolveProviderPackageId: (request) =>
      activeProviderIn(chooseDataContext(userContext, request.dataContextId), request),
    resolveEndpoint: (request) =>
      resolveEndpointIn(chooseDataContext(userContext, request.dataContextId), request),
  });
}

/** Authorises and answers one call from another device. Subscriptions need a router. */
export async function handleContractCall(
  message: ContractCall,
  { userContext, remoteIdentity }: RemoteCaller,
): Promise<unknown> {
  const call = parseContractCall(message);
  const authorization = await authorizeRemoteContractCall(call, userContext, remoteIdentity);
  // Overwrites the caller's dataContextId even with undefined: a call that asks for 'g' under an
  // authorisation without a data context goes on without one.
  const routedCall = { ...call, dataContextId: authorization.dataContextId };
  const answer = await answerOnce(routedCall, userContext, authorization);
  // The provider has finished by now, so a refusal here withholds the answer but undoes none of
  // its work.
  await authorizeRemoteAnswer(routedCall, userContext, remoteIdentity);
  return answer;
}

async function answerOnce(
  call: ContractCall,
  userContext: UserContext,
  { dataContextId, providerPackageId, context = {} }: ContractCallAuthorization,
): Promise<unknown> {
  const { contractId, version } = call;
  const dataContext = chooseDataContext(userContext, dataContextId);
  const { packageLoader } = dataContext;
  // Without a package loader the provider comes straight from a resolver, and there is no endpoint
  // to dispose.
  if (!packageLoader) {
    const resolver = requireContractResolver(contractId, version, providerPackageId);
    return createContractProvider(await resolver({ dataContext }))(call, context);
  }
  const endpoint = await packageLoader.resolveContractEndpoint({
    contractId,
    version,
    providerPackageId: providerPackageId ?? (await activeProviderIn(dataContext, call)),
    dataContextId,
    context,
    // The endpoint lives for this one call, so its notifications are dropped.
    notify: async () => {},
  });
  try {
    // The await matters: a bare return would run the finally block and dispose the endpoint while
    // the call is still in progress.
    return await endpoint.handleCall(call, context);
  } finally {
    endpoint.dispose();
  }
}
