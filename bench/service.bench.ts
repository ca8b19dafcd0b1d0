/*
 * Measures the service in two respects: how fast its relay passes bytes between two processes, and
 * how a crowd of devices affects message times and memory. Two services run side by side, one with
 * 10 connected devices and one with 1,000. The small one also carries the relay measurements. The
 * crowd comparison then uses both, with memory figures that were taken as soon as their devices
 * had connected.
 */
import assert from 'node:assert/strict';
import { randomBytes } from 'node:crypto';
import { openRelaySocket } from '../orvel-device/cloud-client/relay-socket';
import { installHostCodecs } from '../orvel-device/native/codecs';
import { CloudConnection } from '../orvel-device/net/cloud-connection';
import { openSocketIO } from '../orvel-device/net/web-socket';
import { Connection } from '../sdk/device-links/connection';
import { Device } from '../sdk/device-links/device';
import { FRAME_EVENT } from '../sdk/device-links/wire/socket-io-transport';
import { toDeviceAddress } from '../sdk/services/addresses';
import {
  DELIVER_SIGNAL_CALL,
  RELAY_NAMESPACE,
  RELAY_TICKET_CALL,
  SEND_SIGNAL_CALL,
} from '../sdk/services/calls';
import { serviceEnvironment } from '../test/support/cloud-service';
import { type Program, startProgram } from '../test/support/program';
import { byteSender } from './byte-stream';
import { race, report } from './measure';
import type { RelayPeer } from './programs/relay-peer';
import type { ServiceHost } from './programs/service-host';

const MIB = 1024 * 1024;
const TOTAL_MIB = 128;
/**
 * Half a MiB of random bytes, which compression could not shrink.
 */
const FRAME = randomBytes(MIB / 2);
// As many frames as our high-water mark lets wait.
const BARE_FRAMES_IN_FLIGHT = 8;
// All rounds together stay below what ten devices may be sent in a minute.
const MESSAGES_PER_ROUND = 150;

installHostCodecs();
const few = await startServiceWith(10);
await measureRelay(few);
const many = await startServiceWith(1000);
await measureCrowd(few, many);
for (const { links, host } of [few, many]) {
  for (const link of links) link.dispose();
  await host.stop();
}

type Crowd = Awaited<ReturnType<typeof startServiceWith>>;

/** A service in a process of its own, and devices that answer every carried message with itself. */
async function startServiceWith(deviceCount: number) {
  // All devices connect from this one machine, so the limit per address has to lie above the 1,000
  // of the larger crowd.
  const env = { ...(await serviceEnvironment()), ORVEL_SERVICES_MAX_SOCKETS_PER_ADDRESS: '2000' };
  const host = await startProgram<ServiceHost>('bench/programs/service-host.ts', { env });
  const url = await host.call('start');
  const links: CloudConnection[] = [];
  while (links.length < deviceCount) {
    const link = await CloudConnection.open(url, new Device());
    link.answer(DELIVER_SIGNAL_CALL, (box) => box);
    links.push(link);
  }
  // Read after the last device has connected and before any measurement adds to it.
  return { host, url, links, memory: await host.call('memory') };
}

/** Sender, service and receiver are three processes. */
async function measureRelay({ host, url, links }: Crowd): Promise<void> {
  const peer = await startProgram<RelayPeer>('bench/programs/relay-peer.ts');
  // The first device asks for a ticket to the second. Each pair of sockets gets a ticket of its
  // own, so the piped pair below asks again.
  const newTicket = async () => (await links[0]!.call(RELAY_TICKET_CALL, addressOf(links[1]!)))!;
  const ticket = await newTicket();
  // The far end joins before this one, so that someone is there to answer the handshake.
  await peer.call('join', url, ticket);
  const connection = new Connection(await openRelaySocket(url, ticket), new Device());
  await connection.doHandshake(ticket);
  const relayed = byteSender(connection, TOTAL_MIB * MIB);
  const bare = await openUnsealed(peer, await host.call('forwardBare'), '');
  const piped = await openUnsealed(peer, `${url}${RELAY_NAMESPACE}`, await newTicket());
  for (const [name, ours] of [
    ['sealed link by relay against a bare forwarded socket', relayed],
    ['the relay alone, with frames that nobody seals', piped.send],
  ] as const) {
    // The aim is a ratio of times: 1 / 0.7 is about 1.43, which means at least 70 percent of the
    // bare throughput.
    report({ name, per: [TOTAL_MIB, 'MiB'], aim: 1 / 0.7, ...(await race(ours, bare.send)) });
  }
  for (const { socket } of [bare, piped]) socket.disconnect();
  await connection.close();
  await peer.stop();
}

async function openUnsealed(peer: Program<RelayPeer>, address: string, ticket: string) {
  // The peer must be listening before the first frame goes out, since nothing is sent twice.
  await peer.call('joinBare', address, ticket);
  const options = { timeoutMs: 60_000, auth: { ticket } };
  const socket = await openSocketIO(address, options, (opened) => opened);
  const send = () =>
    new Promise<void>((resolve) => {
      // 128 MiB in frames of half a MiB make 256. Eight go out at once, and the answers that bring
      // the count from 255 down to 8 each send one more, 248 in all. The last eight answers send
      // nothing, and the final one ends the round.
      let untaken = (TOTAL_MIB * MIB) / FRAME.length;
      // The handler of the round before is removed first, or it would go on sending frames on
      // answers meant for this one.
      socket.off(FRAME_EVENT).on(FRAME_EVENT, () => {
        if (--untaken >= BARE_FRAMES_IN_FLIGHT) socket.emit(FRAME_EVENT, FRAME);
        if (untaken === 0) resolve();
      });
      for (let count = 0; count < BARE_FRAMES_IN_FLIGHT; count++) socket.emit(FRAME_EVENT, FRAME);
    });
  return { socket, send };
}

async function measureCrowd(few: Crowd, many: Crowd): Promise<void> {
  // Sealed once and sent again and again, so that encryption stays out of the measured time.
  const box = new Device().boxDataForDevice(randomBytes(1000), new Device());
  const carry =
    ({ links }: Crowd) =>
    async () => {
      for (let count = 0; count < MESSAGES_PER_ROUND; count++) {
        // Ten senders and ten receivers take turns in either crowd, so a device's share of the
        // messages does not depend on the crowd's size. A count of 13 picks index 3 and the fourth
        // from the end: 6 among 10 devices, 996 among 1,000. The two are never the same device.
        const [from, to] = [links[count % 10]!, links.at(-1 - (count % 10))!];
        assert.ok(await from.call(SEND_SIGNAL_CALL, { to: addressOf(to), box }));
      }
    };
  report({
    name: 'a carried message among 1,000 devices against 10',
    per: [MESSAGES_PER_ROUND, 'messages'],
    aim: 1.2,
    ...(await race(carry(many), carry(few))),
  });
  // The difference cancels what the service needs without devices. It is spread over 990 devices,
  // so 9,900 KiB more would be 10 KiB each.
  const addedBytes = many.memory.heapUsed - few.memory.heapUsed;
  const kibEach = addedBytes / 1024 / (many.links.length - few.links.length);
  const [manyMib, fewMib] = [many, few].map(({ memory }) => Math.round(memory.rss / MIB));
  process.stdout.write(
    `the service holds ${manyMib} MiB with 1,000 devices against ${fewMib} with 10: ${kibEach.toFixed(0)} KiB of heap each\n`,
  );
}

function addressOf({ connection }: CloudConnection) {
  return toDeviceAddress(connection.localDevice);
}
