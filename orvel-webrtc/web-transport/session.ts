/*
 * Carries device-link messages over one QUIC connection, from raw packets to whole frames and
 * back. Arriving packets and outgoing messages only make a turn due; the turn reads the streams,
 * writes what is queued, sends packets and sets the timer again. The client's request has to be
 * accepted before its second stream can become the link, and from then on the owner gets the
 * frames. An error thrown during a turn ends the session through abort.
 */
import {
  LengthPrefixedReader,
  withLengthPrefix,
} from '../../sdk/device-links/sidecar/length-prefixed';
import { transportProfile } from '../../sdk/device-links/transport';
import { readWebTransportClientId } from '../../sdk/device-links/web-transport-address';
import { errorMessage } from '../../sdk/util/errors';
import type { Channel, ChannelOwner } from '../channel';
import {
  CONTROL_STREAM,
  HEADERS_FRAME,
  NO_ERROR,
  RESPONSE_NOT_FOUND,
  RESPONSE_OK,
  readSessionPath,
  readVarint,
  WEBTRANSPORT_STREAM,
} from './http3';
import type { QuicConnection, UdpAddress } from './quic';

export type AcceptChannel = (channel: Channel, clientId: string, address: string) => ChannelOwner;

interface SessionEvents {
  sendPacket(packet: Uint8Array, to: UdpAddress): void;
  accept(clientId: string): ChannelOwner;
  onEnded(): void;
}

interface Link {
  readonly streamId: number;
  readonly owner: ChannelOwner;
  readonly reader: LengthPrefixedReader;
}

interface Unsent {
  readonly streamId: number;
  /**
   * What QUIC has not taken yet: it shrinks from the front with each write.
   */
  bytes: Uint8Array;
  /** The length of a message of the host, which is told when it has left. Absent for our own bytes. */
  readonly messageLength?: number;
}

/**
 * The lowest two bits of a stream id tell its kind, and 3 is the first one-way stream that a
 * server opens.
 */
const CONTROL_STREAM_ID = 3;
const MAX_REQUEST_BYTES = 8192;
const SETUP_TIMEOUT_MS = 10_000;
// Time for the last messages to leave: closing a QUIC connection drops what is not sent yet.
const LINGER_MS = 200;

/**
 * Shared by all sessions and overwritten by the next read or send, so #readHead and #sendPackets
 * copy what has to last.
 */
const scratch = Buffer.alloc(65_536);

/** One browser's QUIC connection, with one session at "/orvel?c=<client id>" and one stream of device-link frames. */
export class WebTransportSession implements Channel {
  readonly #quic: QuicConnection;
  readonly #events: SessionEvents;
  /** The first bytes of streams that have not yet shown what they are. */
  readonly #headsByStreamId = new Map<number, Uint8Array>();
  /**
   * Written strictly in order, so the control stream goes out before any response.
   */
  readonly #unsent: Unsent[] = [{ streamId: CONTROL_STREAM_ID, bytes: CONTROL_STREAM }];
  readonly #setupTimer = setTimeout(() => this.abort('No session in time'), SETUP_TIMEOUT_MS);
  /**
   * Set once, even for a refused request, which then has no client id.
   */
  #request: { streamId: number; clientId?: string } | undefined;
  #link: Link | undefined;
  #quicTimer: NodeJS.Timeout | undefined;
  #isTurnDue = false;
  #isEnded = false;

  constructor(quic: QuicConnection, events: SessionEvents) {
    this.#quic = quic;
    this.#events = events;
  }

  receive(packet: Uint8Array, path: { from: UdpAddress; to: UdpAddress }): void {
    // Comes before recv, so that a turn still follows when recv throws; the error itself goes to
    // the caller.
    this.#scheduleTurn();
    this.#quic.recv(packet, path);
  }

  send(message: Uint8Array): void {
    // Without a link there is no stream to write to, and the message is dropped.
    if (!this.#link) return;
    const { streamId } = this.#link;
    this.#unsent.push({
      streamId,
      bytes: withLengthPrefix(message),
      messageLength: message.length,
    });
    this.#scheduleTurn();
  }

  close(): void {
    if (!this.#isEnded) setTimeout(() => this.abort('Closed'), LINGER_MS);
  }

  abort(reason: string): void {
    if (this.#isEnded) return;
    // Set before anything else, so that a second call, or a turn still due, does nothing.
    this.#isEnded = true;
    try {
      this.#quic.close(true, NO_ERROR, new Uint8Array());
      // Sends the packet that tells the browser of the close.
      this.#sendPackets();
    } catch {
      // The connection was closed already.
    }
    clearTimeout(this.#setupTimer);
    clearTimeout(this.#quicTimer);
    this.#events.onEnded();
    this.#link?.owner.report({ type: 'closed', reason });
  }

  /** Handles all packets that have arrived together in one turn, and so with one acknowledgement. */
  #scheduleTurn(): void {
    if (this.#isTurnDue) return;
    this.#isTurnDue = true;
    setImmediate(() => {
      this.#isTurnDue = false;
      try {
        if (!this.#isEnded) this.#takeTurn();
      } catch (error) {
        this.abort(errorMessage(error));
      }
    });
  }

  #takeTurn(): void {
    const quic = this.#quic;
    if (quic.isEstablished()) {
      for (const streamId of quic.readable()) this.#readStream(streamId);
      this.#writeStreams();
    }
    // Also runs before the connection is established, because the handshake itself needs packets
    // sent.
    this.#sendPackets();
    if (quic.isDraining() || quic.isClosed()) throw new Error('WebTransport connection closed');

    clearTimeout(this.#quicTimer);
    // QUIC's deadline moves with each turn, so the timer is replaced each time. The extra
    // millisecond makes up for the fraction that setTimeout cuts off.
    this.#quicTimer = setTimeout(
      () => {
        quic.onTimeout();
        this.#scheduleTurn();
      },
      (quic.timeout() ?? SETUP_TIMEOUT_MS) + 1,
    );
  }

  #readStream(streamId: number): void {
    for (;;) {
      const received = this.#quic.streamRecv(streamId, scratch);
      if (!received) return;
      const [length, isEnd] = received;
      const bytes = scratch.subarray(0, length);
      // Ids 0, 4, 8 and so on are two-way streams opened by the client. Others are read and their
      // bytes discarded, as are later bytes on the request's stream.
      const isBidirectional = streamId % 4 === 0;
      if (streamId === this.#link?.streamId) this.#link.reader.push(bytes);
      else if (isBidirectional && streamId !== this.#request?.streamId)
        this.#readHead(streamId, bytes);
      // The end of the request's stream or of the link's ends the whole session, but only after
      // the bytes that came with it are handled.
      if (isEnd && isBidirectional) throw new Error('WebTransport session closed');
      if (isEnd) return;
    }
  }

  #readHead(streamId: number, bytes: Uint8Array): void {
    // A head may come in pieces, so it is joined and read again from the start. The bytes 40 41 00
    // give type 0x41 and session 0, and what follows already belongs to the link.
    const head = Buffer.concat([this.#headsByStreamId.get(streamId) ?? new Uint8Array(), bytes]);
    this.#headsByStreamId.set(streamId, head);
    const type = readVarint(head, 0);
    // A frame's length, or the session that a stream belongs to.
    const second = type && readVarint(head, type.end);
    if (!type || !second) return;
    const rest = head.subarray(second.end);

    if (type.value === WEBTRANSPORT_STREAM) this.#openLink(streamId, second.value, rest);
    else if (second.value > MAX_REQUEST_BYTES) throw new Error('The request is too long');
    else if (rest.length < second.value) return;
    else if (type.value === HEADERS_FRAME) this.#answer(streamId, rest.subarray(0, second.value));
    else throw new Error('Neither a request nor a stream of the session');
    // Reached only when the stream has become the request or the link, neither of which comes here
    // again.
    this.#headsByStreamId.delete(streamId);
  }

  #answer(streamId: number, fields: Uint8Array): void {
    if (this.#request) throw new Error('A second request');
    const clientId = readWebTransportClientId(readSessionPath(fields) ?? '');
    // After a refusal the connection stays up to deliver the response, until the browser leaves or
    // the setup timer ends it.
    this.#request = { streamId, clientId };
    this.#unsent.push({ streamId, bytes: clientId ? RESPONSE_OK : RESPONSE_NOT_FOUND });
  }

  #openLink(streamId: number, sessionId: number, firstBytes: Uint8Array): void {
    // A session's id is the id of the stream that carried its request.
    const clientId = this.#request?.streamId === sessionId && this.#request.clientId;
    if (!clientId || this.#link) throw new Error('An unexpected stream');
    clearTimeout(this.#setupTimer);
    const owner = this.#events.accept(clientId);
    const reader = new LengthPrefixedReader(transportProfile('wt').maxFramePayload, owner.deliver);
    // Set before the first bytes are read, because an owner that answers at once needs the link in
    // place for send.
    this.#link = { streamId, owner, reader };
    reader.push(firstBytes);
  }

  #writeStreams(): void {
    // The first entry holds back all later ones. If QUIC takes 600 of 1000 bytes, the other 400
    // stay at the front for the next turn; null counts as none taken.
    for (let next = this.#unsent[0]; next; next = this.#unsent[0]) {
      next.bytes = next.bytes.subarray(
        this.#quic.streamSend(next.streamId, next.bytes, false) ?? 0,
      );
      if (next.bytes.length > 0) return;
      this.#unsent.shift();
      const byteCount = next.messageLength;
      // Counts the message without its length prefix, and only once QUIC has taken all of it.
      if (byteCount) this.#link?.owner.report({ type: 'written', byteCount });
    }
  }

  #sendPackets(): void {
    // One turn may fill several packets, so this goes on until QUIC has no more to send.
    for (let packet = this.#quic.send(scratch); packet; packet = this.#quic.send(scratch)) {
      const [length, { to }] = packet;
      this.#events.sendPacket(Buffer.from(scratch.subarray(0, length)), to);
    }
  }
}
