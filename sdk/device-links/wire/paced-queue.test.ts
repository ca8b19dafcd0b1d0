import assert from 'node:assert/strict';
import { test } from 'node:test';
import { eventually } from '../../../test/support/eventually';
import { nextTurn } from '../../util/timers';
import { PacedQueue, type Payer, TimeForOthers } from './paced-queue';

const SHORT = new Uint8Array(1);

function keepBusy(ms: number): void {
  for (const end = performance.now() + ms; performance.now() < end; );
}

test('whoever keeps us busy, at once or in promises, waits for a while, alone, and is then read in order', async () => {
  for (const doWork of [(work: () => void) => work(), queueMicrotask]) {
    const time = new TimeForOthers();
    const [queue, other] = [new PacedQueue(time), new PacedQueue(time)];
    const read: number[] = [];
    await other.turn();
    queue.push(SHORT, () => {
      doWork(() => {
        keepBusy(400);
        read.push(1);
      });
    });
    for (const number of [2, 3]) queue.push(SHORT, () => void read.push(number));
    for (let turn = 0; turn < 10; turn++) await nextTurn();
    assert.deepEqual(read, [1]);
    other.push(SHORT, () => void read.push(0));
    for (let turn = 0; turn < 10; turn++) await nextTurn();
    assert.deepEqual(read, [1, 0]);
    await eventually(() => assert.deepEqual(read, [1, 0, 2, 3]));
    assert.ok(queue.isEmpty);
  }
});

test('work that others wait for goes on at once, and its sender pays for it afterwards', async () => {
  const queue = new PacedQueue(new TimeForOthers());
  const steps: string[] = [];
  for (const step of ['first', 'second']) {
    await queue.pause();
    keepBusy(200);
    steps.push(step);
  }
  void queue.turn().then(() => steps.push('turn'));
  for (let count = 0; count < 10; count++) await nextTurn();
  assert.deepEqual(steps, ['first', 'second']);
  await eventually(() => assert.equal(steps.at(-1), 'turn'));
});

test('whoever waits for a turn of a link that ends goes on', async () => {
  const queue = new PacedQueue(new TimeForOthers());
  const turn = queue.turn();
  queue.dispose();
  await turn;
});

test('many links get no more time than one, and a quiet one is read before them', async () => {
  const time = new TimeForOthers();
  const read: string[] = [];
  const flood = Array.from({ length: 4 }, () => new PacedQueue(time));
  const quiet = new PacedQueue(time);
  for (const queue of [...flood, ...flood]) {
    queue.push(SHORT, () => {
      keepBusy(100);
      if (read.push('flood') === 4) quiet.push(SHORT, () => void read.push('quiet'));
    });
  }
  const startedAt = performance.now();
  await eventually(() => assert.equal(read.length, 9));
  assert.equal(read.indexOf('quiet'), 4);
  assert.ok(performance.now() - startedAt > 1500);
});

test('nobody gets more turns by having more links, nor do strangers by having more or ever new addresses', async () => {
  const [mallory, bob] = [{ account: 'mallory' }, { account: 'bob' }];
  const from = (person: string, account = 'strangers') => ({ account, person });
  const cases: [
    payerOfFlood: (link: number, turn: number) => Payer,
    quiet: Payer,
    links?: number,
  ][] = [
    [() => mallory, bob],
    [() => mallory, from('1.1.1.1')],
    [() => from('6.6.6.6'), from('1.1.1.1')],
    [(link) => from(`6.6.6.${link}`), bob],
    [(link) => from(`6.6.6.${link}`), from('6.6.6.6', 'handshakes')],
    [(link) => from(`6.6.6.${link}`), from('1.1.1.1')],
    [(link, turn) => from(`6.6.${turn}.${link}`), from('1.1.1.1'), 5],
    [(link, turn) => ({ account: `made up ${link} ${turn}` }), bob, 5],
  ];
  for (const [payerOfFlood, quietPayer, linkCount = 20] of cases) {
    const time = new TimeForOthers();
    const queueOf = (payer: Payer) =>
      Object.assign(new PacedQueue(time), { getPayer: () => payer });
    let floodTurns = 0;
    let isOver = false;
    for (let link = 0; link < linkCount; link++) {
      const send = (turn: number) =>
        queueOf(payerOfFlood(link, turn)).push(SHORT, () => {
          keepBusy(2);
          floodTurns++;
          if (!isOver) send(turn + 1);
        });
      send(0);
    }
    await eventually(() => assert.ok(floodTurns > 40));

    const quiet = queueOf(quietPayer);
    const turnsBefore = floodTurns;
    let turnsMeanwhile = 0;
    let readCount = 0;
    const sendQuietly = () =>
      quiet.push(SHORT, () => {
        turnsMeanwhile = floodTurns - turnsBefore;
        if (++readCount < 5) sendQuietly();
        else isOver = true;
      });
    sendQuietly();
    await eventually(() => assert.ok(isOver));
    // By links, it would be 100. A fair share is 10, and a busy machine adds some.
    assert.ok(turnsMeanwhile <= 50, `${turnsMeanwhile} turns`);
  }
});

test('whoever shakes hands waits for few of the long turns that a crowd of members takes', async () => {
  let now = 0;
  const time = new TimeForOthers(() => now);
  const queueOf = (account: string) =>
    Object.assign(new PacedQueue(time), { getPayer: () => ({ account }) });
  let longTurns = 0;
  let isOver = false;
  for (let member = 0; member < 20; member++) {
    const queue = queueOf(`member ${member}`);
    const send = () =>
      queue.push(SHORT, () => {
        now += 20;
        longTurns++;
        if (!isOver) send();
      });
    send();
  }
  while (longTurns < 25) await nextTurn();
  const turnsBefore = longTurns;
  const newcomer = queueOf('handshakes');
  for (let message = 0; message < 5; message++) {
    await newcomer.turn();
    now += 3;
  }
  isOver = true;
  // It takes less in all than each of them in one turn.
  assert.ok(longTurns - turnsBefore <= 5, `${longTurns - turnsBefore} turns`);
});

test('what we hold for one person has a bound over all links, but a long message and a new link have room', () => {
  const MIB = 1024 * 1024;
  const holds: ((queue: PacedQueue) => unknown)[] = [
    (queue) => assert.ok(queue.push(new Uint8Array(100 * MIB), () => {})),
    (queue) => Object.assign(queue, { getUnfinishedBytes: () => 600 * MIB }),
  ];
  for (const hold of holds) {
    const time = new TimeForOthers();
    const [queue, sameSender, other] = [1, 2, 3].map(() => new PacedQueue(time));
    sameSender!.getPayer = queue!.getPayer;
    queue!.push(SHORT, () => keepBusy(400));
    hold(queue!);
    const hasRoom = [queue, sameSender, sameSender, other, other].map((each) =>
      each!.push(new Uint8Array(2 * MIB), () => {}),
    );
    assert.deepEqual(hasRoom, [false, true, false, true, true]);
  }
});
