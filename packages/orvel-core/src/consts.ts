/*
 * Keeps the ids that the package, route and screen share.
 */
import { orvel } from '../package.json';

export const { packageId } = orvel;
export const generalToolsContractId = '00mp287gdomtx12ald8oelyp0';
export const appScreenId = '00my4myqihquq9hhsui0ohpbt';
