/*
 * Measures a sealed connection in two ways: how fast it carries bytes to a peer in another
 * process, and how long its handshake takes. The bytes are raced against a bare socket and against
 * a bare cipher; the handshakes take turns with the signatures and key agreements they are made
 * of. The connection is opened once at the top and must have finished its handshake before the
 * byte stream starts, while the handshake part makes connection pairs of its own.
 */
import {
  createCipheriv,
  diffieHellman,
  generateKeyPairSync,
  randomBytes,
  sign,
  verify,
} from 'node:crypto';
import { io } from 'socket.io-client';
import { Connection } from '../sdk/device-links/connection';
import { Device } from '../sdk/device-links/device';
import { createBinaryPeerSocket } from '../sdk/device-links/wire/binary-peer-socket';
import { wrapSocketIOAsBinaryPeer } from '../sdk/device-links/wire/socket-io-transport';
import { sleep } from '../sdk/util/timers';
import { connectionPair } from '../test/support/links';
import { startProgram } from '../test/support/program';
import { byteSender } from './byte-stream';
import { race, report, takeTurns, timeMs } from './measure';
import type { LinksPeer } from './programs/links-peer';

const MIB = 1024 * 1024;
const TOTAL_MIB = 256;
const FRAME = randomBytes(MIB / 2);
/**
 * 256 MiB in frames of half a MiB makes 512 frames.
 */
const FRAME_COUNT = (TOTAL_MIB * MIB) / FRAME.length;
// As many frames as our high-water mark lets wait.
const BARE_FRAMES_IN_FLIGHT = 8;
const HANDSHAKES = 20;
// A stranger may take a burst of our time, and only after a while the next one.
const PAUSE_AFTER_BURST_MS = 500;

const peer = await startProgram<LinksPeer>('bench/programs/links-peer.ts');
const address = `ws://127.0.0.1:${await peer.call('listen')}`;
const socket = io(address, { transports: ['websocket'] });
await new Promise<void>((resolve) => socket.once('connect', resolve));
/**
 * A socket.io client has its id only once it is connected, which is why the line above waits for
 * that event.
 */
const peerSocket = createBinaryPeerSocket(socket.id!, wrapSocketIOAsBinaryPeer(socket), 'ws');
const connection = new Connection(peerSocket, new Device());
await connection.doHandshake(address);
peerSocket.measureLine();

await measureBytes();
await measureHandshake();
await connection.close();
await peer.stop();

async function measureBytes(): Promise<void> {
  const sealed = byteSender(connection, TOTAL_MIB * MIB);
  // A lane sends its next frame only when the last one is acknowledged, so eight lanes keep at
  // most eight frames on the way. Each lane sends 512 / 8 = 64 of them.
  async function bareLane() {
    for (let count = 0; count < FRAME_COUNT / BARE_FRAMES_IN_FLIGHT; count++) {
      await socket.emitWithAck('bare', FRAME);
    }
  }
  const bareSocket = () => Promise.all(Array.from({ length: BARE_FRAMES_IN_FLIGHT }, bareLane));
  const key = randomBytes(32);
  function bareCipher() {
    // A nonce must not repeat under one key, so each frame gets a new one, and its making counts
    // as part of the bare work.
    for (let count = 0; count < FRAME_COUNT; count++) {
      const cipher = createCipheriv('chacha20-poly1305', key, randomBytes(12), {
        authTagLength: 16,
      });
      cipher.update(FRAME);
      cipher.final();
    }
  }

  const timings = [
    { name: 'sealed link against the bare socket', ...(await race(sealed, bareSocket)) },
    { name: 'sealed link against the bare cipher', ...(await race(sealed, bareCipher)) },
  ];
  // The link has to do the work of both rivals, so only the slower one sets a fair limit and gets
  // the aim. A ratio of 1 / 0.7, about 1.43, means at least 70% of that rival's rate.
  const slowerMs = Math.max(...timings.map(({ bareMs }) => bareMs));
  for (const timing of timings) {
    report({
      ...timing,
      per: [TOTAL_MIB, 'MiB'],
      aim: timing.bareMs === slowerMs ? 1 / 0.7 : undefined,
    });
  }
}

/** Both halves in this process, so that only the work counts. */
async function measureHandshake(): Promise<void> {
  // Both devices serve all the handshakes, so the cost of making them stays out of the timing.
  const devices = { clientDevice: new Device(), serverDevice: new Device() };
  async function shakeHands() {
    for (let count = 0; count < HANDSHAKES; count++) {
      const { client, address } = connectionPair(devices);
      await client.doHandshake(address);
    }
  }
  async function ours() {
    // The pause comes before the clock starts. This is why the function answers its own time and
    // goes to `takeTurns`, as `race` would count the sleep too.
    await sleep(PAUSE_AFTER_BURST_MS);
    return timeMs(shakeHands);
  }
  const signing = generateKeyPairSync('ed25519');
  const boxing = generateKeyPairSync('x25519');
  const record = randomBytes(400);
  // Each half signs one record and makes one key pair; it agrees on a key for the box it sends,
  // the box it opens, and the two frame secrets. The client also verifies the server's info.
  function bare() {
    // Even halves verify once and odd halves twice. For 20 handshakes that makes 40 signatures, 60
    // checks, 40 new key pairs and 160 agreements.
    for (let half = 0; half < 2 * HANDSHAKES; half++) {
      const signature = sign(null, record, signing.privateKey);
      for (let count = 0; count <= half % 2; count++)
        verify(null, record, signing.publicKey, signature);
      generateKeyPairSync('x25519');
      // The pair agrees with itself, since `boxing` already has the two fields that the call
      // takes. The secret is thrown away; only the time matters.
      for (let count = 0; count < 4; count++) diffieHellman(boxing);
    }
  }
  const name = 'handshake against its signatures and key agreements';
  const timing = await takeTurns(ours, async () => timeMs(bare));
  report({ name, per: [HANDSHAKES, 'handshakes'], ...timing });
}
