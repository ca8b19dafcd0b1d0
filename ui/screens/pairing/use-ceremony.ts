import { useEffect, useRef } from 'react';
import type { IdentityTools } from '../../../sdk/contracts/system/identity-shape';
import { isPairingOver, type PairingState } from '../../../sdk/pairing/state';
import { useHostValue } from '../../base/hooks/use-host-value';
import { identityContract } from '../../clients/identity';

export interface CeremonyControls {
  state: PairingState;
  /** The host goes on publishing a result for a while. It is news only where its ceremony was on show. */
  hasOwnResult: boolean;
  start(call: (tools: IdentityTools) => Promise<PairingState>): Promise<void>;
  decide(decision: 'approve' | 'reject'): Promise<void>;
  /** Ends the ceremony, and leaves the screen whatever comes of that. */
  cancel(): Promise<void>;
}

const IDLE: PairingState = { phase: 'idle' };

/** The ceremony that the host publishes: "idle" while the link to it is down. */
export function useDevicePairingState(): PairingState {
  return useHostValue(identityContract.observables.state) ?? IDLE;
}

/** The published ceremony and what a screen can do to it. A screen that goes away cancels it. */
export function usePairingActions(onExit: () => void): CeremonyControls {
  const state = useDevicePairingState();
  const guard = usePairingSessionGuard(state);
  return {
    state,
    hasOwnResult: isPairingOver(state.phase) && state.sessionId === guard.recorded.sessionId,
    async start(call) {
      guard.recorded = await call(identityContract.tools);
      if (!guard.isShown) await cancelQuietly(guard.recorded);
    },
    async decide(decision) {
      const { sessionId } = guard.recorded;
      if (sessionId) await identityContract.tools[decision]({ sessionId });
    },
    async cancel() {
      guard.recorded = { ...guard.recorded, phase: 'idle' }; // or leaving would cancel again
      await cancelQuietly(guard.recorded);
      onExit();
    },
  };
}

function usePairingSessionGuard(state: PairingState) {
  const guard = useRef({ recorded: IDLE, isShown: true }).current;
  useEffect(() => {
    const isNews = !isPairingOver(state.phase) || state.sessionId === guard.recorded.sessionId;
    if (state.sessionId && isNews) guard.recorded = state;
  }, [guard, state]);
  useEffect(() => {
    guard.isShown = true;
    return () => {
      guard.isShown = false;
      const { phase } = guard.recorded;
      if (phase !== 'idle' && !isPairingOver(phase)) void cancelQuietly(guard.recorded);
    };
  }, [guard]);
  return guard;
}

/** Cancels a ceremony, if it can be reached. Otherwise it expires by itself. */
async function cancelQuietly({ sessionId }: PairingState): Promise<void> {
  if (!sessionId) return;
  await identityContract.tools.cancel({ sessionId }).catch(() => {});
}
