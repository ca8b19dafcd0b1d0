// Two host processes over a sealed link, against the same rows over a bare socket into the bare driver.
import { PeerDeviceConsts } from '../sdk/util/peer-device-consts';
import { sleep } from '../sdk/util/timers';
import { freePort } from '../test/support/free-port';
import { newUser, peerEnvironment } from '../test/support/peers';
import { startProgram } from '../test/support/program';
import { report, takeTurns } from './measure';
import type { commands } from './programs/peers-host';

const MISSED_ROWS = 10_000;
// Notices are thinned out while changes keep coming; one change is measured after a quiet time.
const QUIET_MS = 1.5 * PeerDeviceConsts.NOTIFY_CHANGE_DELAY;

const user = { ...newUser(), isUnlisted: true };
const [sender, receiver] = await Promise.all([startHost(), startHost()]);
const barePort = await freePort();
await sender.host.call('listenBare', barePort);
await receiver.host.call('connectBare', barePort);

report({
  name: 'peers: 10,000 missed rows, until they are durable',
  ...(await takeTurns(catchUp, catchUpBare)),
  aim: 4,
  per: [MISSED_ROWS, 'rows'],
});

await receiver.host.call('connect', sender.address);
report({
  name: "peers: one change, from save to the neighbour's event",
  ...(await takeTurns(
    () => oneChange('expectOne', 'saveOne'),
    () => oneChange('expectOneBare', 'saveOneBare'),
    41,
  )),
  aim: 10,
});

await Promise.all([sender.host.stop(), receiver.host.stop()]);

async function startHost() {
  const port = await freePort();
  const env = peerEnvironment(port);
  const host = await startProgram<typeof commands>('bench/programs/peers-host.ts', { env });
  return { host, deviceId: await host.call('start', user), address: `http://127.0.0.1:${port}` };
}

async function catchUp(): Promise<number> {
  await sender.host.call('saveMany', MISSED_ROWS);
  const ms = await receiver.host.call('timeCatchUp', sender.address, MISSED_ROWS);
  await sleep(500); // the sender reads the ids back, which must not fall into the bare turn
  await receiver.host.call('disconnect', sender.deviceId);
  return ms;
}

async function catchUpBare(): Promise<number> {
  await sender.host.call('saveManyBare', MISSED_ROWS);
  return receiver.host.call('timeCatchUpBare');
}

async function oneChange(
  expect: 'expectOne' | 'expectOneBare',
  save: 'saveOne' | 'saveOneBare',
): Promise<number> {
  await receiver.host.call(expect);
  await sleep(QUIET_MS);
  const startedAt = await sender.host.call(save);
  return (await receiver.host.call('arrivedAt')) - startedAt;
}
