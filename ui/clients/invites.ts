import { getUserContext } from '../../sdk/context/current';
import { hostContract } from '../../sdk/contracts/host-client/host-contract';
import type { InvitesContract } from '../../sdk/contracts/system/invites-shape';
import { invitesContractId } from '../../sdk/system/ids';

/** The host's invites. Calls wait, without a limit, until somebody has signed in. */
export const invitesContract = hostContract<InvitesContract>(invitesContractId, 1, {
  // Invites live in the personal store, whose id is the user's, whichever group is active.
  dataContextId: async () => (await getUserContext()).userId,
});
