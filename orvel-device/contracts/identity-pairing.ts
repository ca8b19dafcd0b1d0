/*
 * Turns a pairing controller into the pairing tools and the state observable of the Identity
 * contract. The tools pass their input on to the controller, which also supplies the observable,
 * so nothing is kept here.
 */
import type { SystemProvider } from '../../sdk/contracts/provider/system-provider';
import type { IdentityContract, IdentityTools } from '../../sdk/contracts/system/identity-shape';
import type { AccessLevel } from '../../sdk/system/levels';
import type { DevicePairingController } from '../pairing/controller';

/**
 * Picks the pairing tools by name, so that a provider can be typed without the tools for keys and
 * session.
 */
export interface PairingContract {
  tools: Pick<IdentityTools, 'startSource' | 'startDestination' | 'approve' | 'reject' | 'cancel'>;
  observables: IdentityContract['observables'];
}

/** The members of the Identity contract that run the pairing ceremony. */
export function pairingMembers(
  controller: DevicePairingController,
  admission: { accessLevel: AccessLevel },
): SystemProvider<PairingContract> {
  // The one admission is spread into each tool, so they all ask for the same access level.
  return {
    tools: {
      startSource: { ...admission, run: ({ code }) => controller.startSource(code) },
      startDestination: { ...admission, run: (given) => controller.startDestination(given) },
      approve: { ...admission, run: ({ sessionId }) => controller.approve(sessionId) },
      reject: { ...admission, run: ({ sessionId }) => controller.reject(sessionId) },
      cancel: { ...admission, run: ({ sessionId }) => controller.cancel(sessionId) },
    },
    observables: { state: controller.state },
  };
}
