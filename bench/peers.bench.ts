// Two host processes over a sealed link, against the same rows over a bare socket into the bare driver.
import assert from 'node:assert/strict';
import { sleep } from '../sdk/util/timers';
import { eventually } from '../test/support/eventually';
import { freePort } from '../test/support/free-port';
import { newUser, peerEnvironment } from '../test/support/peers';
import { startProgram } from '../test/support/program';
import { median, report, takeTurns } from './measure';
import type { commands } from './programs/peers-host';

/**
 * Both halves of a measurement must be of one kind: expectOneBare waits for a socket event that
 * saveOneBare emits, while expectOne waits for a row to come over the sealed link.
 */
type Expect = 'expectOne' | 'expectOneBare';
type Save = 'saveOne' | 'saveOneBare';

const MISSED_ROWS = 10_000;
const STALL_ROWS = 100_000;
const EDIT_GAP_MS = 20;
// Notices are thinned out while changes keep coming; one change is measured after a quiet time.
const QUIET_MS = 150;

const user = { ...newUser(), isUnlisted: true };
const [sender, receiver] = await Promise.all([startHost(), startHost()]);
const barePort = await freePort();
await sender.host.call('listenBare', barePort);
await receiver.host.call('connectBare', barePort);

const groupId = await sender.host.call('createGroup', 'Bench');
await receiver.host.call('connect', sender.address);
// Catching up on the group's store needs a receiver that already shares it, so the first link
// stays open until its status lists the group.
await eventually(async () => {
  const { links } = await receiver.host.call('status');
  assert.ok(links[0]?.sharedStoreIds.includes(groupId));
});
await disconnect();

for (const [name, storeId] of [
  ['the personal store', undefined],
  ["a group's store", groupId],
]) {
  report({
    name: `peers: 10,000 missed rows of ${name}`,
    ...(await takeTurns(() => catchUp(storeId), catchUpBare)),
    aim: 3.5,
    per: [MISSED_ROWS, 'rows'],
  });
}

// From here the link stays open, since oneChange neither dials nor hangs up.
await receiver.host.call('connect', sender.address);
report({
  name: "peers: one change, from save to the neighbour's event",
  ...(await takeTurns(
    () => oneChange('expectOne', 'saveOne'),
    () => oneChange('expectOneBare', 'saveOneBare'),
    41,
  )),
  aim: 2.5,
});
report({
  name: 'peers: the same, with edits 20 ms apart',
  ...(await takeTurns(
    () => lastOfEdits('expectOne', 'saveOne'),
    () => lastOfEdits('expectOneBare', 'saveOneBare'),
    21,
  )),
  aim: 3,
});

// The rows must be saved while the two are apart, or they would arrive before the stall is
// watched.
await disconnect();
await sender.host.call('saveMany', STALL_ROWS);
const catchUpStallMs = await receiver.host.call(
  'longestStallOfCatchUp',
  sender.address,
  STALL_ROWS,
);
await disconnect();
const compactionStallMs = await receiver.host.call('longestStallOfCompaction');
const pageTimes: number[] = [];
// With 11 timings the median is the sixth in order, so one slow write does not set the bare
// figure.
while (pageTimes.length < 11) pageTimes.push(await receiver.host.call('timePageBare'));
for (const [work, oursMs] of [
  ['catch-up', catchUpStallMs],
  ['compaction', compactionStallMs],
] as const) {
  report({
    name: `peers: longest stall, ${work} of 100,000 rows`,
    oursMs,
    bareMs: median(pageTimes),
  });
}

await Promise.all([sender.host.stop(), receiver.host.stop()]);

async function startHost() {
  const port = await freePort();
  const env = peerEnvironment(port);
  const host = await startProgram<typeof commands>('bench/programs/peers-host.ts', { env });
  return { host, deviceId: await host.call('start', user), address: `http://127.0.0.1:${port}` };
}

/**
 * Expects the two to be unlinked and leaves them so for the next turn. Saving is done before the
 * receiver's clock starts, so it does not count.
 */
async function catchUp(storeId?: string): Promise<number> {
  await sender.host.call('saveMany', MISSED_ROWS, storeId);
  const ms = await receiver.host.call('timeCatchUp', sender.address, MISSED_ROWS, storeId);
  await disconnect();
  return ms;
}

async function disconnect(): Promise<void> {
  await sleep(500); // the sender reads the ids back, which must not fall into the next turn
  await receiver.host.call('disconnect', sender.deviceId);
}

/**
 * The bare socket stays connected between turns. The receiver asks for ids above its highest one,
 * so this works as long as the missed rows have greater ids than those it holds.
 */
async function catchUpBare(): Promise<number> {
  await sender.host.call('saveManyBare', MISSED_ROWS);
  return receiver.host.call('timeCatchUpBare');
}

/**
 * The receiver must be waiting before the save, or a fast event could pass unseen. The start is
 * read in the sender's process and the arrival in the receiver's, on one machine-wide clock: begun
 * at 5000 and arrived at 5003.5 gives 3.5 ms.
 */
async function oneChange(expect: Expect, save: Save, pauseMs = QUIET_MS): Promise<number> {
  await receiver.host.call(expect);
  await sleep(pauseMs);
  const startedAt = await sender.host.call(save);
  return (await receiver.host.call('arrivedAt')) - startedAt;
}

/**
 * The first three edits bring the link into the state of steady editing and their times are
 * dropped; the fourth counts. Each edit waits for the one before to arrive, so the 20 ms run from
 * that arrival and not from the save.
 */
async function lastOfEdits(expect: Expect, save: Save): Promise<number> {
  for (let count = 0; count < 3; count++) await oneChange(expect, save, EDIT_GAP_MS);
  return oneChange(expect, save, EDIT_GAP_MS);
}
