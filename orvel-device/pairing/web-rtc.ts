import { DEVICE_PAIRING_MAX_ICE_CANDIDATES_PER_ROLE as MAX_CANDIDATES } from '../../sdk/pairing/constants';
import { PAIRING_OUT_OF_ORDER_MESSAGE } from '../../sdk/pairing/signals';
import { webRtcPairingTransportBinding } from '../../sdk/pairing/transcript';
import { errorMessage } from '../../sdk/util/errors';
import type { Ceremony } from './ceremony';
import { PairingChannel } from './channel';
import type { SignalExchange } from './signal-exchange';
import { TEXTS } from './texts';
import type { CreateWebRtcSession } from './types';

/** Opens a data channel, bound to the certificates of both ends. The source makes the offer. */
export async function openDataChannel(
  ceremony: Ceremony,
  signals: SignalExchange,
  createSession: CreateWebRtcSession,
): Promise<PairingChannel> {
  const initiator = ceremony.role === 'source';
  const sdpByType = { offer: '', answer: '' };
  let sentCandidateCount = 0;

  const iceServers = await signals.getIceServers();
  const session = await ceremony.acquire(
    createSession({
      connectionId: ceremony.sessionId,
      initiator,
      iceServers,
      onLocalDescription({ type, sdp }) {
        sdpByType[type] = sdp;
        // Written twice for the compiler, which ties a kind to its payload only by a literal.
        if (type === 'offer') signals.send({ kind: type, payload: { type, sdp } });
        else signals.send({ kind: type, payload: { type, sdp } });
      },
      onLocalCandidate(payload) {
        if (++sentCandidateCount <= MAX_CANDIDATES) signals.send({ kind: 'candidate', payload });
      },
    }),
  );

  // Goes on after the channel has opened: candidates may be late, and the room's end must be heard.
  async function followSignals(): Promise<never> {
    for (let candidateCount = 0; ; ) {
      const signal = await signals.receive(initiator ? 'answer' : 'offer', 'candidate');
      if (signal.kind === 'candidate') {
        if (++candidateCount > MAX_CANDIDATES) throw new Error(TEXTS.unexpected);
        session.addRemoteCandidate(signal.payload);
      } else {
        if (sdpByType[signal.kind]) throw new Error(PAIRING_OUT_OF_ORDER_MESSAGE);
        sdpByType[signal.kind] = signal.payload.sdp;
        session.setRemoteDescription(signal.payload);
      }
    }
  }
  followSignals().catch(ceremony.fail);

  await ceremony.wait(session.peer.whenOpen()).catch((reason) => {
    ceremony.assertRunning();
    console.warn("The pairing's data channel did not open:", errorMessage(reason));
    throw new Error(TEXTS.noChannel);
  });
  const transportBinding = webRtcPairingTransportBinding(sdpByType.offer, sdpByType.answer);
  return new PairingChannel(ceremony, session.peer, { transport: 'wrtc', transportBinding });
}
