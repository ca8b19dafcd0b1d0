import type { BinaryPeerTransport, TransportProfile } from '../transport';

// Not every transport reports "drain".
const POLL_MS = 5;

/** Lets senders through in the order they came, while the transport's buffer has room. */
export class SendQueue {
  readonly #transport: BinaryPeerTransport;
  readonly #profile: TransportProfile;
  readonly #waiting: (() => void)[] = [];
  #poll: ReturnType<typeof setInterval> | undefined;
  #isDisposed = false;

  constructor(transport: BinaryPeerTransport, profile: TransportProfile) {
    this.#transport = transport;
    this.#profile = profile;
    transport.on('drain', () => this.#resume());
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

  #hasRoom(): boolean {
    return this.#isDisposed || this.#bufferedBytes() <= this.#profile.highWaterMark;
  }

  #bufferedBytes(): number {
    return this.#transport.getBufferedAmount?.() ?? 0;
  }
}
