/*
 * Starts peers from copied home folders and through a looped connection, to check when a device
 * must take a new id and when it must keep its own. A copy that runs beside its original has to
 * become a separate device without losing records, while a device that merely reaches itself by a
 * detour has to stay who it is.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { cpSync } from 'node:fs';
import { connect, createServer } from 'node:net';
import { pipeline } from 'node:stream';
import { test } from 'node:test';
import { eventually } from '../support/eventually';
import { freePort } from '../support/free-port';
import { converged, newUser, type Peer, startPeer } from '../support/peers';
import { scratchFolder } from '../support/scratch';

/** What somebody has who moves a home folder to a new machine, and goes on using the old one too. */
async function copyOf(peer: Peer): Promise<Peer> {
  const home = scratchFolder();
  cpSync(peer.program.home, home, { recursive: true });
  // The new program object inherits everything from the old one but has a `home` of its own, so
  // the original peer still points to its own folder.
  return {
    ...peer,
    port: await freePort(),
    program: Object.assign(Object.create(peer.program), { home }),
  };
}

test('a copied home folder is a device of its own, and neither loses anything', async (t) => {
  const user = newUser();
  const [first, third] = await Promise.all([startPeer(t, user), startPeer(t, user)]);
  await first.call('saveMany', 100);
  await first.call('connect', third.address);
  await converged([first, third], 100);
  // The copy is made only after the process has ended, so that the database files do not change
  // while they are being copied.
  await first.program.stop();
  const twin = await copyOf(first);
  const b = await startPeer(t, { ...twin, isUnlisted: true });
  await b.call('saveMany', 20);
  const a = await startPeer(t, { ...first, isUnlisted: true });
  await a.call('saveMany', 10);
  assert.equal(a.deviceId, first.deviceId);
  assert.notEqual(b.deviceId, first.deviceId);

  await eventually(async () => assert.equal((await third.call('status')).links.length, 2));
  // Nothing is lost or counted twice: 100 shared records, 20 from the copy and 10 from the
  // original make 130.
  await converged([a, b, third], 130);
  await eventually(() => a.call('connect', b.address));
});

test('a detour to itself has no device take a new id', async (t) => {
  const a = await startPeer(t, newUser());
  // Pipes each connection back to the port of `a`, so `a` dials a foreign address and finds itself
  // at the other end.
  const detour = createServer((socket) => {
    pipeline(socket, connect(a.port, '127.0.0.1'), socket, () => {});
  });
  await once(detour.listen(0, '127.0.0.1'), 'listening');
  t.after(() => detour.close());
  const { port } = Object(detour.address());
  await assert.rejects(
    a.call('connect', `http://127.0.0.1:${port}`),
    /This device answered itself/,
  );
  const other = await startPeer(t, newUser());
  assert.equal(await other.call('connect', a.address), a.deviceId);
});
