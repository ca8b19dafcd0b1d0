/*
 * Makes the client for version 1 of the host's identity contract, with the options in `NO_STORE`.
 */
import { hostContract } from '../../sdk/contracts/host-client/host-contract';
import type { IdentityContract } from '../../sdk/contracts/system/identity-shape';
import { identityContractId } from '../../sdk/system/ids';
import { NO_STORE } from './target-store';

export const identityContract = hostContract<IdentityContract>(identityContractId, 1, NO_STORE);
