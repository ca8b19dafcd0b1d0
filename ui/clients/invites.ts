import { getUserContext } from '../../sdk/context/current';
import type { ContractConsumer } from '../../sdk/contracts/consumer/consumer';
import { hostContractConsumer } from '../../sdk/contracts/host-client/host-consumer';
import { getInvitesContractDefinition } from '../../sdk/contracts/system/invites';
import type { InvitesContract, InviteTools } from '../../sdk/contracts/system/invites-shape';

// Invites live in the personal store, whose id is the user's, whichever group is active.
const invitesContract = hostContractConsumer<InvitesContract>(getInvitesContractDefinition(), {
  dataContextId: async () => (await getUserContext()).userId,
});

/** Waits, without a limit, until somebody has signed in. */
export function getInvitesConsumer(): Promise<ContractConsumer<InvitesContract>> {
  return invitesContract.get();
}

/** Ask at the moment of each action: tools that are kept die with their link. */
export async function inviteTools(): Promise<InviteTools> {
  return (await getInvitesConsumer()).tools;
}
