import type { PairingState } from '../../sdk/contracts/system/identity-shape';
import { observable } from '../../sdk/events/observable';

/** The members of the Identity contract that run the pairing ceremony. */
export function pairingMembers() {
  return { tools: {}, observables: { state: observable<PairingState>({ phase: 'idle' }) } };
}
