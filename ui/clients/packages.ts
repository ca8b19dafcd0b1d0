/*
 * Makes the typed client through which other modules call and observe the packages contract for
 * the active store.
 */
import { hostContract } from '../../sdk/contracts/host-client/host-contract';
import type { PackagesContract } from '../../sdk/contracts/system/packages-shape';
import { packagesContractId } from '../../sdk/system/ids';
import { ACTIVE_STORE } from './target-store';

export const packagesContract = hostContract<PackagesContract>(packagesContractId, 1, ACTIVE_STORE);
