import { BoundedMap } from '../../util/bounded-map';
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
const MAX_ACCOUNTS = 1000;

/** Whose time and room a link takes. */
export interface Payer {
  /** Every group has the same share of the time: one member, say, or all strangers together. */
  readonly group: unknown;
  /** Within a group people take turns, however many links each of them has. */
  readonly person: unknown;
}

interface WaitingMessage {
  readonly bytes: number;
  read(): void;
  /** Called instead when the link has ended. */
  drop?(): void;
}

/**
 * The time for reading and answering, of which all peers together have one share: anybody can open
 * many links. The next turn goes to whoever has taken the least of it over all their links, so a flood
 * holds up only its senders.
 */
export class TimeForOthers {
  /** Of all links together. */
  waitingBytes = 0;
  readonly #waiting = new Set<PacedQueue>();
  readonly #takenMsByAccount = new BoundedMap<unknown, number>(MAX_ACCOUNTS);
  /** What all who wait have had at least. Nobody saves up time by being silent. */
  #takenMsByAll = 0;
  #paidUntil = 0;
  #restsUntil = 0;
  #isBusy = false;

  await(queue: PacedQueue): void {
    this.#waiting.add(queue);
    if (!this.#isBusy) this.#giveTurn();
  }

  /** Runs `work` in the next turn of the event loop, however much the queue owes, and charges it. */
  lend(queue: PacedQueue, work: () => void, onCharged?: () => void): void {
    const payer = queue.getPayer(); // the work may end the link, and then nobody could tell
    let startedAt = 0;
    onNextTurn(() => {
      startedAt = performance.now();
      work();
    });
    // Right after that, and all that it has set off in promises: most of an answer is made there.
    onNextTurn(() => {
      this.#charge(payer, startedAt);
      onCharged?.();
    });
  }

  /** Whether too much of one person is waiting already, on all their links together. */
  isFullFor({ group, person }: Payer): boolean {
    if (this.waitingBytes <= MAX_WAITING_BYTES) return false;
    let bytes = 0;
    for (const queue of this.#waiting) {
      const payer = queue.getPayer();
      if (payer.group === group && payer.person === person) bytes += queue.waitingBytes;
    }
    return bytes > MAX_WAITING_BYTES;
  }

  #giveTurn(): void {
    const next = this.#findNext();
    this.#isBusy = next !== undefined;
    if (!next) return;
    const pauseMs = Math.max(this.#paidUntil - MAX_AHEAD_MS, this.#restsUntil) - performance.now();
    if (pauseMs > 0) {
      unrefTimer(setTimeout(() => this.#giveTurn(), pauseMs));
      return;
    }
    // Of one person's links, the others come first the next time.
    this.#waiting.delete(next);
    this.#waiting.add(next);
    this.#takenMsByAll = Math.max(this.#takenMsByAll, this.#takenMsBy(next.getPayer().group));
    this.lend(
      next,
      () => next.readNext(),
      () => this.#giveTurn(),
    );
  }

  #findNext(): PacedQueue | undefined {
    let next: PacedQueue | undefined;
    let [leastOfGroup, leastOfPerson] = [0, 0];
    for (const queue of this.#waiting) {
      if (queue.isEmpty) {
        this.#waiting.delete(queue);
        continue;
      }
      const { group, person } = queue.getPayer();
      const [ofGroup, ofPerson] = [this.#takenMsBy(group), this.#takenMsBy(person)];
      if (next && (ofGroup - leastOfGroup || ofPerson - leastOfPerson) >= 0) continue;
      [next, leastOfGroup, leastOfPerson] = [queue, ofGroup, ofPerson];
    }
    return next;
  }

  #takenMsBy(account: unknown): number {
    return this.#takenMsByAccount.get(account) ?? 0;
  }

  #charge({ group, person }: Payer, startedAt: number): void {
    const endedAt = performance.now();
    const priceMs = (endedAt - startedAt) / SHARE;
    for (const account of new Set([group, person])) {
      const takenMs = Math.max(this.#takenMsBy(account), this.#takenMsByAll) + endedAt - startedAt;
      this.#takenMsByAccount.set(account, takenMs);
    }
    this.#paidUntil = Math.max(this.#paidUntil, startedAt) + priceMs;
    if (endedAt - startedAt > LONGEST_SHORT_STEP_MS) this.#restsUntil = startedAt + priceMs;
  }
}

const timeForOthers = new TimeForOthers();

/** Reads a peer's messages in their order, one in each turn of the event loop, and in its time. */
export class PacedQueue {
  /** Unless somebody knows better, each link is a person of its own. */
  getPayer: () => Payer = () => ({ group: this, person: this });
  readonly #time: TimeForOthers;
  readonly #waiting: WaitingMessage[] = [];
  #waitingBytes = 0;

  constructor(time = timeForOthers) {
    this.#time = time;
  }

  get isEmpty(): boolean {
    return this.#waiting.length === 0;
  }

  get waitingBytes(): number {
    return this.#waitingBytes;
  }

  /** Answers false when too much of the same person is waiting already. `read` must not throw. */
  push({ length }: Uint8Array, read: () => void): boolean {
    if (this.#time.isFullFor(this.getPayer())) return false;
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
    this.#countBytes(-next.bytes);
    next.read();
  }

  dispose(): void {
    this.#countBytes(-this.#waitingBytes);
    for (const message of this.#waiting.splice(0)) message.drop?.();
  }

  #add(message: WaitingMessage): void {
    this.#waiting.push(message);
    this.#countBytes(message.bytes);
    this.#time.await(this);
  }

  #countBytes(bytes: number): void {
    this.#waitingBytes += bytes;
    this.#time.waitingBytes += bytes;
  }
}
