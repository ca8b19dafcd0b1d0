/*
 * Answers WebRTC offers from another process in two ways: through the sidecar with a sealed
 * connection on top, and with the library alone. Both gather all network candidates before they
 * answer, so one exchange of offer and answer is enough and no signals need to follow. Sealed
 * bytes are counted here, while the bare channel confirms arrival by returning texts.
 */
import { PeerConnection } from 'node-datachannel';
import { installHostCodecs } from '../../orvel-device/native/codecs';
import { WebRTCSidecar } from '../../orvel-device/sidecar/web-rtc-sidecar';
import { Device } from '../../sdk/device-links/device';
import type { WebRtcSignal } from '../../sdk/device-links/sidecar/sidecar-wire';
import { wrapWrtc } from '../../sdk/device-links/wire/wrap-binary-peer';
import { TrustLevel } from '../../sdk/system/levels';
import { serveCommands } from '../../test/support/commands';
import { countBytes } from '../byte-stream';

installHostCodecs();
/**
 * There is one bare connection for the life of the process, so answerBare is meant for a single
 * offer.
 */
const bare = new PeerConnection('bare', { iceServers: [], bindAddress: '127.0.0.1' });

const commands = {
  /** Answers the sealed link's offer. */
  async answerSealed(binaryPath: string, connectionId: string, offer: WebRtcSignal[]) {
    const sidecar = new WebRTCSidecar({ binaryPath });
    await sidecar.whenReady();
    const answer: WebRtcSignal[] = [];
    // Signals come one by one through this callback; they are gathered into the array that is sent
    // back whole.
    const onSignal = (signal: WebRtcSignal) => void answer.push(signal);
    const { peer } = sidecar.createPairingSession({
      connectionId,
      initiator: false,
      iceServers: [],
      onSignal,
    });
    const connection = wrapWrtc(
      connectionId,
      peer,
      new Device(),
      false,
      async () => TrustLevel.Known,
    );
    // Counting is set up before the offer is applied, so that it is in place when the first bytes
    // can come.
    countBytes(connection);
    for (const signal of offer) peer.signal(signal);
    // Returning earlier could leave out candidates that are still being found.
    await peer.whenGathered();
    return answer;
  },

  /** The library alone. It sends every text back, which tells that what came before has arrived. */
  answerBare(offer: string): Promise<string | undefined> {
    bare.onDataChannel((channel) => {
      // Binary messages are taken without an answer. A text sent last comes back after them if the
      // channel keeps its order.
      channel.onMessage((message) => typeof message === 'string' && channel.sendMessage(message));
    });
    // The handler must be in place before the offer is set, which starts the gathering. The
    // description is read at the end, when it contains the candidates.
    return new Promise((resolve) => {
      bare.onGatheringStateChange(
        (state) => state === 'complete' && resolve(bare.localDescription()?.sdp),
      );
      bare.setRemoteDescription(offer, 'offer');
    });
  },
};
export type SidecarPeer = typeof commands;
serveCommands(commands);
