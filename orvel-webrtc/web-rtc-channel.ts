import { type DataChannel, type IceServer, PeerConnection } from 'node-datachannel';
import {
  type IceEndpoint,
  MAX_CHANNEL_MESSAGE_BYTES,
  type SidecarCommand,
  type WebRtcSignal,
} from '../sdk/device-links/sidecar/sidecar-wire';
import type { Channel, ChannelOwner } from './channel';

const LABEL = 'orvel';
const MAX_REMOTE_CANDIDATES = 64;
const CANDIDATE_LINE = /^a=(candidate:.*)\r?\n?/gm;
// The library can lose a message that arrives together with the close.
const CLOSE_DELAY_MS = 100;
// Time for what is buffered to leave, and to be sent again if a packet is lost.
const LINGER_MS = 5000;

type Candidate = (WebRtcSignal & { type: 'candidate' })['candidate'];

/** A peer connection with its one data channel. */
export class WebRtcChannel implements Channel {
  readonly #owner: ChannelOwner;
  readonly #connection: PeerConnection;
  readonly #isLoopbackOnly: boolean;
  #channel: DataChannel | undefined;
  /** What the host has sent before the channel opened. Absent from then on. */
  #earlyMessages: Uint8Array[] | undefined = [];
  /** The other side's candidates, kept until its description is there: the library refuses them before. */
  #earlyCandidates: Candidate[] | undefined = [];
  #candidateCount = 0;
  #unreportedBytes = 0;

  constructor(
    { id, isInitiator, ice, bindAddress }: SidecarCommand & { type: 'open' },
    owner: ChannelOwner,
  ) {
    this.#owner = owner;
    this.#isLoopbackOnly = bindAddress !== undefined;
    const connection = new PeerConnection(String(id), {
      iceServers: ice.map(toIceServer),
      maxMessageSize: MAX_CHANNEL_MESSAGE_BYTES,
      ...(bindAddress && { bindAddress }),
    });
    this.#connection = connection;
    connection.onLocalDescription((sdp, type) => {
      if (type !== 'offer' && type !== 'answer') return;
      owner.report({ type: 'signal', signal: { type, sdp: { type, sdp } } });
    });
    connection.onLocalCandidate((line, sdpMid) => {
      const candidate = { candidate: line.replace(/^a=/, ''), sdpMid };
      owner.report({ type: 'signal', signal: { type: 'candidate', candidate } });
    });
    // Told a turn later: each kind of callback has a queue of its own, and candidates may still be in theirs.
    connection.onGatheringStateChange((state) => {
      if (state === 'complete') setImmediate(() => owner.report({ type: 'gathered' }));
    });
    connection.onStateChange((state) => {
      if (state === 'new' || state === 'connecting' || state === 'connected') return;
      setImmediate(() => owner.report({ type: 'closed', reason: `WebRTC connection ${state}` }));
    });
    connection.onDataChannel((channel) => (this.#channel ? channel.close() : this.#adopt(channel)));
    if (isInitiator) this.#adopt(connection.createDataChannel(LABEL));
  }

  signal(signal: WebRtcSignal): void {
    if (signal.type === 'candidate') {
      if (++this.#candidateCount <= MAX_REMOTE_CANDIDATES) this.#addCandidate(signal.candidate);
      return;
    }
    // Candidates inside the description are counted and checked like the others.
    const { sdp } = signal.sdp;
    for (const [, candidate = ''] of sdp.matchAll(CANDIDATE_LINE)) {
      this.signal({ type: 'candidate', candidate: { candidate } });
    }
    this.#connection.setRemoteDescription(sdp.replace(CANDIDATE_LINE, ''), signal.type);
    this.#owner.report({ type: 'described' });
    const candidates = this.#earlyCandidates ?? [];
    this.#earlyCandidates = undefined;
    for (const candidate of candidates) this.#addCandidate(candidate);
  }

  send(message: Uint8Array): void {
    if (this.#earlyMessages) return void this.#earlyMessages.push(message);
    this.#channel?.sendMessageBinary(
      Buffer.from(message.buffer, message.byteOffset, message.length),
    );
    this.#unreportedBytes += message.length;
    this.#reportWritten();
  }

  close(): void {
    const channel = this.#channel;
    if (!channel?.isOpen()) return void setImmediate(() => this.#release());
    setTimeout(() => channel.close(), CLOSE_DELAY_MS);
    setTimeout(() => this.#release(), LINGER_MS);
  }

  #adopt(channel: DataChannel): void {
    this.#channel = channel;
    channel.onMessage((message) => {
      this.#open();
      if (Buffer.isBuffer(message)) this.#owner.deliver(message);
      else
        this.#owner.deliver(
          typeof message === 'string' ? Buffer.from(message) : new Uint8Array(message),
        );
    });
    channel.onOpen(() => this.#open());
    channel.onBufferedAmountLow(() => this.#reportWritten());
    channel.onError((reason) => this.#owner.report({ type: 'closed', reason }));
    channel.onClosed(() => this.#owner.report({ type: 'closed', reason: 'Data channel closed' }));
    if (channel.isOpen()) this.#open();
  }

  #open(): void {
    const messages = this.#earlyMessages;
    if (!messages) return;
    this.#earlyMessages = undefined;
    this.#owner.report({ type: 'opened' });
    try {
      for (const message of messages) this.send(message);
    } catch {
      this.#owner.report({ type: 'closed', reason: 'Data channel closed' });
    }
  }

  #addCandidate(remote: Candidate): void {
    if (this.#earlyCandidates) return void this.#earlyCandidates.push(remote);
    const { candidate, sdpMid } = remote;
    // A host name would be looked up on the network.
    if (this.#isLoopbackOnly && !/^127(\.\d+){3}$/.test(candidate.split(' ')[4] ?? '')) return;
    try {
      this.#connection.addRemoteCandidate(candidate, sdpMid ?? '0');
    } catch {
      // A candidate that the library cannot read is one way fewer; the others may still get through.
    }
  }

  #reportWritten(): void {
    if (!this.#channel?.isOpen()) return;
    const byteCount = this.#unreportedBytes - this.#channel.bufferedAmount();
    if (byteCount <= 0) return;
    this.#unreportedBytes -= byteCount;
    this.#owner.report({ type: 'written', byteCount });
  }

  #release(): void {
    this.#channel?.close();
    this.#connection.close();
  }
}

function toIceServer(endpoint: IceEndpoint): IceServer {
  return endpoint.username ? { ...endpoint, relayType: 'TurnUdp' } : endpoint;
}
