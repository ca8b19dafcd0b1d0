import { BoundedMap } from '../../util/bounded-map';
import { onNextTurn, unrefTimer } from '../../util/timers';

/** The share of this process's time that other people's messages may take. */
const SHARE = 1 / 4;
/** So that a group of a hundred thousand rows is fetched at once, and what comes after a silence. */
const MAX_AHEAD_MS = 10_000;
/** A longer step is paid for at once: some of these in a row, and the user's own calls would wait. */
const LONGEST_SHORT_STEP_MS = 100;
/** About as many as ever wait at once. */
const CROWD = 32;
/** Far more than an honest peer can have on its way: it waits for its answers. */
const MAX_WAITING_BYTES = 64 * 1024 * 1024;
/** Of messages whose ends have yet to come: room for some of the longest, from several devices. */
const MAX_UNFINISHED_BYTES = 512 * 1024 * 1024;
/** Free for each link, since a newcomer may have the same address as somebody who sends too much. */
const FREE_BYTES = 1024 * 1024;
const OVERHEAD_BYTES = 1024;
/** More than a user has fellow members. */
const MAX_ACCOUNTS = 1000;

/** Whose time and room a link takes. */
export interface Payer {
  /** Each gets as much time as any other: one for every member, and one for all strangers together. */
  readonly account: unknown;
  /** Of those who share an account, too, each gets as much time, however many links they have. */
  readonly person?: string;
}

interface WaitingMessage {
  readonly bytes: number;
  read(): void;
  /** Called instead when the link has ended. */
  drop?(): void;
}

interface Turn extends Payer {
  readonly queue: PacedQueue;
  readonly restsUntil: number;
  readonly takenByAccount: number;
  readonly takenByPerson: number;
}

/** What each has taken of the time that they share. */
class TakenTime {
  readonly #msByTaker = new BoundedMap<unknown, number>(MAX_ACCOUNTS);
  /** What their last turn has cost, with all its later steps. */
  readonly #lastTurnMsByTaker = new BoundedMap<unknown, number>(MAX_ACCOUNTS);
  /** Those whose last turn had no long step. */
  readonly #quickTakers = new BoundedMap<unknown, true>(MAX_ACCOUNTS);
  /** What counts as taken for whoever begins to wait: nobody saves up time by being silent. */
  #startMs = 0;

  beginToWait(taker: unknown): void {
    this.#msByTaker.set(taker, Math.max(this.#startMs, this.#by(taker)));
  }

  /**
   * What they will have taken after a turn like their last. By what they have taken before it, a short message
   * would wait for a long turn of everybody else.
   */
  afterNextTurn(taker: unknown): number {
    const lastTurnMs = this.#lastTurnMsByTaker.get(taker) ?? 0;
    return this.#by(taker) + Math.min(lastTurnMs, LONGEST_SHORT_STEP_MS);
  }

  isQuick(taker: unknown): boolean {
    return this.#quickTakers.has(taker);
  }

  noteTurnOf(taker: unknown): void {
    this.#startMs = Math.max(this.#startMs, this.#by(taker));
    this.#lastTurnMsByTaker.set(taker, 0);
    this.#quickTakers.set(taker, true);
  }

  add(taker: unknown, ms: number): void {
    this.#msByTaker.set(taker, this.#by(taker) + ms);
    this.#lastTurnMsByTaker.set(taker, (this.#lastTurnMsByTaker.get(taker) ?? 0) + ms);
    if (ms > LONGEST_SHORT_STEP_MS) this.#quickTakers.delete(taker);
    // Else those who always come under new names would for ever go before whoever has had a turn.
    this.#startMs += ms / CROWD;
  }

  #by(taker: unknown): number {
    return this.#msByTaker.getOrMake(taker, () => this.#startMs);
  }
}

/**
 * The time for reading and answering, of which all peers together have one share: anybody can open
 * many links. The next turn goes to whoever will have taken the least by its end, over all their links, so a
 * flood holds up only its senders. What we hold for them until then is counted in the same way.
 */
export class TimeForOthers {
  readonly #now: () => number;
  /** All that hold something. Of one person's, the first has the next turn. */
  readonly #queues = new Set<PacedQueue>();
  readonly #takenByAccounts = new TakenTime();
  /** Within an account. Whoever has just come to shake hands goes before a crowd that always does. */
  readonly #takenByPersons = new BoundedMap<unknown, TakenTime>(MAX_ACCOUNTS);
  #paidUntil = 0;
  /** After a long step. Whoever took none in their last turn goes on meanwhile. */
  #restsUntil = 0;
  #pause: ReturnType<typeof setTimeout> | undefined;
  #isBusy = false;

  constructor(now = () => performance.now()) {
    this.#now = now;
  }

  await(queue: PacedQueue): void {
    const { account, person } = queue.getPayer();
    const others = [...this.#queues]
      .filter((other) => other !== queue && !other.isEmpty)
      .map((other) => other.getPayer())
      .filter((payer) => payer.account === account);
    if (others.length === 0) this.#takenByAccounts.beginToWait(account);
    if (!others.some((payer) => payer.person === person)) {
      this.#takenWithin(account).beginToWait(person);
    }
    this.#queues.add(queue);
    if (!this.#isBusy) this.#giveTurn();
  }

  /** Runs `work` in the next turn of the event loop, however much the queue owes, and charges it. */
  lend(queue: PacedQueue, work: () => void, onCharged?: () => void): void {
    const payer = queue.getPayer(); // the work may end the link, and then nobody could tell
    let startedAt = 0;
    onNextTurn(() => {
      startedAt = this.#now();
      work();
    });
    // Right after that, and all that it has set off in promises: most of an answer is made there.
    onNextTurn(() => {
      this.#charge(payer, startedAt);
      onCharged?.();
    });
  }

  /** Whether we hold too much already for the same person, on all their links together. */
  isFullFor(payer: Payer): boolean {
    let [waitingBytes, unfinishedBytes] = [0, 0];
    for (const queue of this.#queuesOf(payer)) {
      waitingBytes += queue.waitingBytes;
      unfinishedBytes += queue.getUnfinishedBytes();
    }
    return waitingBytes > MAX_WAITING_BYTES || unfinishedBytes > MAX_UNFINISHED_BYTES;
  }

  #giveTurn(): void {
    clearTimeout(this.#pause);
    const next = this.#findNext();
    if (!next) return;
    const { queue, account, person, restsUntil } = next;
    const pauseMs = Math.max(this.#paidUntil - MAX_AHEAD_MS, restsUntil) - this.#now();
    if (pauseMs > 0) {
      this.#pause = unrefTimer(setTimeout(() => this.#giveTurn(), pauseMs));
      return;
    }
    this.#isBusy = true;
    this.#takenByAccounts.noteTurnOf(account);
    this.#takenWithin(account).noteTurnOf(person);
    this.#queues.delete(queue);
    this.#queues.add(queue); // behind the person's other links
    this.lend(
      queue,
      () => queue.readNext(),
      () => {
        this.#isBusy = false;
        this.#giveTurn();
      },
    );
  }

  #findNext(): Turn | undefined {
    let next: Turn | undefined;
    for (const queue of this.#queues) {
      if (queue.isEmpty) {
        if (queue.getUnfinishedBytes() === 0) this.#queues.delete(queue);
        continue;
      }
      const turn = this.#turnOf(queue);
      if (!next || isBefore(turn, next)) next = turn;
    }
    return next;
  }

  #turnOf(queue: PacedQueue): Turn {
    const { account, person } = queue.getPayer();
    const persons = this.#takenWithin(account);
    const isQuick = this.#takenByAccounts.isQuick(account) || persons.isQuick(person);
    return {
      queue,
      account,
      person,
      restsUntil: isQuick || this.#restsUntil <= this.#now() ? 0 : this.#restsUntil,
      takenByAccount: this.#takenByAccounts.afterNextTurn(account),
      takenByPerson: persons.afterNextTurn(person),
    };
  }

  #queuesOf({ account, person }: Payer): PacedQueue[] {
    return [...this.#queues].filter((queue) => {
      const payer = queue.getPayer();
      return payer.account === account && payer.person === person;
    });
  }

  #takenWithin(account: unknown): TakenTime {
    return this.#takenByPersons.getOrMake(account, () => new TakenTime());
  }

  #charge({ account, person }: Payer, startedAt: number): void {
    const tookMs = this.#now() - startedAt;
    const priceMs = tookMs / SHARE;
    this.#takenByAccounts.add(account, tookMs);
    this.#takenWithin(account).add(person, tookMs);
    this.#paidUntil = Math.max(this.#paidUntil, startedAt) + priceMs;
    if (tookMs > LONGEST_SHORT_STEP_MS) this.#restsUntil = startedAt + priceMs;
  }
}

/** Of equals, the first to come has the next turn. */
function isBefore(turn: Turn, other: Turn): boolean {
  if (turn.restsUntil !== other.restsUntil) return turn.restsUntil < other.restsUntil;
  if (turn.account === other.account) return turn.takenByPerson < other.takenByPerson;
  return turn.takenByAccount < other.takenByAccount;
}

const timeForOthers = new TimeForOthers();

/** Reads a peer's messages in their order, one in each turn of the event loop, and in its time. */
export class PacedQueue {
  readonly #time: TimeForOthers;
  readonly #waiting: WaitingMessage[] = [];
  readonly #payer: Payer = { account: Symbol('one link') };
  #waitingBytes = 0;

  constructor(time = timeForOthers) {
    this.#time = time;
  }

  /** Unless somebody knows better, each link is a person of its own. */
  getPayer = () => this.#payer;
  /** What has been read of messages whose ends have yet to come. */
  getUnfinishedBytes = () => 0;

  get isEmpty(): boolean {
    return this.#waiting.length === 0;
  }

  get waitingBytes(): number {
    return this.#waitingBytes;
  }

  /** Answers false when we hold too much for the same person already. `read` must not throw. */
  push({ length }: Uint8Array, read: () => void): boolean {
    const isFree = this.#waitingBytes + this.getUnfinishedBytes() < FREE_BYTES;
    if (!isFree && this.#time.isFullFor(this.getPayer())) return false;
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
    this.#waitingBytes = 0;
    for (const message of this.#waiting.splice(0)) message.drop?.();
  }

  #add(message: WaitingMessage): void {
    this.#waitingBytes += message.bytes;
    if (this.#waiting.push(message) === 1) this.#time.await(this);
  }
}
