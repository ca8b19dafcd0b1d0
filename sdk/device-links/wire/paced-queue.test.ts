/*
 * Tests how `PacedQueue` and `TimeForOthers` share out time and bound memory. Most tests build a
 * `World`, whose mocked clock moves when a step calls `take` or when `until` finds everybody idle,
 * so the debts follow from the numbers in the test and not from the machine's speed. Steps are
 * counted in `stepCount`, by which the tests measure how many turns others got. The tests of
 * `dispose` and of the memory bounds need no clock and look only at promises and at the answers of
 * `push`.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { nextTurn } from '../../util/timers';
import { PacedQueue, type Sender, TimeForOthers } from './paced-queue';

const SHORT = new Uint8Array(1);

/** A world whose time passes only as the steps in it take it, and while nobody may take one. */
class World {
  stepCount = 0;
  /**
   * Stops `take` and the endless chains of work, which would otherwise run on into the next world.
   */
  isOver = false;
  readonly #timers: TestContext['mock']['timers'];
  /**
   * Shared by all queues of this world, so that they compete for the same time.
   */
  readonly #time = new TimeForOthers(() => Date.now());

  constructor(t: TestContext) {
    this.#timers = t.mock.timers;
    // One test may build several worlds on the same context, and timers that are already mocked
    // cannot be enabled again.
    this.#timers.reset();
    this.#timers.enable({ apis: ['setTimeout', 'Date'] });
    t.after(() => this.end());
  }

  queueOf(sender?: Sender): PacedQueue {
    // Without a sender, `Object.assign` skips the `undefined` and the queue stays a sender of its
    // own.
    return Object.assign(new PacedQueue(this.#time), sender && { getSender: () => sender });
  }

  take(ms: number): void {
    if (this.isOver) return;
    this.stepCount++;
    // Moves the clock while the step is running, so the step is charged exactly `ms`.
    this.#timers.tick(ms);
  }

  keepTaking(queue: PacedQueue, ms: number): void {
    queue.push(SHORT, () => {
      // The next step is pushed from within this one, so the queue always has more to do.
      this.take(ms);
      if (!this.isOver) this.keepTaking(queue, ms);
    });
  }

  /** Until all have taken the steps for which they need not wait. */
  async settle(): Promise<void> {
    // Does not move the clock itself, so whoever has to wait for time is still waiting afterwards.
    for (let turn = 0; turn < 10; turn++) await nextTurn();
  }

  async until(isSo: () => boolean): Promise<void> {
    while (!isSo()) {
      const stepsBefore = this.stepCount;
      for (let turn = 0; turn < 3; turn++) await nextTurn();
      // Time passes by itself only if no step was taken in three turns, that is, when everybody is
      // waiting.
      if (this.stepCount === stepsBefore) this.#timers.tick(5);
    }
  }

  async end(): Promise<void> {
    this.isOver = true;
    await this.settle();
  }
}

test('whoever keeps us busy, at once or in promises, waits for a while, alone, and is then read in order', async (t) => {
  // The second way does its work in a microtask, after `takeStep` has returned, and must be
  // charged all the same.
  for (const doWork of [(work: () => void) => work(), queueMicrotask]) {
    const world = new World(t);
    const [queue, other] = [world.queueOf(), world.queueOf()];
    const read: number[] = [];
    queue.push(SHORT, () => {
      doWork(() => {
        // When this step ends, 100 of the 400 ms are paid. The other 300 take 1200 ms at a
        // quarter's pace, which is over the 1000 that count as little, so this sender rests for
        // another 400 ms.
        world.take(400);
        read.push(1);
      });
    });
    for (const number of [2, 3]) queue.push(SHORT, () => void read.push(number));
    await world.settle();
    assert.deepEqual(read, [1]);
    // A sender without debt need not wait for that rest to end.
    other.push(SHORT, () => void read.push(0));
    await world.settle();
    assert.deepEqual(read, [1, 0]);
    await world.until(() => queue.isEmpty);
    assert.deepEqual(read, [1, 0, 2, 3]);
  }
});

test('work that others wait for goes on at once, and its sender pays for it afterwards', async (t) => {
  const world = new World(t);
  const queue = world.queueOf();
  const steps: string[] = [];
  for (const step of ['first', 'second']) {
    await queue.pause();
    world.take(200);
    steps.push(step);
  }
  // Two steps of 200 ms, with 100 ms paid meanwhile, leave 300 ms owed. A plain turn has to wait
  // for that, though `pause` did not.
  void queue.turn().then(() => steps.push('turn'));
  await world.settle();
  assert.deepEqual(steps, ['first', 'second']);
  await world.until(() => steps.length === 3);
});

test('whoever has proved who they are waits no longer for what strangers owe', async (t) => {
  const world = new World(t);
  const strangers: Sender = { id: 'strangers' };
  // Leaves 45,000 ms owed under an id that the next queue shares, so that queue is blocked without
  // having done anything.
  world.queueOf(strangers).push(SHORT, () => world.take(60_000));
  await world.settle();
  const queue = world.queueOf(strangers);
  queue.push(SHORT, () => {});
  await world.settle();
  assert.equal(queue.isEmpty, false);
  // The sender is asked for anew at each search for a turn, and searches are at most 100 ms apart
  // while somebody waits, so no new push is needed.
  queue.getSender = () => ({ id: 'a member' });
  const cameInAt = Date.now();
  await world.until(() => queue.isEmpty || Date.now() > cameInAt + 1000);
  assert.ok(queue.isEmpty);
});

test('whoever took a long step pays for longer only while others do', async (t) => {
  const world = new World(t);
  for (let other = 0; other < 30; other++) world.queueOf().push(SHORT, () => world.take(1));
  await world.settle();
  const queue = world.queueOf();
  // The thirty small debts are paid off during this step, and the pace returns to a full quarter.
  // At a 31st of that, the wait would be minutes and not seconds.
  queue.push(SHORT, () => world.take(2000));
  queue.push(SHORT, () => {});
  const startedAt = Date.now();
  await world.until(() => queue.isEmpty || Date.now() > startedAt + 10_000);
  assert.ok(queue.isEmpty);
});

test('whoever waits for a turn of a link that ends goes on', async () => {
  const queue = new PacedQueue(new TimeForOthers());
  const turns = [queue.turn(), queue.pause()];
  // Runs before any turn could be given, so both promises complete through `drop`.
  queue.dispose();
  await Promise.all(turns);
});

/** What each of a crowd of members has us do all the time. */
const crowds: Record<string, (world: World, queue: PacedQueue) => void> = {
  'short steps': (world, queue) => world.keepTaking(queue, 20),
  'long steps': (world, queue) => world.keepTaking(queue, 500),
  'long work that begins with a short step': async (world, queue) => {
    while (!world.isOver) {
      await queue.turn();
      world.take(1);
      for (let step = 0; step < 50 && !world.isOver; step++) {
        // Urgent steps ignore the debt when it is decided who may begin, but not when it is
        // decided who comes first, so a newcomer can still get in between them.
        await queue.pause();
        world.take(20);
      }
    }
  },
};

for (const [work, begin] of Object.entries(crowds)) {
  test(`a newcomer waits for one step at most of a crowd with ${work}`, async (t) => {
    const world = new World(t);
    for (let member = 0; member < 27; member++) {
      begin(world, world.queueOf({ id: `member ${member}` }));
    }
    for (let newcomer = 0; newcomer < 10; newcomer++) {
      // The odd distance makes newcomers arrive at different points of the crowd's work.
      const arrivesAt = 60_000 + newcomer * 3217;
      await world.until(() => Date.now() >= arrivesAt);
      const handshake = { id: 'handshakes', address: `address ${newcomer}` };
      // Each newcomer sends first as a handshake, told apart by address, and then under an id of
      // its own.
      for (const sender of [handshake, { id: `newcomer ${newcomer}` }]) {
        const queue = world.queueOf(sender);
        for (let message = 0; message < 4; message++) {
          const stepsBefore = world.stepCount;
          let stepsMeanwhile: number | undefined;
          queue.push(SHORT, () => {
            // Counted before this step calls `take`, so it holds only the steps of others. One is
            // allowed, as it may have been chosen already when the message came.
            stepsMeanwhile = world.stepCount - stepsBefore;
            world.take(2);
          });
          await world.until(() => stepsMeanwhile !== undefined);
          assert.ok(stepsMeanwhile! <= 1, `${stepsMeanwhile} steps`);
        }
      }
    }
    await world.end();
  });
}

test('nobody gets more turns by having more links, nor do strangers by having more or ever new addresses', async (t) => {
  const [mallory, bob] = [{ id: 'mallory' }, { id: 'bob' }];
  const from = (address: string, id = 'strangers') => ({ id, address });
  const cases: [
    senderOfFlood: (link: number, turn: number) => Sender,
    quiet: Sender,
    links?: number,
  ][] = [
    [() => mallory, bob],
    [() => mallory, from('1.1.1.1')],
    [() => from('6.6.6.6'), from('1.1.1.1')],
    [(link) => from(`6.6.6.${link}`), bob],
    [(link) => from(`6.6.6.${link}`), from('6.6.6.6', 'handshakes')],
    [(link) => from(`6.6.6.${link}`), from('1.1.1.1')],
    [(link, turn) => from(`6.6.${turn}.${link}`), from('1.1.1.1'), 5],
    [(link, turn) => ({ id: `made up ${link} ${turn}` }), bob, 5],
  ];
  for (const [senderOfFlood, quietSender, linkCount = 20] of cases) {
    const world = new World(t);
    const send = (link: number, turn: number) =>
      world.queueOf(senderOfFlood(link, turn)).push(SHORT, () => {
        world.take(20);
        if (!world.isOver) send(link, turn + 1);
      });
    for (let link = 0; link < linkCount; link++) send(link, 0);
    // Lets the flood run up more than 2000 ms of work before the quiet sender appears.
    await world.until(() => world.stepCount > 100);

    const quiet = world.queueOf(quietSender);
    const stepsBefore = world.stepCount;
    for (let message = 0; message < 5; message++) quiet.push(SHORT, () => world.take(1));
    await world.until(() => quiet.isEmpty);
    // Takes off the five steps of the quiet sender itself.
    const turnsMeanwhile = world.stepCount - stepsBefore - 5;
    assert.ok(turnsMeanwhile <= 30, `${turnsMeanwhile} turns`); // by links, it would be 100
    await world.end();
  }
});

test('peers get some time in advance, and then their share, which a crowd cannot make larger', async (t) => {
  for (const memberCount of [1, 27]) {
    const world = new World(t);
    for (let member = 0; member < memberCount; member++) {
      world.keepTaking(world.queueOf({ id: member }), 20);
    }
    const takenMsBy = async (time: number) => {
      await world.until(() => Date.now() >= time);
      return world.stepCount * 20;
    };
    // After 2000 ms of steady work, 1500 are still owed, which is 6000 ms at a quarter's pace and
    // below the 10,000 allowed, so nobody has had to wait yet. The sum is the same for 27 members,
    // who each owe less but pay more slowly.
    assert.ok((await takenMsBy(2000)) >= 2000);
    // The earlier time is negated and put first because operands are evaluated from left to right
    // and the clock cannot go back. A quarter of the 80,000 ms between would be 20,000.
    const takenMs = -(await takenMsBy(20_000)) + (await takenMsBy(100_000));
    assert.ok(takenMs > 16_000 && takenMs < 24_000, `${takenMs} of 80000 ms`);
    await world.end();
  }
});

test('what we hold for one sender has a bound over all links, but a long message and a new link have room', () => {
  const MIB = 1024 * 1024;
  const holds: ((queue: PacedQueue) => unknown)[] = [
    (queue) => assert.ok(queue.push(new Uint8Array(100 * MIB), () => {})),
    (queue) => Object.assign(queue, { getUnfinishedBytes: () => 600 * MIB }),
  ];
  for (const hold of holds) {
    const time = new TimeForOthers();
    const [queue, sameSender, other] = [1, 2, 3].map(() => new PacedQueue(time));
    // Sharing `getSender` makes two links one sender.
    sameSender!.getSender = queue!.getSender;
    // Only queues that have had something to do are counted, so this makes the unfinished bytes
    // below count.
    queue!.push(SHORT, () => {});
    hold(queue!);
    // Each link's first message passes while it holds less than 1 MiB; that is why `sameSender`
    // gets one in and not a second. In the second case `other` stays far below an equal part of
    // the 604 MiB held.
    const hasRoom = [queue, sameSender, sameSender, other, other].map((each) =>
      each!.push(new Uint8Array(2 * MIB), () => {}),
    );
    assert.deepEqual(hasRoom, [false, true, false, true, true]);
  }
});

test('what we hold for all together has a bound, at which only those must stop who have more than others', () => {
  const time = new TimeForOthers();
  const queueWith = (unfinishedMiB: number) => {
    const queue = new PacedQueue(time);
    queue.push(SHORT, () => {});
    return Object.assign(queue, { getUnfinishedBytes: () => unfinishedMiB * 1024 * 1024 });
  };
  const hasRoom = (queue: PacedQueue) => queue.push(SHORT, () => {});
  // 27 * 18 + 9 = 495 MiB, which is below the bound of 512.
  const crowd = Array.from({ length: 27 }, () => queueWith(18));
  const other = queueWith(9);
  assert.ok([...crowd, other].every(hasRoom));
  // Now 27 * 20 + 9 = 549 MiB are held, and an equal part for each of 28 senders is about 19.6.
  // The crowd's 20 are above it, the other's 9 below.
  for (const queue of crowd) queue.getUnfinishedBytes = () => 20 * 1024 * 1024;
  assert.ok(!crowd.some(hasRoom));
  assert.ok(hasRoom(other));
});
