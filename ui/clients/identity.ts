import type { ContractConsumer } from '../../sdk/contracts/consumer/consumer';
import { hostContractConsumer } from '../../sdk/contracts/host-client/host-consumer';
import { getIdentityContractDefinition } from '../../sdk/contracts/system/identity';
import type { IdentityContract, IdentityTools } from '../../sdk/contracts/system/identity-shape';

/** Bound to no data context, so that it answers while nobody is signed in. */
export const identityContract = hostContractConsumer<IdentityContract>(
  getIdentityContractDefinition(),
);

export function getIdentityConsumer(): Promise<ContractConsumer<IdentityContract>> {
  return identityContract.get();
}

/** Ask at the moment of each action: tools that are kept die with their link. */
export async function identityTools(): Promise<IdentityTools> {
  return (await getIdentityConsumer()).tools;
}
