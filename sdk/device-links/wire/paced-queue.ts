import { onNextTurn, unrefTimer } from '../../util/timers';

/** The share of this process's time that other people's messages may take. */
const SHARE = 1 / 4;
/** So that a group of a hundred thousand rows is fetched at once, and what comes after a silence. */
const MAX_AHEAD_MS = 10_000;
/** A longer step is paid for at once: some of these in a row, and the user's own calls would wait. */
const LONGEST_SHORT_STEP_MS = 100;
/** Far more than an honest peer can have on its way: it waits for its answers. */
const MAX_WAITING_BYTES = 64 * 1024 * 1024;
const OVERHEAD_BYTES = 1024;

interface WaitingMessage {
  readonly bytes: number;
  read(): void;
  /** Called instead when the link has ended. */
  drop?(): void;
}

/**
 * The time for reading and answering, of which all peers together have one share: anybody can open
 * many links. The next turn goes to whoever has taken the least of it lately, so a flood holds up only
 * its senders.
 */
export class TimeForOthers {
  readonly #waiting = new Set<PacedQueue>();
  #paidUntil = 0;
  #restsUntil = 0;
  #isBusy = false;

  await(queue: PacedQueue): void {
    this.#waiting.add(queue);
    if (!this.#isBusy) this.#giveTurn();
  }

  /** Runs `work` in the next turn of the event loop, however much the queue owes, and charges it. */
  lend(queue: PacedQueue, work: () => void, onCharged?: () => void): void {
    let startedAt = 0;
    onNextTurn(() => {
      startedAt = performance.now();
      work();
    });
    // Right after that, and all that it has set off in promises: most of an answer is made there.
    onNextTurn(() => {
      this.#charge(queue, startedAt);
      onCharged?.();
    });
  }

  #giveTurn(): void {
    const next = this.#takeNext();
    this.#isBusy = next !== undefined;
    if (!next) return;
    const pauseMs = Math.max(this.#paidUntil - MAX_AHEAD_MS, this.#restsUntil) - performance.now();
    if (pauseMs > 0) unrefTimer(setTimeout(() => this.#giveTurn(), pauseMs));
    else
      this.lend(
        next,
        () => next.readNext(),
        () => this.#giveTurn(),
      );
  }

  #takeNext(): PacedQueue | undefined {
    let next: PacedQueue | undefined;
    for (const queue of this.#waiting) {
      if (queue.isEmpty) this.#waiting.delete(queue);
      else if (!next || queue.paidUntil < next.paidUntil) next = queue;
    }
    return next;
  }

  #charge(queue: PacedQueue, startedAt: number): void {
    const endedAt = performance.now();
    const priceMs = (endedAt - startedAt) / SHARE;
    queue.paidUntil = Math.max(queue.paidUntil, startedAt) + priceMs;
    this.#paidUntil = Math.max(this.#paidUntil, startedAt) + priceMs;
    if (endedAt - startedAt > LONGEST_SHORT_STEP_MS) this.#restsUntil = startedAt + priceMs;
  }
}

const timeForOthers = new TimeForOthers();

/** Reads a peer's messages in their order, one in each turn of the event loop, and in its time. */
export class PacedQueue {
  /** When the time that this peer has taken is made up for. */
  paidUntil = 0;
  readonly #time: TimeForOthers;
  readonly #waiting: WaitingMessage[] = [];
  #waitingBytes = 0;

  constructor(time = timeForOthers) {
    this.#time = time;
  }

  get isEmpty(): boolean {
    return this.#waiting.length === 0;
  }

  /** Answers false when too much is waiting already. `read` must not throw. */
  push({ length }: Uint8Array, read: () => void): boolean {
    if (this.#waitingBytes > MAX_WAITING_BYTES) return false;
    this.#add({ bytes: length + OVERHEAD_BYTES, read });
    return true;
  }

  /** Completes when the peer has its turn for other work than reading, or its link has ended. */
  turn(): Promise<void> {
    return new Promise((resolve) => this.#add({ bytes: 0, read: resolve, drop: resolve }));
  }

  /**
   * Completes in the next turn of the event loop. For the later steps of work that others wait for
   * too: it goes on whatever the peer owes, which delays the peer's next turn instead.
   */
  pause(): Promise<void> {
    return new Promise((resolve) => this.#time.lend(this, resolve));
  }

  readNext(): void {
    const next = this.#waiting.shift();
    if (!next) return;
    this.#waitingBytes -= next.bytes;
    next.read();
  }

  dispose(): void {
    for (const message of this.#waiting.splice(0)) message.drop?.();
  }

  #add(message: WaitingMessage): void {
    this.#waiting.push(message);
    this.#waitingBytes += message.bytes;
    this.#time.await(this);
  }
}
