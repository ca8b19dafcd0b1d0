// Runs in a page: a device whose transports are the browser's own.
import type { KeySet } from '../../../sdk/crypto/keys';
import type { Connection } from '../../../sdk/device-links/connection';
import { Device } from '../../../sdk/device-links/device';
import {
  LengthPrefixedReader,
  withLengthPrefix,
} from '../../../sdk/device-links/sidecar/length-prefixed';
import type { WebRtcSignal } from '../../../sdk/device-links/sidecar/sidecar-wire';
import type { BinaryPeerTransport } from '../../../sdk/device-links/transport';
import {
  decodeWebTransportCertificateHash,
  parseWebTransportAddress,
  webTransportConnectionId,
  webTransportSessionUrl,
} from '../../../sdk/device-links/web-transport-address';
import { wrapBinaryPeer } from '../../../sdk/device-links/wire/wrap-binary-peer';
import { TrustLevel } from '../../../sdk/system/levels';
import { deferred } from '../../../sdk/util/deferred';
import { newid } from '../../../sdk/util/ids';

interface Identity {
  userId: string;
  keys: KeySet;
}

/**
 * Only declared here: the page must have this global before signalling begins.
 */
declare function signalSidecar(signal: WebRtcSignal): void;

let peerConnection: RTCPeerConnection;
/**
 * Replaced by each `beginWebRtc`. A handshake that is asked for before the first one would wait on
 * this initial promise, which nothing resolves.
 */
let dataChannel = deferred<RTCDataChannel>();
let session: WebTransport;
let connection: Connection;

const browserDevice = {
  // Begins afresh, closing an earlier connection. The initiator creates the channel and sends the
  // offer; the other side only prepares its handlers and waits for `takeSignal`.
  async beginWebRtc(isInitiator: boolean): Promise<void> {
    peerConnection?.close();
    peerConnection = new RTCPeerConnection();
    dataChannel = deferred();
    peerConnection.ondatachannel = ({ channel }) => dataChannel.resolve(channel);
    peerConnection.onicecandidate = ({ candidate: found }) => {
      // An event without a candidate marks the end of gathering, and there is nothing to pass on.
      if (!found) return;
      signalSidecar({
        type: 'candidate',
        candidate: { candidate: found.candidate, sdpMid: found.sdpMid },
      });
    };
    if (!isInitiator) return;
    // The channel has to exist before the offer is made, as an offer without one would not
    // negotiate any data channel.
    const channel = peerConnection.createDataChannel('any');
    channel.onopen = () => dataChannel.resolve(channel);
    await describe('offer');
  },

  // The offer or answer must be taken before any candidate, because the browser rejects candidates
  // while there is no remote description. Only an offer calls for a reply.
  async takeSignal(signal: WebRtcSignal): Promise<void> {
    if (signal.type === 'candidate') return peerConnection.addIceCandidate(signal.candidate);
    await peerConnection.setRemoteDescription(signal.sdp);
    if (signal.type === 'offer') await describe('answer');
  },

  /** Answers the id of the device at the other end. */
  async shakeHandsByWebRtc(id: string, identity: Identity): Promise<string> {
    const channel = await dataChannel.promise;
    // With blobs, wrapping `data` in a `Uint8Array` below would not give the message's bytes.
    channel.binaryType = 'arraybuffer';
    const { transport, deliver } = createTransport((message) => channel.send(message.slice()));
    channel.onmessage = ({ data }) => deliver(new Uint8Array(data));
    return shakeHands('wrtc', id, transport, identity);
  },

  /** Opens a session; given `url`, at that one in place of the right one. */
  async openWebTransport(addressText: string, clientId: string, url?: string): Promise<void> {
    const address = parseWebTransportAddress(addressText)!;
    // The certificate is accepted by its SHA-256 hash from the address, not through a certificate
    // authority. A given `url` changes only where the session goes; the hashes still come from the
    // address.
    session = new WebTransport(url ?? webTransportSessionUrl(address, clientId), {
      serverCertificateHashes: address.certificateHashes.map((hash) => ({
        algorithm: 'sha-256',
        value: decodeWebTransportCertificateHash(hash).slice(),
      })),
    });
    // Keeps a session that ends abruptly from raising an unhandled rejection. A failure to open
    // still reaches the caller through `ready`.
    session.closed.catch(() => {});
    await session.ready;
  },

  async shakeHandsByWebTransport(clientId: string, identity: Identity): Promise<string> {
    const { readable, writable } = await session.createBidirectionalStream();
    const writer = writable.getWriter();
    const { transport, deliver } = createTransport((message) => {
      // A stream has no message boundaries, so each message carries its length. The write is not
      // awaited, and its failure is dropped here.
      writer.write(withLengthPrefix(message)).catch(() => {});
    });
    // One chunk may hold part of a message or several, so the reader puts whole messages together
    // before it delivers them.
    const reader = new LengthPrefixedReader(65_536, deliver);
    // Not awaited, since it runs for as long as the stream does, while the handshake needs it
    // already reading.
    readable.pipeTo(new WritableStream({ write: (chunk) => reader.push(chunk) })).catch(() => {});
    return shakeHands('wt', webTransportConnectionId(clientId), transport, identity);
  },

  /** Opens a stream with these bytes, and completes when the listener has hung up. */
  async writeUntilClosed(bytes: number[]): Promise<void> {
    const { writable } = await session.createBidirectionalStream();
    await writable.getWriter().write(Uint8Array.from(bytes));
    // The writer is left open, so the end has to come from elsewhere. An orderly close and an
    // abrupt one both count.
    await session.closed.catch(() => {});
  },

  closeWebTransport: () => session.close(),
};

export type BrowserDevice = typeof browserDevice;
// Puts the object within reach of code evaluated in the page, which cannot see this module's own
// scope.
Object.assign(globalThis, { browserDevice });

async function describe(type: 'offer' | 'answer'): Promise<void> {
  // Without an argument the browser makes an offer or an answer according to the connection's
  // state, so `type` must agree with that state.
  await peerConnection.setLocalDescription();
  signalSidecar({ type, sdp: { type, sdp: peerConnection.localDescription!.sdp } });
}

/**
 * Joins a send function and an incoming feed into the transport that `wrapBinaryPeer` expects.
 */
function createTransport(send: (message: Uint8Array) => void) {
  // Messages delivered before a `data` handler is set are dropped, and a later handler replaces
  // the earlier one.
  let onData: (...args: never[]) => void = () => {};
  const transport: BinaryPeerTransport = {
    send,
    // Ending the connection leaves the channel or session open; `beginWebRtc` and
    // `closeWebTransport` close those.
    destroy() {},
    on(event, handler) {
      if (event === 'data') onData = handler as typeof onData;
    },
  };
  return { transport, deliver: (message: Uint8Array) => onData(message as never) };
}

async function shakeHands(
  protocol: string,
  id: string,
  transport: BinaryPeerTransport,
  { userId, keys }: Identity,
): Promise<string> {
  // The device id is new for each handshake, even under the same user and keys.
  const device = new Device(userId, newid(), keys);
  connection = wrapBinaryPeer(
    id,
    transport,
    device,
    true,
    { protocol },
    async () => TrustLevel.Known,
  );
  // Set before the handshake, so that the other end can use it as soon as that completes.
  connection.on('echo', (value) => value);
  return (await connection.doHandshake(`${protocol}://${id}`)).deviceId;
}
