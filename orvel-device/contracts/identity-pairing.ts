import { observable } from '../../sdk/events/observable';
import type { PairingState } from '../../sdk/pairing/state';

/** The members of the Identity contract that run the pairing ceremony. */
export function pairingMembers() {
  return { tools: {}, observables: { state: observable<PairingState>({ phase: 'idle' }) } };
}
