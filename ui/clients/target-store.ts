// The store that a contract's calls are for.
import { getDefaultDataContext } from '../../sdk/context/current';
import type { HostContractOptions } from '../../sdk/contracts/host-client/host-contract-link';

/** No store, since the call is about the device as a whole. It is answered while nobody is signed in, too. */
export const NO_STORE: HostContractOptions = { dataContextId: () => undefined };

/** The store that this page shows. Another one always means a new page. */
export const ACTIVE_STORE: HostContractOptions = {
  dataContextId: async () => (await getDefaultDataContext()).dataContextId,
};
