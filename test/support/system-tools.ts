import type { DataContext } from '../../sdk/context/data-context';
import type { ContractShape, UntypedContract } from '../../sdk/contracts/consumer/consumer';
import { membersByName } from '../../sdk/contracts/consumer/consumer';
import { resolveEndpointIn } from '../../sdk/contracts/router/data-context';
import type { ContractCallContext, ContractDefinition } from '../../sdk/contracts/types';

/** The context of a call that the store's own user makes, or somebody on their behalf. */
export function callerIn(
  dataContext: DataContext,
  caller: ContractCallContext = {},
): ContractCallContext {
  const { userId } = dataContext.userContext;
  return { callerUserId: userId, localUserId: userId, dataContext, ...caller };
}

/** A contract's tools in one store, behind the real admission and argument check. */
export function toolsIn<Shape extends ContractShape = UntypedContract>(
  dataContext: DataContext,
  { contractId, version, tools }: ContractDefinition,
  caller?: ContractCallContext,
): Shape['tools'] {
  const context = callerIn(dataContext, caller);
  const address = { contractId, version, dataContextId: dataContext.dataContextId };
  return membersByName(tools, ({ name }) => async (...args: unknown[]) => {
    const request = { ...address, context, notify: async () => {} };
    const endpoint = await resolveEndpointIn(dataContext, request);
    const run = { member: 'tool', operation: 'run', name, args } as const;
    return endpoint.handleCall({ ...address, ...run }, context).finally(() => endpoint.dispose());
  });
}
