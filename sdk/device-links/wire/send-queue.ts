import type { BinaryPeerTransport, TransportProfile } from '../transport';

// How often the buffer is looked at: not every transport reports "drain".
const POLL_MS = 5;

/** How long a small message may wait behind what is on its way. A satellite takes more than half of it to answer. */
const LONGEST_LAG_MS = 1000;
const SMALLEST_WINDOW_BYTES = 32 * 1024;
const FIRST_WINDOW_BYTES = 128 * 1024;
/** What may leave between two pings: with more, a line that has become slow would be noticed late. */
const LONGEST_STRETCH_BYTES = 1024 * 1024;

/**
 * Lets senders through in their order while there is room, so that an edit overtakes a long file. On a slow line the
 * system's buffers, which nobody can look into, take megabytes at once. So what counts is what has arrived, by the
 * answers to pings.
 */
export class SendQueue {
  readonly #transport: BinaryPeerTransport;
  readonly #profile: TransportProfile;
  readonly #waiting: (() => void)[] = [];
  /** What the line takes within the longest lag. Endless until the other end has answered a ping. */
  #windowBytes = Number.POSITIVE_INFINITY;
  #sentBytes = 0;
  /** What was sent before the last ping, and before the last one that was answered. */
  #pingedBytes = 0;
  #arrivedBytes = 0;
  #poll: ReturnType<typeof setInterval> | undefined;
  #isDisposed = false;

  constructor(transport: BinaryPeerTransport, profile: TransportProfile) {
    this.#transport = transport;
    this.#profile = profile;
    transport.on('drain', () => this.#resume());
  }

  /** The size of the pieces of a long message: on a slow line, others get in between before they have waited long. */
  get pieceBytes(): number {
    return Math.floor(this.#windowBytes / 2);
  }

  /** Whether a ping has to follow what was sent. It must not wait for room, which comes with its answer. */
  get isPingDue(): boolean {
    const stretchBytes = Math.min(this.#windowBytes / 4, LONGEST_STRETCH_BYTES);
    return this.#isMeasured && this.#sentBytes - this.#pingedBytes > stretchBytes;
  }

  /** Runs `send` at once, or else when there is room, and then answers a promise to wait for. */
  whenRoom(send: () => void): Promise<void> | undefined {
    if (this.#waiting.length === 0 && this.#hasRoom()) {
      send();
      return undefined;
    }
    this.#poll ??= setInterval(() => {
      if (this.#bufferedBytes() <= this.#profile.lowWaterMark) this.#resume();
    }, POLL_MS);
    return new Promise((resolve, reject) => {
      this.#waiting.push(() => {
        try {
          send();
          resolve();
        } catch (error) {
          reject(error);
        }
      });
    });
  }

  send(message: Uint8Array): void {
    this.#sentBytes += message.length;
    this.#transport.send(message);
  }

  /** Call it with each ping, and the answered function with the answer: all that was sent before has arrived. */
  notePing(): () => void {
    const sentBytes = this.#sentBytes;
    const bytesUnderWay = sentBytes - this.#arrivedBytes;
    const startedAt = performance.now();
    this.#pingedBytes = sentBytes;
    return () => {
      this.#arrivedBytes = Math.max(this.#arrivedBytes, sentBytes);
      this.#fitWindow(bytesUnderWay, Math.max(performance.now() - startedAt, 1));
      this.#resume();
    };
  }

  /** Lets everyone through: the buffer of a closed transport never drains. */
  dispose(): void {
    this.#isDisposed = true;
    this.#resume();
  }

  // The buffer is measured before every frame, since "drain" promises room for one at most.
  #resume(): void {
    while (this.#waiting.length > 0 && this.#hasRoom()) this.#waiting.shift()?.();
    if (this.#waiting.length > 0) return;
    clearInterval(this.#poll);
    this.#poll = undefined;
  }

  get #isMeasured(): boolean {
    return Number.isFinite(this.#windowBytes);
  }

  #hasRoom(): boolean {
    if (this.#isDisposed) return true;
    const isLineFree = this.#pingedBytes - this.#arrivedBytes <= this.#windowBytes;
    return isLineFree && this.#bufferedBytes() <= this.#profile.highWaterMark;
  }

  /** A ping with little before it says nothing of the line, which may have become slow since it was last busy. */
  #fitWindow(arrivedBytes: number, tookMs: number): void {
    if (!this.#isMeasured || arrivedBytes < SMALLEST_WINDOW_BYTES) {
      this.#windowBytes = Math.min(this.#windowBytes, FIRST_WINDOW_BYTES);
      return;
    }
    const takenBytes = (arrivedBytes / tookMs) * LONGEST_LAG_MS;
    const keptBytes = tookMs < LONGEST_LAG_MS ? this.#windowBytes : 0;
    this.#windowBytes = Math.max(SMALLEST_WINDOW_BYTES, takenBytes, keptBytes);
  }

  #bufferedBytes(): number {
    return this.#transport.getBufferedAmount?.() ?? 0;
  }
}
