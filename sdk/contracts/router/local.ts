/*
 * Sets up a contract router for calls made on behalf of the signed-in user. It supplies three
 * callbacks: one admits a call and picks its data context, one names the package that provides the
 * contract, and one finds the endpoint. The last two look up the store again from the request's
 * `dataContextId`, and treat a request without one as made before sign-in.
 */
import type { DataContext } from '../../context/data-context';
import type { UserContext } from '../../context/user-context';
import { hasResolverBeforeSignIn } from '../provider/resolvers';
import type { ContractVersion, GetVariable, IContractTransport } from '../types';
import {
  activeProviderIn,
  chooseDataContext,
  replacementIn,
  resolveEndpointIn,
  resolverEndpoint,
} from './data-context';
import { type ContractProviderRouter, createContractProviderRouter } from './router';

export interface LocalRouterOptions {
  /** Waits until somebody has signed in. */
  getUserContext(): Promise<UserContext>;
  /** When absent, no call is answered before sign-in. */
  peekUserContext?(): UserContext | undefined;
  /**
   * When absent, contracts are not limited by id.
   */
  allowedContractIds?: ReadonlySet<string>;
  resolveVariable?(request: {
    dataContext: DataContext;
    variableName: string;
    requestingToolId?: string;
  }): Promise<string | undefined>;
}

/** Answers callers that act as the signed-in user: the window and the command-line tool. */
export function createLocalUserContextContractProviderRouter(
  transport: IContractTransport,
  { getUserContext, peekUserContext, allowedContractIds, resolveVariable }: LocalRouterOptions,
): ContractProviderRouter {
  const isAnswerableBeforeSignIn = ({ contractId, version }: ContractVersion) =>
    peekUserContext && !peekUserContext() && hasResolverBeforeSignIn(contractId, version);

  // Binds the lookup to one data context, so the endpoint's code need not say whose variables it
  // wants.
  const variablesOf = (dataContext: DataContext): GetVariable | undefined =>
    resolveVariable &&
    ((variableName, requestingToolId) =>
      resolveVariable({ dataContext, variableName, requestingToolId }));

  // Waits for sign-in, then throws if the id is neither the user's own store nor one of their
  // groups.
  const dataContextOf = async (dataContextId?: string) =>
    chooseDataContext(await getUserContext(), dataContextId);

  // A call without a data context came before sign-in, and is answered like that, even if the user signs in meanwhile.
  return createContractProviderRouter(transport, {
    allowRequestedProvider: true,

    async authorizeCall(call) {
      // Checked before anything waits for sign-in, so a contract that is not allowed is refused at
      // once.
      if (allowedContractIds && !allowedContractIds.has(call.contractId)) {
        throw new Error(`Permission denied: contract ${call.contractId} is not available locally`);
      }
      if (isAnswerableBeforeSignIn(call)) return { context: {} };
      const dataContext = await dataContextOf(call.dataContextId);
      const { userId } = dataContext.userContext;
      // `replacementIn` adds a version and a package when another version has to answer, and
      // otherwise adds nothing.
      return {
        dataContextId: dataContext.dataContextId,
        ...(await replacementIn(dataContext, call)),
        context: { callerUserId: userId, localUserId: userId, dataContext },
      };
    },

    async resolveProviderPackageId(request) {
      if (!request.dataContextId) return undefined;
      // A package named in the request wins over the active one, and the lookup is skipped.
      if (request.requestedProviderPackageId) return request.requestedProviderPackageId;
      return activeProviderIn(await dataContextOf(request.dataContextId), request);
    },

    async resolveEndpoint(request) {
      if (!request.dataContextId) return resolverEndpoint(undefined, request);
      const dataContext = await dataContextOf(request.dataContextId);
      return resolveEndpointIn(dataContext, request, variablesOf(dataContext));
    },
  });
}
