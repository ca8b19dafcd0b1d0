/*
 * Runs peers against a test cloud service and checks what still works when that service is their
 * only way to each other, or is down. Several tests link the peers directly once, so that a group
 * reaches everyone, and then take that link away or kill a process. Passing a killed `Peer` to
 * `startPeer` brings the same user back with what was stored. Each outcome depends on who is
 * running at that moment, so the order of kills, starts and waits must be kept.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer, type Socket } from 'node:net';
import { test } from 'node:test';
import { getNotificationsContractDefinition } from '../../sdk/contracts/system/notifications';
import type { NotificationsContract } from '../../sdk/contracts/system/notifications-shape';
import { GroupMemberRole } from '../../sdk/system/levels';
import { newid } from '../../sdk/util/ids';
import { startTestService, type TestService } from '../support/cloud-service';
import { eventually } from '../support/eventually';
import { freePort } from '../support/free-port';
import { startCliHost } from '../support/orvel-cli';
import { admit, contractOn, converged, newUser, type Peer, startPeer } from '../support/peers';

/** Everything that the service sends, which is all that it has passed on. */
function tap({ web }: TestService): () => Buffer {
  const chunks: Buffer[] = [];
  web.server.on('connection', (tcp: Socket) => {
    const write = tcp.write.bind(tcp);
    // `push` returns the new length, which is at least 1, so the comparison holds and the real
    // write runs each time. Its result goes back to the caller, who needs it for back-pressure.
    // The chunk is copied because its sender may reuse the buffer.
    tcp.write = (chunk, ...rest: never[]) =>
      chunks.push(Buffer.from(chunk)) > 0 && write(chunk, ...rest);
  });
  return () => Buffer.concat(chunks);
}

/**
 * Looks at the first link only, so it suits peers that are expected to have a single one.
 */
function untilLinkedBy(peer: Peer, address: RegExp): Promise<void> {
  return eventually(async () => {
    assert.match((await peer.call('status')).links[0]?.address ?? '', address);
  });
}

test('members who cannot dial each other converge and write through a service that reads nothing', async (t) => {
  const service = await startTestService(t);
  // The tap hears only connections made after it is in place, so it has to come before the peers
  // start.
  const passedOn = tap(service);
  const start = () => startPeer(t, { ...newUser(), isUnlisted: true, servicesUrl: service.url });
  const [ann, bob] = await Promise.all([start(), start()]);
  await Promise.all([ann.call('rename', 'Annabel Secret'), bob.call('rename', 'Robert Secret')]);
  const storeId = await ann.call('createGroup', 'Secret team');
  await admit(ann, storeId, bob, GroupMemberRole.Writer);
  await bob.call('connect', ann.address);
  await converged([ann, bob], 0, storeId);

  // The direct link was needed just to bring the group to Bob. From here on the two have the
  // relay, and everything saved below has to pass through the service.
  await bob.call('disconnect', ann.deviceId);
  await Promise.all([ann, bob].map((peer) => untilLinkedBy(peer, /^relay:\/\/127\.0\.0\.1:/)));
  await ann.call('save', { noteId: newid(), title: 'Secret plan', stars: 1 }, storeId);
  await converged([ann, bob], 1, storeId);
  await bob.call('saveMany', 2000, storeId);
  const { fileId, contents } = await ann.call('saveFile', 20_000_000, storeId);
  await converged([ann, bob], 2001, storeId);
  await eventually(async () => assert.equal(await bob.call('readFile', fileId, storeId), contents));

  await bob.call('register');
  await bob.program.stop('SIGKILL');
  const notifications = (peer: Peer, caller = {}) =>
    contractOn<NotificationsContract>(peer, getNotificationsContractDefinition(), caller).tools;
  const letter = { level: 'quiet', title: 'Secret news' } as const;
  // Ann has to notice that Bob is gone before she notifies him; while a link is still listed, the
  // notification might be sent over that instead of being left with the service as a letter.
  await eventually(async () => assert.deepEqual((await ann.call('status')).links, []));
  await notifications(ann, { storeId }).notify({ ...letter, recipientUserIds: [bob.userId] });
  const letters = service.database.prepare('SELECT envelope FROM letters').pluck();
  await eventually(() => assert.equal(letters.all().length, 1));
  // With Ann gone too, the stored letter is the only source from which Bob can learn the news when
  // he returns.
  await ann.program.stop('SIGKILL');
  const bobAgain = await startPeer(t, bob);
  await eventually(async () => {
    const { notifications: rows } = await notifications(bobAgain).listNotifications();
    // Both halves are compared in one poll: the notification has arrived, and the service has
    // deleted the letter.
    assert.deepEqual([rows.map(({ title }) => title), letters.all()], [['Secret news'], []]);
  });

  const seen = passedOn();
  // The search for secrets below would also pass on an empty recording. So the recording must
  // first be longer than the file of 20,000,000 bytes and contain a call name in clear text, which
  // shows that readable text would be found.
  assert.ok(seen.length > 20_000_000 && seen.includes('requestDeviceInfo'));
  for (const secret of ['Secret', storeId, fileId]) assert.ok(!seen.includes(secret), secret);
});

test('whoever was removed while away is told so, also when only the service joins them to the others', async (t) => {
  const service = await startTestService(t);
  const start = () => startPeer(t, { ...newUser(), isUnlisted: true, servicesUrl: service.url });
  const [ann, bob] = await Promise.all([start(), start()]);
  const storeId = await ann.call('createGroup', 'Band');
  await admit(ann, storeId, bob, GroupMemberRole.Writer);
  await bob.call('connect', ann.address);
  await converged([ann, bob], 0, storeId);

  await bob.program.stop('SIGKILL');
  // No role is passed, and Bob is down when it happens, so he can only hear of his removal after
  // his restart.
  await ann.call('setRole', storeId, bob.userId);
  const bobAgain = await startPeer(t, bob);
  await eventually(async () =>
    assert.equal(await bobAgain.call('roleOf', storeId, bob.userId), undefined),
  );
});

test('a newcomer reaches a member who was away, also when only the service joins them and the founder has gone', async (t) => {
  const service = await startTestService(t);
  const start = () => startPeer(t, { ...newUser(), isUnlisted: true, servicesUrl: service.url });
  const [ann, bob, cid] = await Promise.all([start(), start(), start()]);
  const storeId = await ann.call('createGroup', 'Family');
  // Ann must be running for this, as she both admits the joiner and is the one it connects to.
  const letIn = async (joiner: Peer) => {
    await admit(ann, storeId, joiner, GroupMemberRole.Writer);
    await joiner.call('connect', ann.address);
    await converged([ann, joiner], 0, storeId);
  };
  await letIn(bob);
  // Bob is killed before Cid is admitted, and Ann before Bob returns. So Bob comes back to a
  // member he has never met, without the founder there to introduce them.
  await bob.program.stop('SIGKILL');
  await letIn(cid);
  await ann.program.stop('SIGKILL');

  const bobAgain = await startPeer(t, bob);
  await cid.call('saveMany', 1, storeId);
  await converged([bobAgain, cid], 1, storeId);
});

test("a device that was signed in by its key finds the user's others through the service", async (t) => {
  const service = await startTestService(t);
  // Both devices get the same user and keys, and the test passes no address from one to the other.
  const user = { ...newUser(), isUnlisted: true, servicesUrl: service.url };
  const desktop = await startPeer(t, user);
  await desktop.call('saveMany', 3);
  const laptop = await startPeer(t, user);
  await converged([desktop, laptop], 3);
});

test('devices work on without the service, and use it again when it is back', async (t) => {
  const first = await startTestService(t);
  // Disposing of the service at once leaves a URL at which nothing answers.
  await first.dispose();
  const user = { ...newUser(), isUnlisted: true, servicesUrl: first.url };
  const [desktop, laptop] = await Promise.all([startPeer(t, user), startPeer(t, user)]);
  await assert.rejects(desktop.call('register'), /Could not reach the cloud service/);
  await desktop.call('saveMany', 3);
  await laptop.call('connect', desktop.address);
  await converged([desktop, laptop], 3);

  await laptop.call('disconnect', desktop.deviceId);
  await laptop.call('saveMany', 2);
  // Both devices still hold the URL of the first service, so the new one is started from the same
  // environment to be found there. The counts add up over the outages: 3, then 3 + 2 = 5, then 5 +
  // 1 = 6.
  const service = await startTestService(t, first.environment);
  await Promise.all([desktop, laptop].map((peer) => peer.call('resume')));
  await converged([desktop, laptop], 5);
  await untilLinkedBy(laptop, /^relay:/);

  await service.dispose();
  await eventually(async () => assert.deepEqual((await laptop.call('status')).links, []));
  await desktop.call('saveMany', 1);
  await laptop.call('connect', desktop.address);
  await converged([desktop, laptop], 6);
});

test('the application registers, and takes the relay when nothing else gets through', async (t) => {
  const service = await startTestService(t);
  const port = await freePort();
  // Accepts connections on the port that the application is told to use and drops them at once, so
  // nobody can dial the application there.
  const wall = createServer((tcp) => tcp.destroy());
  await once(wall.listen(port, '127.0.0.1'), 'listening');
  t.after(() => wall.close());
  const user = newUser();
  const env = { ORVEL_SERVICES_URL: service.url, SOCKET_SERVER_PORT: String(port) };
  const [host, peer] = await Promise.all([
    startCliHost({ user, env }),
    startPeer(t, { ...user, isUnlisted: true, servicesUrl: service.url }),
  ]);
  t.after(() => host.program.stop('SIGKILL'));
  await eventually(() => host.orvel.tool('registerWithOrvelServices'));
  assert.equal(service.registry.keyOf(user.userId), user.keys.publicKey);
  assert.deepEqual(await host.orvel.tool('getSession'), { userId: user.userId, registered: true });

  await host.program.call('connect', peer.address);
  await untilLinkedBy(peer, /./);
  await peer.program.stop('SIGKILL');
  // The new port makes the address that the application dialled before useless. With the wall on
  // the other side, the relay is what remains.
  const moved = { ...peer, port: await freePort() };
  await untilLinkedBy(await startPeer(t, moved), /^relay:/);
});
