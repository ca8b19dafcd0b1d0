/*
 * Carries calls, their answers and named byte streams over one binary transport, and ends the link
 * when the peer breaks a limit or the sealing rules. Outgoing messages are encoded, cut into
 * frames, given room by the send queue and sealed in one synchronous step just before they leave.
 * Incoming ones are charged to an allowance if the sender is a stranger, read at once or queued by
 * sender, opened, put together by the reader and dispatched to a handler or a pending callback.
 * Both paths share the cipher pair, the byte counters and the closed flag, which most steps check
 * first because closing can happen between any two of them.
 */
import { CONTRACT_REQUEST_CHANNEL } from '../../contracts/channels';
import { PayloadTooLargeError } from '../../crypto/message-pack';
import type { PayloadSender } from '../../crypto/payload';
import { bufferToBytes } from '../../util/buffer';
import { errorMessage } from '../../util/errors';
import { newid } from '../../util/ids';
import { Listeners } from '../../util/listeners';
import { cutOutsideFailure, cutOutsideText } from '../../util/outside-text';
import { CONNECTION_CLOSED_MESSAGE } from '../../util/peer-device-consts';
import { nextTurn, onNextTurn } from '../../util/timers';
import {
  type BinaryPeerTransport,
  type TransportProfile,
  type TransportType,
  transportProfile,
} from '../transport';
import { FRAME_CIPHER_OVERHEAD, FRAME_ENC, FrameOpener, FrameSealer } from './frame-cipher';
import type { RoleFrameKeys } from './frame-keys';
import { FrameReader, isStreamFrame } from './frame-reader';
import { chunkedRpcFrames, type Frame, FrameType, streamFrames, wholeRpcFrame } from './frames';
import { joinBytes } from './join-bytes';
import { PacedQueue, type Sender } from './paced-queue';
import {
  type AnswerCallback,
  type CallHandler,
  type CipherDirection,
  type PeerSocket,
  PING_CALL,
  type Reply,
  type SendOptions,
} from './peer-socket';
import {
  type BinaryPeerReceiveLimits,
  HANDSHAKE_BYTES,
  resolveReceiveLimits,
  STRANGER_ALLOWANCE,
} from './receive-limits';
import {
  decodeRpcMessage,
  encodeRpcMessage,
  type RpcMessage,
  type SplitRpcMessage,
  splitRpcMessage,
} from './rpc-message';
import { SendQueue } from './send-queue';
import { createSocketStats } from './socket-stats';

/**
 * When this many calls are held, further ones take the normal path and are refused if they have no
 * handler.
 */
const MAX_HELD_CALLS = 256;
/** What answers may wait for somebody else to take them. Whoever asks for more without reading fills the memory. */
const MAX_UNREAD_BYTES = 256 * 1024 * 1024;

/**
 * The event name stays with the callback because #decode needs it to pick the size limit for the
 * answer.
 */
interface PendingCall {
  readonly eventName: string;
  readonly callback: AnswerCallback;
}

export function createBinaryPeerSocket(
  socketId: string,
  transport: BinaryPeerTransport,
  protocol = 'binary',
  receiveLimits?: Partial<BinaryPeerReceiveLimits>,
): BinaryPeerSocket {
  return new BinaryPeerSocket(socketId, transport, protocol, resolveReceiveLimits(receiveLimits));
}

/** Remote calls and named byte streams over one transport, sealed once the cipher is armed. */
export class BinaryPeerSocket implements PeerSocket {
  id: string;
  readonly stats = createSocketStats();

  readonly #transport: BinaryPeerTransport;
  readonly #protocol: string;
  readonly #profile: TransportProfile;
  /**
   * Room for the cipher overhead is set aside even before sealing starts, so a frame cut earlier
   * still fits the transport if the cipher is armed while it waits.
   */
  readonly #maxFrameBytes: number;
  readonly #sendQueue: SendQueue;
  readonly #reader: FrameReader;
  /** Messages that wait to be read, unless they come from the user's own devices. */
  readonly #arrivals = new PacedQueue();
  readonly #handlersByEventName = new Map<string, CallHandler>();
  /**
   * An entry leaves when its answer arrives, its send fails, its caller cancels or the socket
   * closes.
   */
  readonly #pendingCallsById = new Map<string, PendingCall>();
  readonly #handlersByStreamId = new Map<string, (bytes: Uint8Array) => void>();
  readonly #closeListeners = new Listeners('Error in a socket close listener:');
  /** Calls that came too early. They are decoded once it is known who sent them. */
  #heldCalls: Uint8Array[] | undefined;
  /**
   * Until limitPayloadsBy is called the peer counts as the user's own device, so no allowance is
   * charged.
   */
  #getSender = (): PayloadSender => 'self';
  /**
   * What is left, not what was spent. It is a copy, because #spendAllowance counts it down and the
   * shared constant must stay whole.
   */
  #allowance: { bytes: number; messages: number } = { ...STRANGER_ALLOWANCE };
  /**
   * Being set is itself the mark of a link kept as a stranger: #sender, #encode, #parse and
   * #answer all look at it.
   */
  #renewal: { periodMs: number; dueAt: number } | undefined;
  #nextMessageId = 0;
  /**
   * The tail of the chain of long messages; each new one starts when the one before has settled.
   */
  #chunkedSends: Promise<unknown> = Promise.resolve();
  /** The length of the messages that the transport has not been given yet. */
  #queuedBytes = 0;
  #sealer: FrameSealer | undefined;
  #opener: FrameOpener | undefined;
  #arePlaintextStreamsAllowed = true;
  #isCalled = false;
  #wasOverloaded = false;
  #isClosed = false;

  constructor(
    id: string,
    transport: BinaryPeerTransport,
    protocol: string,
    limits: BinaryPeerReceiveLimits,
  ) {
    this.id = id;
    this.#transport = transport;
    this.#protocol = protocol;
    this.#profile = transportProfile(protocol);
    this.#maxFrameBytes = this.#profile.maxFramePayload - FRAME_CIPHER_OVERHEAD;
    this.#sendQueue = new SendQueue(transport, this.#profile);
    this.#reader = new FrameReader(limits, {
      onRpcMessage: (message) => this.#dispatch(message),
      onStreamMessage: (streamId, bytes) => this.#handlersByStreamId.get(streamId)?.(bytes),
      onViolation: (reason) => this.#closeForViolation(reason),
    });
    this.#arrivals.getUnfinishedBytes = () => this.#reader.unfinishedBytes;
    transport.on('data', (message) => this.#receive(message));
    transport.on('close', () => this.#close());
  }

  get connected(): boolean {
    return !this.#isClosed;
  }

  get transportType(): TransportType {
    return this.#profile.transportType;
  }

  /**
   * With only one direction armed this is still false.
   */
  get frameCipherArmed(): boolean {
    return this.#sealer !== undefined && this.#opener !== undefined;
  }

  get unsentBytes(): number {
    return this.#queuedBytes + this.#bufferedBytes;
  }

  /**
   * Counts bytes as framed and sealed. With 1000 sent and 300 still in the transport's buffer, the
   * result is 700.
   */
  get bytesTaken(): number {
    return this.stats.bytesSent - this.#bufferedBytes;
  }

  get wasOverloaded(): boolean {
    return this.#wasOverloaded;
  }

  /**
   * A transport that cannot tell its buffered amount counts as having nothing buffered.
   */
  get #bufferedBytes(): number {
    return this.#transport.getBufferedAmount?.() ?? 0;
  }

  /** What the other end may send as long as it is a stranger. */
  get allowedBytes(): number {
    if (this.#sender !== 'stranger') return Number.POSITIVE_INFINITY;
    // A called socket grants only the handshake bytes until the opener exists. Arming does not
    // reset what was spent, so the handshake counts towards the larger limit too.
    return this.#isCalled && !this.#opener ? HANDSHAKE_BYTES : STRANGER_ALLOWANCE.bytes;
  }

  get #sender(): PayloadSender {
    // A renewal outranks getSender, so a link kept as a stranger cannot be raised to another
    // sender later.
    return this.#renewal ? 'stranger' : this.#getSender();
  }

  /**
   * The returned function only forgets the callback; the call itself is still sent, and a late
   * answer is dropped.
   */
  emit(eventName: string, args: unknown, callback: AnswerCallback): () => void {
    if (this.#isClosed) {
      this.#failAsClosed(callback);
      return () => {};
    }
    const callbackId = newid();
    // Encoding comes before registering, so a message that cannot be encoded throws without
    // leaving a pending entry.
    const message = this.#encode({ type: 'call', callbackId, eventName, args });
    this.#pendingCallsById.set(callbackId, { eventName, callback });
    this.#sendRpcMessage(message).catch((error) => this.#takeCallback(callbackId)?.(error));
    return () => void this.#pendingCallsById.delete(callbackId);
  }

  on(eventName: string, handler: CallHandler): void {
    this.#handlersByEventName.set(eventName, handler);
  }

  removeAllListeners(eventName?: string): void {
    if (eventName === undefined) this.#handlersByEventName.clear();
    else this.#handlersByEventName.delete(eventName);
  }

  holdUnknownCalls(): () => void {
    const held: Uint8Array[] = [];
    this.#heldCalls = held;
    return () => {
      // Cleared before the calls are replayed, or #dispatch could hold them a second time.
      this.#heldCalls = undefined;
      // The splice empties the list, so releasing twice does not replay a call twice.
      for (const call of held.splice(0)) {
        this.#arrivals.push(call, () => this.#parse(() => this.#dispatch(call)));
      }
    };
  }

  async sendRawBytes(streamId: string, bytes: Uint8Array): Promise<void> {
    await this.#sendFrames(streamFrames(streamId, bytes, this.#maxFrameBytes), bytes.length);
  }

  /**
   * The callback from notePing is registered like that of any call, so the answer, a failed send
   * or a close each reach it through the same map.
   */
  measureLine(): void {
    if (this.#isClosed) return;
    const callbackId = newid();
    const message = this.#encode({ type: 'call', callbackId, eventName: PING_CALL, args: [] });
    const callback = this.#sendQueue.notePing();
    this.#pendingCallsById.set(callbackId, { eventName: PING_CALL, callback });
    this.#sendAtOnce(message).catch((error) => this.#takeCallback(callbackId)?.(error));
  }

  turn(): Promise<void> {
    // After closing, the arrivals queue is disposed of, so the wait falls back to a plain turn.
    return this.#isClosed || this.#sender === 'self' ? nextTurn() : this.#arrivals.turn();
  }

  pause(): Promise<void> {
    return this.#sender === 'self' ? nextTurn() : this.#arrivals.pause();
  }

  onRawBytes(streamId: string, handler: (bytes: Uint8Array) => void): void {
    this.#handlersByStreamId.set(streamId, handler);
  }

  removeRawBytesHandler(streamId: string): void {
    this.#handlersByStreamId.delete(streamId);
  }

  armFrameCipher(keys: RoleFrameKeys, direction: CipherDirection = 'both'): void {
    // Keys armed after the close would miss the wipe that #close schedules and stay in memory.
    if (this.#isClosed) return;
    if (direction !== 'send') {
      this.#opener?.destroy();
      this.#opener = new FrameOpener(keys.receiveKey, this.id);
    }
    // The directions are separate so that an answer can still leave in plain form while the
    // receiving side is already sealed.
    if (direction !== 'receive') {
      this.#sealer?.destroy();
      this.#sealer = new FrameSealer(keys.sendKey, this.id);
    }
  }

  /**
   * When switched off, plaintext stream frames are dropped without closing the link, while
   * plaintext calls still pass. It has no effect once the opener is armed.
   */
  setPlaintextStreamsAllowed(isAllowed: boolean): void {
    this.#arePlaintextStreamsAllowed = isAllowed;
  }

  limitPayloadsBy(getSender: () => PayloadSender): void {
    this.#getSender = getSender;
  }

  expectHandshake(): void {
    this.#isCalled = true;
  }

  shareTimeBy(getSender: () => Sender): void {
    this.#arrivals.getSender = getSender;
  }

  /**
   * Keeps a long link on which neither end trusts the other: the limits stay, the allowance is renewed, and nothing is
   * sent compressed. An unknown call leaves no line in the log, and a frame that cannot be read ends the link.
   */
  keepAsStranger(renewalPeriodMs: number): void {
    // A due time of 0 is already past, so the next message starts a fresh allowance unless the
    // peer is behind with reading.
    this.#renewal = { periodMs: renewalPeriodMs, dueAt: 0 };
  }

  onClose(listener: () => void): () => void {
    return this.#closeListeners.add(listener);
  }

  disconnect(): void {
    // Closing first sets the flag, so a close event caused by destroying the transport finds
    // nothing left to do.
    this.#close();
    this.#transport.destroy();
  }

  #encode(message: RpcMessage): Uint8Array {
    return encodeRpcMessage(message, { isUncompressed: this.#renewal !== undefined });
  }

  // Long messages leave one after the other, so that the receiver holds only one of them.
  #sendRpcMessage(message: Uint8Array, options?: SendOptions): Promise<void> {
    // A message that fits one frame does not join the chain, so it may overtake a long one or go
    // between its pieces.
    const whole = wholeRpcFrame(message, this.#maxFrameBytes);
    if (whole) return this.#sendFrames([whole], message.length, options);
    const id = this.#nextMessageId++;
    this.#queuedBytes += message.length;
    const sent = this.#chunkedSends.then(() => {
      // The bytes were counted while the message waited its turn. They are taken off here because
      // #sendFrames adds them again in the same step.
      this.#queuedBytes -= message.length;
      // Handed over as a function, so the piece size can follow the send queue's current value.
      const getPieceBytes = () => Math.min(this.#maxFrameBytes, this.#sendQueue.pieceBytes);
      const frames = chunkedRpcFrames(id, message, getPieceBytes);
      return this.#sendFrames(frames, message.length, options);
    });
    this.#chunkedSends = sent.catch(() => {}); // the failure is its own sender's
    return sent;
  }

  /** Sends a ping or its answer past the queue, in which both ends could wait for ever: room comes with the answers. */
  async #sendAtOnce(message: Uint8Array): Promise<void> {
    // #handOn subtracts the same length straight away; the two keep the counter level.
    this.#queuedBytes += message.length;
    this.#handOn([Uint8Array.of(FrameType.rpcWhole), message], undefined);
  }

  async #sendFrames(
    frames: Iterable<Frame>,
    byteCount: number,
    options?: SendOptions,
  ): Promise<void> {
    this.#queuedBytes += byteCount;
    // Counts payload only, without frame headers. A message of 250 bytes in pieces of 100, 100 and
    // 50 leaves 150, 50 and 0, so the keys to arm go with the last piece alone.
    let restBytes = byteCount;
    for (const frame of frames) {
      restBytes -= frame[1].length;
      const keysToArm = restBytes === 0 ? options?.armFrameCipherAfter : undefined;
      const waiting = this.#sendQueue.whenRoom(() => this.#handOn(frame, keysToArm));
      if (waiting !== undefined) await waiting;
      // The socket may have closed during the wait; the remaining frames are then given up without
      // an error.
      if (this.#isClosed) return;
      if (this.#profile.yieldBetweenChunks) await nextTurn();
    }
  }

  // One synchronous step: a wait between sealing and sending would put the nonces out of order.
  #handOn(frame: Frame, keysToArm: RoleFrameKeys | undefined): void {
    if (this.#isClosed) return;
    this.#queuedBytes -= frame[1].length;
    const message = this.#sealer ? this.#sealer.seal(...frame) : joinBytes(frame);
    this.stats.bytesSent += message.length;
    this.stats.messagesSent++;
    this.#sendQueue.send(message);
    // Arming after the send lets this frame leave under the old state, and the very next one is
    // sealed with the new keys.
    if (keysToArm) this.armFrameCipher(keysToArm, 'send');
    if (this.#sendQueue.isPingDue) this.measureLine();
  }

  #receive(message: Uint8Array): void {
    if (this.#isClosed) return;
    this.stats.bytesReceived += message.length;
    this.stats.messagesReceived++;
    // Charged before the check for empty messages, so an empty one still costs a stranger one
    // message.
    if (this.#sender === 'stranger' && !this.#spendAllowance(message)) {
      this.#closeForViolation('a stranger sent more than is allowed');
      return;
    }
    if (message.length === 0) return;
    // The short cut needs an empty queue, or this message would overtake those still waiting.
    if (this.#sender === 'self' && this.#arrivals.isEmpty) this.#read(message);
    else if (!this.#arrivals.push(message, () => this.#read(message))) {
      this.#closeForOverload('messages came faster than they can be read');
    }
  }

  #read(message: Uint8Array): void {
    this.#parse(() => {
      // Opened when its turn comes, not on arrival, so keys armed while reading an earlier message
      // already apply.
      const frame = this.#open(message);
      if (frame?.length) this.#reader.read(bufferToBytes(frame));
    });
  }

  #spendAllowance(message: Uint8Array): boolean {
    // The allowance is renewed only while the peer reads, or our answers would pile up for ever.
    if (this.#renewal && this.#renewal.dueAt <= performance.now() && !this.#isPeerBehind()) {
      this.#renewal.dueAt = performance.now() + this.#renewal.periodMs;
      this.#allowance = { ...STRANGER_ALLOWANCE };
    }
    this.#allowance.bytes -= message.length;
    this.#allowance.messages--;
    // If 1000 bytes are granted and 300 are left, a message of 200 leaves 100, so 900 count as
    // spent. The message count may reach 0 but not go below it.
    const spentBytes = STRANGER_ALLOWANCE.bytes - this.#allowance.bytes;
    return spentBytes <= this.allowedBytes && this.#allowance.messages >= 0;
  }

  #isPeerBehind(): boolean {
    return this.unsentBytes > this.#profile.lowWaterMark;
  }

  /**
   * Keeps read errors from reaching the transport. A payload too large from a member or guest
   * closes the link as overloaded; other errors are logged, and the link goes on unless it is kept
   * as a stranger.
   */
  #parse(read: () => void): void {
    try {
      read();
    } catch (error) {
      const isKnown = this.#sender === 'member' || this.#sender === 'guest';
      if (error instanceof PayloadTooLargeError && isKnown) {
        this.#closeForOverload(error.message);
        return;
      }
      console.error(`Error parsing ${this.#protocol} frame:`, cutOutsideFailure(error));
      if (this.#renewal) this.disconnect();
    }
  }

  /**
   * Returns undefined for a frame to be ignored, and #read then skips it. Once the opener exists
   * plaintext is refused, so the peer cannot fall back to it.
   */
  #open(message: Uint8Array): Uint8Array | undefined {
    const isSealed = message[0] === FRAME_ENC;
    if (!this.#opener) {
      if (isSealed)
        return this.#closeForViolation('sealed frame received before frame cipher was armed');
      return this.#arePlaintextStreamsAllowed || !isStreamFrame(message) ? message : undefined;
    }
    if (!isSealed)
      return this.#closeForViolation('plaintext frame received after frame cipher was armed');
    return (
      this.#opener.open(message) ?? this.#closeForViolation('sealed frame failed authentication')
    );
  }

  #dispatch(bytes: Uint8Array): void {
    const split = splitRpcMessage(bytes);
    // Holding comes before decoding, so only the header of a held call has been looked at.
    if (this.#hold(bytes, split.header)) return;
    const message = this.#decode(split);
    // An answer whose id is unknown, for instance after a cancel, is ignored.
    if (message?.type === 'call') this.#answer(message.callbackId, message.eventName, message.args);
    else if (message) this.#takeCallback(message.callbackId)?.(message.error, message.result);
  }

  /** Packages decide how long the calls and answers of their tools are, so no length is an attack. */
  #decode(split: SplitRpcMessage): RpcMessage | undefined {
    const { callbackId, eventName } = split.header;
    const isAnswerOfTool =
      this.#pendingCallsById.get(callbackId)?.eventName === CONTRACT_REQUEST_CHANNEL;
    const sender = this.#sender;
    try {
      return decodeRpcMessage(split, {
        sender: isAnswerOfTool && sender === 'member' ? 'tool' : sender,
      });
    } catch (error) {
      const isCallOfTool = eventName === CONTRACT_REQUEST_CHANNEL;
      // A tool call that is too large is answered with the error and the link stays open.
      // Everything else is rethrown for #parse to judge.
      if (!isCallOfTool || !(error instanceof PayloadTooLargeError)) throw error;
      void this.#replyTo(callbackId)(errorMessage(error));
    }
  }

  #hold(bytes: Uint8Array, { type, eventName }: SplitRpcMessage['header']): boolean {
    // Sealed calls only: anyone on the path could have slipped in a plain one.
    if (!this.#opener || !this.#heldCalls || this.#heldCalls.length >= MAX_HELD_CALLS) return false;
    // Answers are not held, nor are calls that already have a handler.
    if (type !== 'call' || this.#handlersByEventName.has(eventName ?? '')) return false;
    this.#heldCalls.push(bytes);
    return true;
  }

  #answer(callbackId: string, eventName: string | undefined, args: unknown): void {
    const reply = this.#replyTo(callbackId, eventName);
    const handler = eventName ? this.#handlersByEventName.get(eventName) : undefined;
    if (!handler) {
      const refusal = eventName
        ? `No handler registered for event: ${cutOutsideText(eventName)}`
        : 'RPC call did not include an event name';
      if (!this.#renewal) console.warn(refusal);
      void reply(refusal);
      return;
    }
    try {
      handler(args, reply);
    } catch (error) {
      console.error('Error in handler', eventName, cutOutsideFailure(error));
      // The caller gets the message of the thrown error instead of waiting for an answer.
      void reply(errorMessage(error));
    }
  }

  #replyTo(callbackId: string, eventName?: string): Reply {
    return (error, result, options) => {
      // Checked before the answer is encoded, so it measures what earlier answers left unsent. The
      // user's own devices are exempt.
      if (this.#sender !== 'self' && this.unsentBytes > MAX_UNREAD_BYTES) {
        this.#closeForOverload('answers are asked for and not read');
      }
      const answer = this.#encode({ type: 'callback', callbackId, error, result });
      // Ping answers skip the queue, as the pings themselves do.
      const sent =
        eventName === PING_CALL ? this.#sendAtOnce(answer) : this.#sendRpcMessage(answer, options);
      return sent.catch((failure) =>
        console.error(`Error sending a ${this.#protocol} answer:`, failure),
      );
    };
  }

  /**
   * Taking removes the entry, so a repeated answer finds no callback and each one runs once at
   * most.
   */
  #takeCallback(callbackId: string): AnswerCallback | undefined {
    const pending = this.#pendingCallsById.get(callbackId);
    this.#pendingCallsById.delete(callbackId);
    return pending?.callback;
  }

  #closeForOverload(reason: string): void {
    // Set before closing, so close listeners can already read the reason.
    this.#wasOverloaded = true;
    this.#closeForViolation(reason);
  }

  /**
   * Returns undefined so that #open can hand the result back as "no frame". Unlike a normal close,
   * the keys are wiped at once.
   */
  #closeForViolation(reason: string): undefined {
    if (this.#isClosed) return;
    console.warn(`Closing ${this.#protocol} peer after binary protocol violation: ${reason}`);
    this.#wipeCiphers();
    this.disconnect();
  }

  #close(): void {
    if (this.#isClosed) return;
    // Set before anything is disposed of, so code that gets here again from a listener or callback
    // returns early.
    this.#isClosed = true;
    this.#arrivals.dispose();
    this.#reader.dispose();
    this.#sendQueue.dispose();
    // The callbacks are only queued here, so none of them can change the map during the loop.
    for (const { callback } of this.#pendingCallsById.values()) this.#failAsClosed(callback);
    this.#pendingCallsById.clear();
    // Waits a turn so that a sealing or opening step still on the call stack can finish with its
    // cipher.
    onNextTurn(() => this.#wipeCiphers());
    this.#closeListeners.notifyAndClear();
  }

  #failAsClosed(callback: AnswerCallback): void {
    // Deferred so that emit on a closed socket returns its cancel function before the callback
    // runs. Each callback has its own catch, so one that throws does not stop the others.
    queueMicrotask(() => {
      try {
        callback(new Error(CONNECTION_CLOSED_MESSAGE));
      } catch (error) {
        console.error(`Error failing a pending ${this.#protocol} call on close:`, error);
      }
    });
  }

  #wipeCiphers(): void {
    this.#sealer?.destroy();
    this.#opener?.destroy();
    // Clearing the fields makes frameCipherArmed false and keeps a second wipe from destroying the
    // same cipher again.
    this.#sealer = undefined;
    this.#opener = undefined;
  }
}
