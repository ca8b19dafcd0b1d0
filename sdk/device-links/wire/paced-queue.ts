// Shares out the time in which this process reads and answers the messages of other people. Whose turn is next follows from
// start-time fair queuing, and whoever has taken time in advance pays it back by waiting.
import { BoundedMap } from '../../util/bounded-map';
import { onNextTurn, unrefTimer } from '../../util/timers';

/** The share of this process's time that other people's messages may take. */
const SHARE = 1 / 4;
/** How much of it anybody may take in advance: a group of a hundred thousand rows is fetched without a wait. */
const MAX_AHEAD_MS = 10_000;
/** The longest step after which the next may follow at once. After some longer ones, the user's own calls would wait. */
const LONGEST_SHORT_STEP_MS = 100;
/** How long nobody is given a turn before all are looked at again: others may have paid, or a stranger become a member. */
const LONGEST_PAUSE_MS = 100;
/** Whoever owes less has taken short steps only, and need not rest after somebody's long one. */
const LITTLE_AHEAD_MS = 1000;
/** About as many as ever take turns at once, by their weight. */
const CROWD = 40;
/** What is held of one person at most: far more than an honest peer, which waits for its answers, can have on its way. */
const MAX_WAITING_BYTES = 64 * 1024 * 1024;
/** The same for all people together, with the messages whose ends have yet to come: room for some of the longest. */
const MAX_HELD_BYTES = 512 * 1024 * 1024;
/** Free for each link, since a newcomer may have the same address as somebody who sends too much. */
const FREE_BYTES = 1024 * 1024;
const OVERHEAD_BYTES = 1024;
/** How many accounts are remembered: more than a user has fellow members. */
const MAX_ACCOUNTS = 1000;

/** Whose time and room a link takes. */
export interface Payer {
  /** Each gets as much time as any other: one for every member, and one for all strangers together. */
  readonly account: unknown;
  /** Tells apart who shares the account. Each gets as much time as any other, however many links they have. */
  readonly person?: string;
  /** How many times as much the account gets. */
  readonly weight?: number;
}

interface Step {
  readonly bytes: number;
  /** Others wait for it too, so it may be taken however much the peer owes. */
  readonly isUrgent?: boolean;
  take(): void;
  /** Called instead when the link has ended. */
  drop?(): void;
}

interface Debt {
  readonly account: unknown;
  readonly weight: number;
  /** What `#paid` comes to by then. */
  readonly paidBy: number;
}

interface Turn extends Payer {
  readonly queue: PacedQueue;
  readonly mayBeginAt: number;
}

/**
 * Start-time fair queuing. Each taker has a clock that goes on by the time they take, and whoever's is furthest
 * behind comes next. None stays far behind the common clock, which follows the turns, so nobody saves up time by
 * being silent.
 */
class FairOrder {
  readonly #clocksByTaker = new BoundedMap<unknown, number>(MAX_ACCOUNTS);
  #commonClock = 0;

  /** A newcomer's is a little behind, so that they need not wait until each of a crowd has had a turn. */
  clockOf(taker: unknown): number {
    const newClock = this.#commonClock - LONGEST_SHORT_STEP_MS;
    return Math.max(newClock, this.#clocksByTaker.get(taker) ?? newClock);
  }

  charge(taker: unknown, tookMs: number): void {
    const clock = this.clockOf(taker);
    this.#clocksByTaker.set(taker, clock + tookMs);
    // The common clock goes on at every turn: otherwise those who always come under new names would stay before all others.
    this.#commonClock = Math.max(this.#commonClock, clock) + tookMs / CROWD;
  }
}

/**
 * Who owes time, since they took it in advance. All pay at once, each by their weight, out of the share for others. So
 * whoever is alone again pays faster.
 */
class Debts {
  readonly #debtsByAccount = new BoundedMap<unknown, Debt>(MAX_ACCOUNTS);
  /** What each account has paid since the start, for each unit of its weight. */
  #paid = 0;
  /** How much of that comes with each millisecond. */
  #pace = SHARE;
  #paidUntil = 0;

  /** How long the account will go on paying, if nothing changes. */
  lengthOf(account: unknown, now: number): number {
    this.#payUntil(now);
    const debt = this.#debtsByAccount.get(account);
    return debt ? (debt.paidBy - this.#paid) / this.#pace : 0;
  }

  add({ account, weight = 1 }: Payer, startedAt: number, tookMs: number): void {
    this.#payUntil(startedAt);
    const owedFrom = this.#debtsByAccount.get(account)?.paidBy ?? this.#paid;
    this.#debtsByAccount.set(account, { account, weight, paidBy: owedFrom + tookMs / weight });
    this.#setPace();
  }

  #payUntil(now: number): void {
    let leftMs = now - this.#paidUntil;
    this.#paidUntil = now;
    while (leftMs > 0) {
      const first = leastOf(this.#debtsByAccount.values(), ({ paidBy }) => paidBy);
      if (!first) return;
      const neededMs = (first.paidBy - this.#paid) / this.#pace;
      if (neededMs > leftMs) {
        this.#paid += leftMs * this.#pace;
        return;
      }
      this.#paid = first.paidBy;
      this.#debtsByAccount.delete(first.account);
      this.#setPace();
      leftMs -= neededMs;
    }
  }

  #setPace(): void {
    let allWeights = 0;
    for (const { weight } of this.#debtsByAccount.values()) allWeights += weight;
    this.#pace = SHARE / Math.min(allWeights, CROWD);
  }
}

/**
 * The time for reading and answering, of which all peers together have one share: anybody can open
 * many links. Each account pays for its own steps with an equal part of that share, and waits for nobody
 * else's debts. So a flood holds up only its senders, and what we hold for them until then has a bound, too.
 */
export class TimeForOthers {
  readonly #now: () => number;
  /** All that hold something. Of equals, the first comes next. */
  readonly #queues = new Set<PacedQueue>();
  readonly #accounts = new FairOrder();
  readonly #personsByAccount = new BoundedMap<unknown, FairOrder>(MAX_ACCOUNTS);
  readonly #debts = new Debts();
  /** After a long step, the user's own calls come first. */
  #restsUntil = 0;
  #pause: ReturnType<typeof setTimeout> | undefined;
  #isBusy = false;

  constructor(now = () => performance.now()) {
    this.#now = now;
  }

  await(queue: PacedQueue): void {
    this.#queues.delete(queue);
    this.#queues.add(queue); // behind the person's other links
    if (!this.#isBusy) this.#giveTurn();
  }

  /**
   * Whether we hold too much already: for the same person on all their links, or for all together, and then it is
   * whoever has more than an equal part that must stop.
   */
  isFullFor({ account, person }: Payer): boolean {
    const accounts = new Set<unknown>();
    let [allBytes, ownBytes, ownWaitingBytes] = [0, 0, 0];
    for (const queue of this.#queues) {
      const payer = queue.getPayer();
      const { waitingBytes } = queue;
      const heldBytes = waitingBytes + queue.getUnfinishedBytes();
      accounts.add(payer.account);
      allBytes += heldBytes;
      if (payer.account !== account || payer.person !== person) continue;
      ownBytes += heldBytes;
      ownWaitingBytes += waitingBytes;
    }
    if (ownWaitingBytes > MAX_WAITING_BYTES) return true;
    return allBytes > MAX_HELD_BYTES && ownBytes >= allBytes / accounts.size;
  }

  #giveTurn(): void {
    clearTimeout(this.#pause);
    this.#pause = undefined;
    this.#isBusy = true;
    let startedAt = 0;
    let next: Turn | undefined;
    onNextTurn(() => {
      startedAt = this.#now();
      next = this.#findNext(startedAt);
      this.#isBusy = next !== undefined;
      next?.queue.takeStep();
    });
    // Right after that, and all that it has set off in promises: most of an answer is made there.
    onNextTurn(() => {
      if (!next) return;
      this.#charge(next, startedAt);
      this.#isBusy = false;
      this.await(next.queue);
    });
  }

  #findNext(now: number): Turn | undefined {
    const turns = this.#findTurns(now);
    const ready = turns.filter(({ mayBeginAt }) => mayBeginAt <= now);
    const first = leastOf(ready, ({ account }) => this.#accounts.clockOf(account));
    if (first) {
      const persons = this.#personsOf(first.account);
      const sharers = ready.filter(({ account }) => account === first.account);
      return leastOf(sharers, ({ person }) => persons.clockOf(person));
    }
    const soonest = leastOf(turns, ({ mayBeginAt }) => mayBeginAt);
    if (soonest) {
      const waitMs = Math.min(soonest.mayBeginAt - now, LONGEST_PAUSE_MS);
      this.#pause = unrefTimer(setTimeout(() => this.#giveTurn(), waitMs));
    }
    return undefined;
  }

  #findTurns(now: number): Turn[] {
    const turns: Turn[] = [];
    for (const queue of this.#queues) {
      const { nextStep } = queue;
      if (nextStep) {
        const payer = queue.getPayer();
        const mayBeginAt = nextStep.isUrgent ? now : this.#mayBeginAt(payer, now);
        turns.push({ queue, ...payer, mayBeginAt });
      } else if (queue.getUnfinishedBytes() === 0) this.#queues.delete(queue);
    }
    return turns;
  }

  #mayBeginAt({ account }: Payer, now: number): number {
    const owedMs = this.#debts.lengthOf(account, now);
    return Math.max(now + owedMs - MAX_AHEAD_MS, owedMs < LITTLE_AHEAD_MS ? 0 : this.#restsUntil);
  }

  #charge(payer: Turn, startedAt: number): void {
    const { account, person, weight = 1 } = payer;
    const now = this.#now();
    const tookMs = now - startedAt;
    this.#accounts.charge(account, tookMs / weight);
    this.#personsOf(account).charge(person, tookMs);
    this.#debts.add(payer, startedAt, tookMs);
    if (tookMs > LONGEST_SHORT_STEP_MS) this.#restsUntil = now + tookMs;
  }

  #personsOf(account: unknown): FairOrder {
    return this.#personsByAccount.getOrMake(account, () => new FairOrder());
  }
}

/** The item with the least measure. Of equals, it is the first. */
function leastOf<Item>(items: Iterable<Item>, measure: (item: Item) => number): Item | undefined {
  let least: Item | undefined;
  let leastValue = Number.POSITIVE_INFINITY;
  for (const item of items) {
    const value = measure(item);
    if (value < leastValue) [least, leastValue] = [item, value];
  }
  return least;
}

const timeForOthers = new TimeForOthers();

/** Reads a peer's messages in their order, one in each turn of the event loop, and in its time. */
export class PacedQueue {
  readonly #time: TimeForOthers;
  readonly #urgentSteps: Step[] = [];
  readonly #steps: Step[] = [];
  readonly #payer: Payer = { account: Symbol('one link') };
  #waitingBytes = 0;

  constructor(time = timeForOthers) {
    this.#time = time;
  }

  /** Unless somebody knows better, each link is a person of its own. */
  getPayer = () => this.#payer;
  /** What has been read of messages whose ends have yet to come. */
  getUnfinishedBytes = () => 0;

  get nextStep(): Step | undefined {
    return this.#urgentSteps[0] ?? this.#steps[0];
  }

  get isEmpty(): boolean {
    return this.nextStep === undefined;
  }

  get waitingBytes(): number {
    return this.#waitingBytes;
  }

  /** Answers false when we hold too much for the same person already. `read` must not throw. */
  push({ length }: Uint8Array, read: () => void): boolean {
    const isFree = this.#waitingBytes + this.getUnfinishedBytes() < FREE_BYTES;
    if (!isFree && this.#time.isFullFor(this.getPayer())) return false;
    this.#add({ bytes: length + OVERHEAD_BYTES, take: read });
    return true;
  }

  /** Completes when the peer has its turn for other work than reading, or its link has ended. */
  turn(): Promise<void> {
    return this.#await(false);
  }

  /**
   * The same for the later steps of work that others wait for too: it goes on whatever the peer owes, which
   * delays the peer's next turn instead.
   */
  pause(): Promise<void> {
    return this.#await(true);
  }

  takeStep(): void {
    const next = this.#urgentSteps.shift() ?? this.#steps.shift();
    if (!next) return;
    this.#waitingBytes -= next.bytes;
    next.take();
  }

  dispose(): void {
    this.#waitingBytes = 0;
    for (const steps of [this.#urgentSteps, this.#steps]) {
      for (const step of steps.splice(0)) step.drop?.();
    }
  }

  #await(isUrgent: boolean): Promise<void> {
    return new Promise((resolve) =>
      this.#add({ bytes: 0, isUrgent, take: resolve, drop: resolve }),
    );
  }

  #add(step: Step): void {
    this.#waitingBytes += step.bytes;
    const steps = step.isUrgent ? this.#urgentSteps : this.#steps;
    if (steps.push(step) === 1) this.#time.await(this);
  }
}
