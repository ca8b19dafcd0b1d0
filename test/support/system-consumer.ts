/*
 * Wires a contract consumer to a provider router inside one process, over a pair of linked
 * transports. Calls enter on the consumer's side, and the router finds the provider and endpoint
 * in the same data context.
 */
import type { DataContext } from '../../sdk/context/data-context';
import { type ContractShape, createContractConsumer } from '../../sdk/contracts/consumer/consumer';
import { activeProviderIn, resolveEndpointIn } from '../../sdk/contracts/router/data-context';
import { createContractProviderRouter } from '../../sdk/contracts/router/router';
import { inProcessTransportPair } from '../../sdk/contracts/transports';
import type { ContractDefinition } from '../../sdk/contracts/types';

/** Calls a contract through the catalog and the levels, as the user or as one of their packages. */
export function consumerIn<Shape extends ContractShape>(
  dataContext: DataContext,
  definition: ContractDefinition,
  callerPackageId?: string,
) {
  const { dataContextId, userContext } = dataContext;
  const { userId } = userContext;
  // Caller and local user are the same person here. Without a `callerPackageId`, the call counts
  // as the user's own.
  const context = { callerUserId: userId, localUserId: userId, dataContext, callerPackageId };
  const [consumerSide, providerSide] = inProcessTransportPair();
  createContractProviderRouter(providerSide, {
    // Every call gets this same context, whatever it asks for.
    authorizeCall: async () => ({ dataContextId, context }),
    resolveProviderPackageId: (request) => activeProviderIn(dataContext, request),
    resolveEndpoint: (request) => resolveEndpointIn(dataContext, request),
  });
  return createContractConsumer<Shape>(definition, consumerSide, { dataContextId });
}
