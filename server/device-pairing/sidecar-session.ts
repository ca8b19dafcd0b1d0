/*
 * Translates between the sidecar's single signal callback and the separate callbacks and methods
 * of a pairing session. It waits for the sidecar to be ready, then splits outgoing signals into
 * candidates and descriptions and wraps incoming ones again.
 */
import type { WebRtcSession, WebRtcSessionInput } from '../../orvel-device/pairing/types';
import type { WebRTCSidecar } from '../../orvel-device/sidecar/web-rtc-sidecar';
import { pairingIceCandidateSchema } from '../../sdk/pairing/elements';
import { getWebRtcSidecar } from '../runtime-boot/sidecar';

/** A data channel for one ceremony. The sidecar itself outlives it. */
export async function createScopedSidecarPairingSession(
  { onLocalCandidate, onLocalDescription, ...options }: WebRtcSessionInput,
  sidecar: WebRTCSidecar = getWebRtcSidecar(),
): Promise<WebRtcSession> {
  await sidecar.whenReady();
  const session = sidecar.createPairingSession({
    ...options,
    onSignal(signal) {
      if (signal.type === 'candidate') {
        const candidate = pairingIceCandidateSchema.parse(signal.candidate);
        // A candidate is held until whenDescribed resolves, while a description is passed on at
        // once.
        return void session.peer.whenDescribed().then(() => onLocalCandidate(candidate));
      }
      if (!signal.sdp.sdp) throw new Error("The sidecar's description held no SDP");
      onLocalDescription({ type: signal.type, sdp: signal.sdp.sdp });
    },
  });
  return {
    peer: session.peer,
    // The whole description is nested under sdp, the same shape that onSignal reads as
    // signal.sdp.sdp.
    setRemoteDescription: (sdp) => session.signal({ type: sdp.type, sdp }),
    addRemoteCandidate: (candidate) => session.signal({ type: 'candidate', candidate }),
    dispose: () => session.dispose(),
  };
}
