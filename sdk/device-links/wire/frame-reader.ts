/*
 * Sorts opened frames by their first byte and hands on whole messages through the events. A whole
 * message passes at once, while a start frame opens a reassembly that continuations fill until the
 * declared size is reached. All reassemblies share one map and one sum of declared bytes, which
 * `#start` raises and `#release` lowers. A violation is only reported and clears nothing, so
 * ending the link and calling `dispose` is left to the owner.
 */
import { unrefTimer } from '../../util/timers';
import { FrameType, readUint32, splitStreamFrame, UINT32_BYTES } from './frames';
import { joinBytes } from './join-bytes';
import type { BinaryPeerReceiveLimits } from './receive-limits';

export interface FrameReaderEvents {
  onRpcMessage(message: Uint8Array): void;
  onStreamMessage(streamId: string, bytes: Uint8Array): void;
  onViolation(reason: string): void;
}

interface Reassembly {
  readonly declaredBytes: number;
  /** Kept as they arrive: with a buffer of the declared size, a few bytes could reserve 256 MiB. */
  readonly pieces: Uint8Array[];
  receivedBytes: number;
  timer: ReturnType<typeof setTimeout>;
}

/** Somebody may send a long message by single bytes. */
const PIECE_OVERHEAD_BYTES = 256;

type MessageKind = 'RPC' | 'stream';

/** Puts opened frames together into messages, within the receive limits. */
export class FrameReader {
  readonly #limits: BinaryPeerReceiveLimits;
  readonly #events: FrameReaderEvents;
  /**
   * Labels begin with `RPC` or `stream`, so equal ids of the two kinds do not collide.
   */
  readonly #reassembliesByLabel = new Map<string, Reassembly>();
  /**
   * The sum of `declaredBytes` over the map. It counts what was announced, so the limit holds
   * before the bytes arrive.
   */
  #declaredBytesInFlight = 0;

  constructor(limits: BinaryPeerReceiveLimits, events: FrameReaderEvents) {
    this.#limits = limits;
    this.#events = events;
  }

  get unfinishedBytes(): number {
    let bytes = 0;
    for (const { receivedBytes, pieces } of this.#reassembliesByLabel.values()) {
      // Small pieces weigh more than their content: 999 single bytes count as 999 + 999 * 256 =
      // 256,743.
      bytes += receivedBytes + pieces.length * PIECE_OVERHEAD_BYTES;
    }
    return bytes;
  }

  read(frame: Uint8Array): void {
    const type = frame[0];
    if (type === FrameType.rpcWhole) this.#readWholeRpc(frame.subarray(1));
    else if (type === FrameType.rpcStart || type === FrameType.rpcContinuation) {
      this.#readRpcChunk(frame);
    } else if (isStreamFrame(frame)) this.#readStreamFrame(frame);
    else this.#events.onViolation(`unknown frame type ${type}`);
  }

  dispose(): void {
    // A `Map` allows entries to be deleted while its keys are iterated.
    for (const label of this.#reassembliesByLabel.keys()) this.#release(label);
  }

  #readWholeRpc(message: Uint8Array): void {
    if (message.length <= this.#limits.maxRpcMessageBytes) this.#events.onRpcMessage(message);
    else this.#events.onViolation('complete RPC exceeds the message-size limit');
  }

  #readRpcChunk(frame: Uint8Array): void {
    // A frame too short for its id is dropped without a violation.
    if (frame.length < 1 + UINT32_BYTES) return;
    const label = `RPC ${readUint32(frame, 1)}`;
    const rest = frame.subarray(1 + UINT32_BYTES);
    const message =
      frame[0] === FrameType.rpcStart ? this.#start('RPC', label, rest) : this.#append(label, rest);
    if (message) this.#events.onRpcMessage(message);
  }

  #readStreamFrame(frame: Uint8Array): void {
    const split = splitStreamFrame(frame);
    if (!split) return;
    const [streamId, rest] = split;
    const message = this.#streamMessageFrom(frame[0], `stream ${streamId}`, rest);
    // An empty whole message still gets through, since an empty array is truthy; only `undefined`
    // means that there is nothing to deliver.
    if (message) this.#events.onStreamMessage(streamId, message);
  }

  #streamMessageFrom(type: number | undefined, label: string, rest: Uint8Array) {
    if (type === FrameType.streamStart) return this.#start('stream', label, rest);
    if (type === FrameType.streamContinuation) return this.#append(label, rest);
    // Only whole frames come this far, as `isStreamFrame` admits no types beyond the three.
    if (rest.length <= this.#limits.maxStreamMessageBytes) return rest;
    return this.#refuse('complete stream message exceeds the message-size limit');
  }

  /** Takes a message's first frame, and answers the message if that was all of it. */
  #start(kind: MessageKind, label: string, rest: Uint8Array): Uint8Array | undefined {
    if (rest.length < UINT32_BYTES) return undefined;
    const limits = this.#limits;
    const declaredBytes = readUint32(rest, 0);
    const firstBytes = rest.subarray(UINT32_BYTES);
    // A declared size of zero could never complete, because `#append` ignores empty pieces. A
    // label is free again once its message is complete.
    if (
      !declaredBytes ||
      firstBytes.length > declaredBytes ||
      this.#reassembliesByLabel.has(label)
    ) {
      return this.#refuse(`invalid or duplicate ${kind} start frame`);
    }
    if (
      declaredBytes > (kind === 'RPC' ? limits.maxRpcMessageBytes : limits.maxStreamMessageBytes)
    ) {
      return this.#refuse(`${label} exceeds the message-size limit`);
    }
    if (this.#reassembliesByLabel.size >= limits.maxConcurrentReassemblies) {
      return this.#refuse('too many concurrent message reassemblies');
    }
    if (this.#declaredBytesInFlight + declaredBytes > limits.maxInFlightReassemblyBytes) {
      return this.#refuse('aggregate reassembly memory limit exceeded');
    }

    const timer = this.#startTimer(label);
    // Must be in the map before `#append` looks it up. If the first frame holds everything,
    // `#append` releases it again and answers the message.
    this.#reassembliesByLabel.set(label, { declaredBytes, pieces: [], receivedBytes: 0, timer });
    this.#declaredBytesInFlight += declaredBytes;
    return this.#append(label, firstBytes);
  }

  #append(label: string, bytes: Uint8Array): Uint8Array | undefined {
    const reassembly = this.#reassembliesByLabel.get(label);
    // Continuations without a start are ignored. Empty ones do not restart the timer, so they
    // cannot keep a message open.
    if (!reassembly || bytes.length === 0) return undefined;
    reassembly.receivedBytes += bytes.length;
    // With 10 bytes declared and 6 received, a piece of 5 makes 11 and is refused before it is
    // stored.
    if (reassembly.receivedBytes > reassembly.declaredBytes) {
      return this.#refuse(`${label} continuation exceeds declared size`);
    }
    // A view into the frame, not a copy, so the caller must not reuse the frame's buffer.
    reassembly.pieces.push(bytes);
    clearTimeout(reassembly.timer);
    if (reassembly.receivedBytes < reassembly.declaredBytes) {
      reassembly.timer = this.#startTimer(label);
      return undefined;
    }
    // Released before delivery, so the limits no longer count this message when its event runs.
    this.#release(label);
    return joinBytes(reassembly.pieces);
  }

  /** Waits for the next frame, not for the whole message: a slow line takes minutes over a long one. */
  #startTimer(label: string): ReturnType<typeof setTimeout> {
    const timeOut = () => this.#refuse(`${label} reassembly timed out`);
    return unrefTimer(setTimeout(timeOut, this.#limits.reassemblyTimeoutMs));
  }

  #release(label: string): void {
    const reassembly = this.#reassembliesByLabel.get(label);
    if (!reassembly) return;
    clearTimeout(reassembly.timer);
    this.#declaredBytesInFlight -= reassembly.declaredBytes;
    this.#reassembliesByLabel.delete(label);
  }

  #refuse(reason: string): undefined {
    // Answers `undefined` so that callers can report and return "no message" in one statement.
    this.#events.onViolation(reason);
    return undefined;
  }
}

/**
 * An empty frame counts as type 0, which lies below the stream types.
 */
export function isStreamFrame([type = 0]: Uint8Array): boolean {
  return type >= FrameType.streamWhole && type <= FrameType.streamContinuation;
}
