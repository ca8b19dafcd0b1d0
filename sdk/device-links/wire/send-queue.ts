import type { BinaryPeerTransport, TransportProfile } from '../transport';

// How often the buffer is looked at: not every transport reports "drain".
const POLL_MS = 5;

/** How long a small message may wait behind what lies in the transport's buffer. */
const LONGEST_LAG_MS = 500;
/** A busy line always has more than this waiting, by which a late ping tells it from a dead one. */
const SMALLEST_WINDOW_BYTES = 64 * 1024;
const FIRST_WINDOW_BYTES = 256 * 1024;

/** Lets senders through in their order while the transport has room, so that an edit overtakes a long file. */
export class SendQueue {
  readonly #transport: BinaryPeerTransport;
  readonly #profile: TransportProfile;
  readonly #waiting: (() => void)[] = [];
  /** What the line has lately taken within the longest lag. */
  #windowBytes = FIRST_WINDOW_BYTES;
  #isMeasured = false;
  /** The buffer as it was when it last grew, or when somebody began to wait. */
  #before = { bytes: 0, at: 0 };
  #poll: ReturnType<typeof setInterval> | undefined;
  #isDisposed = false;

  constructor(transport: BinaryPeerTransport, profile: TransportProfile) {
    this.#transport = transport;
    this.#profile = profile;
    transport.on('drain', () => this.#resume());
  }

  /** The size of the pieces of a long message: on a slow line, others get in between before they have waited long. */
  get pieceBytes(): number {
    return this.#isMeasured ? Math.floor(this.#windowBytes / 2) : Number.POSITIVE_INFINITY;
  }

  /** Runs `send` at once, or else when there is room, and then answers a promise to wait for. */
  whenRoom(send: () => void): Promise<void> | undefined {
    if (this.#waiting.length === 0 && this.#hasRoom()) {
      send();
      return undefined;
    }
    if (this.#waiting.length === 0) this.#noteBuffer();
    this.#poll ??= setInterval(() => {
      this.#fitWindow();
      if (this.#bufferedBytes() <= Math.min(this.#profile.lowWaterMark, this.#windowBytes)) {
        this.#resume();
      }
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

  /** Lets everyone through: the buffer of a closed transport never drains. */
  dispose(): void {
    this.#isDisposed = true;
    this.#resume();
  }

  // The buffer is measured before every frame, since "drain" promises room for one at most.
  #resume(): void {
    while (this.#waiting.length > 0 && this.#hasRoom()) {
      this.#waiting.shift()?.();
      this.#noteBuffer();
    }
    if (this.#waiting.length > 0) return;
    clearInterval(this.#poll);
    this.#poll = undefined;
  }

  #hasRoom(): boolean {
    const { highWaterMark } = this.#profile;
    return this.#isDisposed || this.#bufferedBytes() <= Math.min(highWaterMark, this.#windowBytes);
  }

  #noteBuffer(): void {
    this.#before = { bytes: this.#bufferedBytes(), at: performance.now() };
  }

  /** Sets the window to what the line takes. It at most doubles: the system's own buffer takes the first bytes at once. */
  #fitWindow(): void {
    const { bytes, at } = this.#before;
    const goneBytes = bytes - this.#bufferedBytes();
    if (goneBytes <= 0) return;
    this.#isMeasured = true;
    const takenBytes = (goneBytes / (performance.now() - at)) * LONGEST_LAG_MS;
    const window = Math.min(takenBytes, 2 * this.#windowBytes, this.#profile.highWaterMark);
    this.#windowBytes = Math.max(window, SMALLEST_WINDOW_BYTES);
  }

  #bufferedBytes(): number {
    return this.#transport.getBufferedAmount?.() ?? 0;
  }
}
