import assert from 'node:assert/strict';
import { once } from 'node:events';
import { cpSync } from 'node:fs';
import { connect, createServer } from 'node:net';
import { pipeline } from 'node:stream';
import { test } from 'node:test';
import { GroupMemberRole } from '../../sdk/system/levels';
import { startTestService } from '../support/cloud-service';
import { eventually } from '../support/eventually';
import { freePort } from '../support/free-port';
import { admit, converged, linkedDeviceIds, newUser, type Peer, startPeer } from '../support/peers';
import { scratchFolder } from '../support/scratch';

/** What somebody has who moves a home folder to a new machine, and goes on using the old one too. */
async function copyOf(peer: Peer): Promise<Peer> {
  const home = scratchFolder();
  cpSync(peer.program.home, home, { recursive: true });
  return {
    ...peer,
    port: await freePort(),
    program: Object.assign(Object.create(peer.program), { home }),
  };
}

test('two machines with one home folder get an id each when they meet, and lose nothing', async (t) => {
  const first = await startPeer(t, newUser());
  await first.call('saveMany', 100);
  await first.program.stop();
  const twin = await copyOf(first);
  const [a, b] = await Promise.all([startPeer(t, first), startPeer(t, twin)]);
  assert.equal(a.deviceId, b.deviceId);
  await Promise.all([a.call('saveMany', 10), b.call('saveMany', 20)]);

  await a.call('connect', b.address).catch(() => {});
  await eventually(() => a.call('connect', b.address));
  await converged([a, b], 130);
  const [[ofB], [ofA]] = [await linkedDeviceIds(a), await linkedDeviceIds(b)];
  assert.equal(new Set([a.deviceId, ofA, ofB]).size, 3);
});

test('a detour to itself has no device take a new id', async (t) => {
  const a = await startPeer(t, newUser());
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

test('a third device tells two machines with one home folder, and reads both in full', async (t) => {
  const user = newUser();
  const [first, third] = await Promise.all([startPeer(t, user), startPeer(t, user)]);
  await first.call('saveMany', 100);
  await first.call('connect', third.address);
  await converged([first, third], 100);
  await first.program.stop();
  const twin = await copyOf(first);
  const b = await startPeer(t, { ...twin, isUnlisted: true });
  await b.call('saveMany', 20);
  const a = await startPeer(t, { ...first, isUnlisted: true });
  await a.call('saveMany', 10);

  await eventually(async () => assert.equal((await third.call('status')).links.length, 2));
  await converged([a, b, third], 130);
  assert.ok(!(await linkedDeviceIds(third)).includes(first.deviceId));
});

test('they meet at a cloud service too, where nothing else joins them', async (t) => {
  const service = await startTestService(t);
  const user = { ...newUser(), isUnlisted: true, servicesUrl: service.url };
  const first = await startPeer(t, user);
  await first.call('saveMany', 100);
  await first.program.stop();
  const twin = await copyOf(first);
  const [a, b] = await Promise.all([startPeer(t, first), startPeer(t, twin)]);
  await Promise.all([a.call('saveMany', 10), b.call('saveMany', 20)]);
  await converged([a, b], 130);
});

test("a fellow member's device tells them, and goes on with both", async (t) => {
  const [first, member] = await Promise.all([startPeer(t, newUser()), startPeer(t, newUser())]);
  const groupId = await first.call('createGroup', 'Team');
  await admit(first, groupId, member, GroupMemberRole.Writer);
  await first.call('saveMany', 100, groupId);
  await first.call('connect', member.address);
  await converged([first, member], 100, groupId);
  await first.program.stop();
  const twin = await copyOf(first);
  const b = await startPeer(t, { ...twin, isUnlisted: true });
  await b.call('saveMany', 20, groupId);
  const a = await startPeer(t, { ...first, isUnlisted: true });
  await a.call('saveMany', 10, groupId);
  await converged([a, b, member], 130, groupId);
});
