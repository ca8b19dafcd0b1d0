import { onNextTurn, unrefTimer } from '../../util/timers';

/** The share of this process's time that reading one peer may take. */
const SHARE = 1 / 4;
/** What a quiet peer has saved up, so that the burst after its silence is read at once. */
const MAX_SAVED_MS = 200;
/** Far more than an honest peer can have on its way: it waits for its answers. */
const MAX_WAITING_BYTES = 64 * 1024 * 1024;
const OVERHEAD_BYTES = 1024;

interface WaitingMessage {
  readonly bytes: number;
  read(): void;
}

/**
 * Reads a peer's messages in their order, one in each turn of the event loop, and holds them back when
 * reading them has taken more than the peer's share of time. Whoever sends without end then waits for
 * themselves, and nobody else does.
 */
export class PacedQueue {
  readonly #waiting: WaitingMessage[] = [];
  #waitingBytes = 0;
  #savedMs = MAX_SAVED_MS;
  #countedAt = performance.now();
  #isPausing = false;

  get isEmpty(): boolean {
    return this.#waiting.length === 0;
  }

  /** Answers false when too much is waiting already. `read` must not throw. */
  push({ length }: Uint8Array, read: () => void): boolean {
    if (this.#waitingBytes > MAX_WAITING_BYTES) return false;
    const bytes = length + OVERHEAD_BYTES;
    this.#waiting.push({ bytes, read });
    this.#waitingBytes += bytes;
    if (!this.#isPausing) this.#readNext();
    return true;
  }

  dispose(): void {
    this.#waiting.length = 0;
  }

  #readNext(): void {
    this.#isPausing = false;
    const startedAt = performance.now();
    this.#savedMs += (startedAt - this.#countedAt) * SHARE;
    this.#savedMs = Math.min(this.#savedMs, MAX_SAVED_MS);
    this.#countedAt = startedAt;
    const next = this.#waiting.shift();
    if (!next) return;

    this.#waitingBytes -= next.bytes;
    this.#isPausing = true;
    next.read();
    this.#savedMs -= performance.now() - startedAt;
    const goOn = () => this.#readNext();
    if (this.#savedMs > 0) onNextTurn(goOn);
    else unrefTimer(setTimeout(goOn, -this.#savedMs / SHARE));
  }
}
