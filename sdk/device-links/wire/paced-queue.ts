import { BoundedMap } from '../../util/bounded-map';
import { onNextTurn, unrefTimer } from '../../util/timers';

// Reads what peers send, and answers it, in a quarter of this process's time. The method is fair queuing: what a sender
// takes is a debt, which it pays off with its part of that quarter, and whoever owes least comes next. So a flood holds
// up only its senders.

/** The part of this process's time that all peers together may take. */
const SHARE = 1 / 4;
/** The debt that is allowed: enough to fetch a group of a hundred thousand rows at once. */
const MAX_AHEAD_MS = 10_000;
/** The longest step that lets the next follow at once. After a longer one, the user's own calls come first. */
const LONGEST_SHORT_STEP_MS = 100;
/** A stranger may become a member meanwhile, and so a sender without debt. */
const LONGEST_PAUSE_MS = 100;
/** The debt up to which a sender need not wait after somebody's long step. */
const LITTLE_AHEAD_MS = 1000;
/** The debt up to which senders are equals: somebody who often comes anew owes nothing at all. */
const TRIFLE_MS = 10;
/** The most senders, by weight, that are expected to take turns at once. */
const CROWD = 40;
/** The most that waits for one sender. An honest one waits for its answers, and never has as much on its way. */
const MAX_WAITING_BYTES = 64 * 1024 * 1024;
/** The most that is held for all senders, with the messages that have arrived in part. */
const MAX_HELD_BYTES = 512 * 1024 * 1024;
/** What may always wait for a link, so that a sender with too much on others does not lock this one out. */
const FREE_BYTES = 1024 * 1024;
const OVERHEAD_BYTES = 1024;
const MAX_SENDERS = 1000;

/** Who sends a message. All senders get the same time, however many links they have. */
export interface Sender {
  /** A member's key. All strangers are one sender together. */
  readonly id: unknown;
  /** Tells apart senders with one id, who share its time equally. */
  readonly address?: string;
  /** How many times as much time the sender gets as others. */
  readonly weight?: number;
}

interface Step {
  readonly bytes: number;
  /** Set when others wait for this step too, so that it may be taken however much the peer owes. */
  readonly isUrgent?: boolean;
  take(): void;
  /** Called instead of `take` when the link has ended. */
  drop?(): void;
}

interface Debt {
  readonly id: unknown;
  readonly weight: number;
  /** The value of `#paid` at which the debt is paid. */
  readonly paidBy: number;
}

interface Turn extends Sender {
  readonly queue: PacedQueue;
  readonly mayBeginAt: number;
}

/** The time that senders owe. All pay at once, by weight, out of `SHARE`: whoever is alone pays faster. */
class Debts {
  readonly #debtsBySender = new BoundedMap<unknown, Debt>(MAX_SENDERS);
  /** The time that each sender has paid so far, for each unit of its weight. */
  #paid = 0;
  /** What is added to `#paid` in each millisecond. */
  #pace = SHARE;
  #paidUntil = 0;

  /** What the sender still has to pay, for each unit of its weight. */
  amountOf(id: unknown, now: number): number {
    this.#payUntil(now);
    return (this.#debtsBySender.get(id)?.paidBy ?? this.#paid) - this.#paid;
  }

  /** How long the sender still has to pay, if nothing changes. */
  lengthOf(id: unknown, now: number): number {
    return this.amountOf(id, now) / this.#pace;
  }

  add({ id, weight = 1 }: Sender, startedAt: number, tookMs: number): void {
    this.#payUntil(startedAt);
    const owedFrom = this.#debtsBySender.get(id)?.paidBy ?? this.#paid;
    this.#debtsBySender.set(id, { id, weight, paidBy: owedFrom + tookMs / weight });
    this.#setPace();
  }

  #payUntil(now: number): void {
    let leftMs = now - this.#paidUntil;
    this.#paidUntil = now;
    while (leftMs > 0) {
      const first = leastOf(this.#debtsBySender.values(), ({ paidBy }) => paidBy);
      if (!first) return;
      const neededMs = (first.paidBy - this.#paid) / this.#pace;
      if (neededMs > leftMs) {
        this.#paid += leftMs * this.#pace;
        return;
      }
      this.#paid = first.paidBy;
      this.#debtsBySender.delete(first.id);
      this.#setPace();
      leftMs -= neededMs;
    }
  }

  #setPace(): void {
    let allWeights = 0;
    for (const { weight } of this.#debtsBySender.values()) allWeights += weight;
    this.#pace = SHARE / Math.min(allWeights, CROWD);
  }
}

/** Gives the turns to the queues of all links, and bounds what they hold. */
export class TimeForOthers {
  readonly #now: () => number;
  /** The queues that hold something. Of equals, the first comes next. */
  readonly #queues = new Set<PacedQueue>();
  readonly #debts = new Debts();
  readonly #debtsOfAddresses = new Debts();
  #restsUntil = 0;
  #pause: ReturnType<typeof setTimeout> | undefined;
  #isBusy = false;

  constructor(now = () => performance.now()) {
    this.#now = now;
  }

  await(queue: PacedQueue): void {
    this.#queues.delete(queue);
    this.#queues.add(queue); // behind the sender's other links
    if (!this.#isBusy) this.#giveTurn();
  }

  /** Whether too much is held for this sender, or for all, and then for it more than an equal part. */
  isFullFor({ id, address }: Sender): boolean {
    const senders = new Set<unknown>();
    let [allBytes, ownBytes, ownWaitingBytes] = [0, 0, 0];
    for (const queue of this.#queues) {
      const sender = queue.getSender();
      const { waitingBytes } = queue;
      const heldBytes = waitingBytes + queue.getUnfinishedBytes();
      senders.add(sender.id);
      allBytes += heldBytes;
      if (sender.id !== id || sender.address !== address) continue;
      ownBytes += heldBytes;
      ownWaitingBytes += waitingBytes;
    }
    if (ownWaitingBytes > MAX_WAITING_BYTES) return true;
    return allBytes > MAX_HELD_BYTES && ownBytes >= allBytes / senders.size;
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
    // Runs after all that the step has set off in promises, where most of an answer is made.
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
    const rankOf = (debts: Debts, id: unknown) => Math.max(debts.amountOf(id, now), TRIFLE_MS);
    const first = leastOf(ready, ({ id }) => rankOf(this.#debts, id));
    if (first) {
      const sharers = ready.filter(({ id }) => id === first.id);
      return leastOf(sharers, ({ address }) => rankOf(this.#debtsOfAddresses, address));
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
        const sender = queue.getSender();
        const mayBeginAt = nextStep.isUrgent ? now : this.#mayBeginAt(sender, now);
        turns.push({ queue, ...sender, mayBeginAt });
      } else if (queue.getUnfinishedBytes() === 0) this.#queues.delete(queue);
    }
    return turns;
  }

  #mayBeginAt({ id }: Sender, now: number): number {
    const owedMs = this.#debts.lengthOf(id, now);
    return Math.max(now + owedMs - MAX_AHEAD_MS, owedMs < LITTLE_AHEAD_MS ? 0 : this.#restsUntil);
  }

  #charge(turn: Turn, startedAt: number): void {
    const now = this.#now();
    const tookMs = now - startedAt;
    this.#debts.add(turn, startedAt, tookMs);
    const { address } = turn;
    if (address) this.#debtsOfAddresses.add({ id: address }, startedAt, tookMs);
    if (tookMs > LONGEST_SHORT_STEP_MS) this.#restsUntil = now + tookMs;
  }
}

/** The item with the least measure. Of equals, the first. */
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

/** Reads the messages of one link in their order, one in each turn that the link gets. */
export class PacedQueue {
  readonly #time: TimeForOthers;
  readonly #urgentSteps: Step[] = [];
  readonly #steps: Step[] = [];
  readonly #sender: Sender = { id: Symbol('one link') };
  #waitingBytes = 0;

  constructor(time = timeForOthers) {
    this.#time = time;
  }

  /** Each link is a sender of its own, unless this is replaced. */
  getSender = () => this.#sender;
  /** The size of the messages that have arrived in part. */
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

  /** Answers false when too much is held for the sender already. `read` must not throw. */
  push({ length }: Uint8Array, read: () => void): boolean {
    const isFree = this.#waitingBytes + this.getUnfinishedBytes() < FREE_BYTES;
    if (!isFree && this.#time.isFullFor(this.getSender())) return false;
    this.#add({ bytes: length + OVERHEAD_BYTES, take: read });
    return true;
  }

  /** Completes when the link has its turn for other work than reading, or has ended. */
  turn(): Promise<void> {
    return this.#await(false);
  }

  /** Completes like `turn`, but whatever the sender owes: for later steps of work that others wait for too. */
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
