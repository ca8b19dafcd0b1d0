import { onNextTurn, unrefTimer } from '../../util/timers';

/** The share of this process's time that reading other people's messages may take. */
const SHARE = 1 / 4;
/** So that the burst after a silence is read at once. */
const MAX_AHEAD_MS = 800;
/** Far more than an honest peer can have on its way: it waits for its answers. */
const MAX_WAITING_BYTES = 64 * 1024 * 1024;
const OVERHEAD_BYTES = 1024;

interface WaitingMessage {
  readonly bytes: number;
  read(): void;
}

/**
 * The time for reading, of which all peers together have one share: anybody can open many links. The
 * next to be read is whoever has taken the least of it lately, so a flood holds up only its senders.
 */
export class ReadingTime {
  readonly #waiting = new Set<PacedQueue>();
  #paidUntil = 0;
  #isPausing = false;

  await(queue: PacedQueue): void {
    this.#waiting.add(queue);
    if (!this.#isPausing) this.#readNext();
  }

  #readNext(): void {
    this.#isPausing = false;
    let next: PacedQueue | undefined;
    for (const queue of this.#waiting) {
      if (queue.isEmpty) this.#waiting.delete(queue);
      else if (!next || queue.paidUntil < next.paidUntil) next = queue;
    }
    if (!next) return;

    this.#isPausing = true;
    const startedAt = performance.now();
    next.readNext();
    const endedAt = performance.now();
    const priceMs = (endedAt - startedAt) / SHARE;
    next.paidUntil = Math.max(next.paidUntil, startedAt) + priceMs;
    this.#paidUntil = Math.max(this.#paidUntil, startedAt) + priceMs;
    const goOn = () => this.#readNext();
    const pauseMs = this.#paidUntil - MAX_AHEAD_MS - endedAt;
    if (pauseMs <= 0) onNextTurn(goOn);
    else unrefTimer(setTimeout(goOn, pauseMs));
  }
}

const readingTime = new ReadingTime();

/** Reads a peer's messages in their order, one in each turn of the event loop, and in its time. */
export class PacedQueue {
  /** When the time that reading this peer has taken is made up for. */
  paidUntil = 0;
  readonly #time: ReadingTime;
  readonly #waiting: WaitingMessage[] = [];
  #waitingBytes = 0;

  constructor(time = readingTime) {
    this.#time = time;
  }

  get isEmpty(): boolean {
    return this.#waiting.length === 0;
  }

  /** Answers false when too much is waiting already. `read` must not throw. */
  push({ length }: Uint8Array, read: () => void): boolean {
    if (this.#waitingBytes > MAX_WAITING_BYTES) return false;
    const bytes = length + OVERHEAD_BYTES;
    this.#waiting.push({ bytes, read });
    this.#waitingBytes += bytes;
    this.#time.await(this);
    return true;
  }

  readNext(): void {
    const next = this.#waiting.shift();
    if (!next) return;
    this.#waitingBytes -= next.bytes;
    next.read();
  }

  dispose(): void {
    this.#waiting.length = 0;
  }
}
