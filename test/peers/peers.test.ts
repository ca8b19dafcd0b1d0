/*
 * Starts peers as processes of their own and checks that they end up with the same notes, groups
 * and files, whatever happens to them on the way. A test drives its peers by named calls and then
 * waits in converged for an expected number of notes, which is the sum of what was saved less what
 * was deleted. To bring a peer back, a test hands the old one to startPeer as the setup, and the
 * device id stays the same. Links come from explicit connect calls or from peers finding one
 * another, which isUnlisted prevents.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { GroupMemberRole } from '../../sdk/system/levels';
import { newid } from '../../sdk/util/ids';
import { eventually } from '../support/eventually';
import type { PeerSetup } from '../support/peer-commands';
import { admit, converged, linkedDeviceIds, newUser, type Peer, startPeer } from '../support/peers';

/** Only the one in the middle can be found. The clocks of the others are a minute off, each its way. */
function startChain(t: TestContext, userOf: () => PeerSetup): Promise<[Peer, Peer, Peer]> {
  // userOf is called once per peer. A function that returns the same user gives three devices of
  // one user, while newUser itself gives three different users.
  return Promise.all([
    startPeer(t, { ...userOf(), isUnlisted: true, clockOffsetMs: -60_000 }),
    startPeer(t, userOf()),
    startPeer(t, { ...userOf(), isUnlisted: true, clockOffsetMs: 60_000 }),
  ]);
}

/**
 * Without a storeId the calls work on the peers' own stores; a group id moves the same course of
 * events into that group. The ends can't find each other, so what one of them changes during the
 * outage has to reach the other through the restarted middle.
 */
async function convergeAroundAKill(t: TestContext, chain: [Peer, Peer, Peer], storeId?: string) {
  const [a, doomed, c] = chain;
  const [ofA, ofB, ofC] = await Promise.all(
    chain.map((one) => one.call('saveMany', 2000, storeId)),
  );
  // The death is arranged before the ends connect, so that it can fall into the exchange of the
  // 2,000 notes that each side holds.
  await doomed.call('dieAfter', 500, storeId);
  // The second may already find nobody there.
  await Promise.allSettled([a.call('connect', doomed.address), c.call('connect', doomed.address)]);
  assert.equal(await doomed.program.exited, 'SIGKILL');
  await a.call('delete', ofA![0]!, storeId);
  await c.call('save', { noteId: ofC![0]!, title: 'edited while the middle was down' }, storeId);

  // The killed peer serves as the setup for its successor. The ends must then dial the address of
  // b, not the one they knew from before.
  const b = await startPeer(t, doomed);
  assert.equal(b.deviceId, doomed.deviceId);
  await b.call('delete', ofB![0]!, storeId);
  await Promise.all([a, c].map((end) => eventually(() => end.call('connect', b.address))));
  // All three write this note in each round, each with its own device id as the title. Which one
  // wins is left open; the peers have to agree on it.
  const contested = ofB![1]!;
  for (let round = 0; round < 20; round++) {
    await Promise.all(
      [a, b, c].map(async (peer) => {
        await peer.call('save', { noteId: newid(), title: `round ${round}` }, storeId);
        await peer.call('save', { noteId: contested, title: peer.deviceId, stars: round }, storeId);
      }),
    );
  }

  // Three times 2,000 notes, less one deleted by a and one by b, plus one new note from each of
  // the three in 20 rounds: 6,058. The contested note existed before the rounds and adds nothing.
  await converged([a, b, c], 6000 - 2 + 60, storeId);
  assert.equal((await a.call('get', ofC![0]!, storeId))?.title, 'edited while the middle was down');
  assert.equal(await c.call('get', ofA![0]!, storeId), undefined);
  // Each end is linked to the middle alone, so the edit and the deletion checked above did pass
  // through it.
  assert.deepEqual(await linkedDeviceIds(a), [b.deviceId]);
  assert.deepEqual(await linkedDeviceIds(c), [b.deviceId]);
}

test('three devices of one user converge through one that is killed in mid-synchronisation', async (t) => {
  const user = newUser();
  await convergeAroundAKill(t, await startChain(t, () => user));
});

test('the devices of three members do the same in their group, and share nothing else', async (t) => {
  const [a, b, c] = await startChain(t, newUser);
  const groupId = await b.call('createGroup', 'Three');
  await admit(b, groupId, a, GroupMemberRole.Writer);
  await admit(b, groupId, c, GroupMemberRole.Writer);
  // Without a group id this goes into a's own store. It must not travel along with the group,
  // hence the count of 0 at c below.
  await a.call('saveMany', 1);
  await convergeAroundAKill(t, [a, b, c], groupId);
  assert.equal(await c.call('count'), 0);
  assert.deepEqual((await a.call('status')).links[0]?.sharedStoreIds, [groupId]);
});

test('a new member takes the group from any other, though the Admin who let them in has gone', async (t) => {
  // Here the middle one is unlisted too, so the joiner can't find anyone and has to be connected
  // by hand once the founder is gone.
  const [founder, writer, joiner] = await startChain(t, () => ({ ...newUser(), isUnlisted: true }));
  const groupId = await founder.call('createGroup', 'Late');
  await admit(founder, groupId, writer, GroupMemberRole.Writer);
  await admit(founder, groupId, joiner, GroupMemberRole.Writer);
  await writer.call('saveMany', 1, groupId);
  await writer.call('connect', founder.address);
  await converged([founder, writer], 1, groupId);
  await founder.program.stop();

  await joiner.call('connect', writer.address);
  await converged([writer, joiner], 1, groupId);
  await Promise.all([writer, joiner].map((peer) => peer.call('saveMany', 1, groupId)));
  await converged([writer, joiner], 3, groupId);
});

test('a device that was off for 5,000 changes finds its way back and catches up', async (t) => {
  const user = newUser();
  const [a, b, first] = await startChain(t, () => user);
  const [noteId] = await a.call('saveMany', 1);
  await Promise.all([a.call('connect', b.address), first.call('connect', b.address)]);
  await converged([a, b, first], 1);
  await first.call('dispose');
  await first.program.stop();

  // 3,000 and 1,999 saves and one delete make the 5,000 changes. The notes come to 1 + 4,999 - 1 =
  // 4,999.
  await a.call('saveMany', 3000);
  await b.call('saveMany', 1999);
  await a.call('delete', noteId!);
  // No connect call follows, so the restarted device has to reach the others by itself.
  const c = await startPeer(t, first);
  await converged([a, b, c], 4999);
});

test('after the elections a change still reaches everyone by notices, also when a partner goes', async (t) => {
  const user = newUser();
  const setup = { ...user, isUnlisted: true };
  const peers = await Promise.all([1, 2, 3, 4, 5].map(() => startPeer(t, setup)));
  // Each peer dials those before it, 0 + 1 + 2 + 3 + 4 = 10 links. Seen from both ends that is 20,
  // the 5 * 4 that the partner links must stay below.
  for (const [index, peer] of peers.entries()) {
    for (const other of peers.slice(0, index)) await peer.call('connect', other.address);
  }
  await converged(peers, 0);
  // The second pass lets a peer that chose early choose again, now that the others have chosen
  // too.
  for (const peer of [...peers, ...peers]) await peer.call('elect');
  const statuses = await Promise.all(peers.map((peer) => peer.call('status')));
  const partnerLinks = statuses.flatMap(({ links }) => links.flatMap((one) => one.partnerStoreIds));
  assert.ok(partnerLinks.length < 5 * 4, 'some neighbours are left to the poll');

  await Promise.all(peers.map((peer) => peer.call('saveMany', 1)));
  await converged(peers, 5);
  // The first choice of the first peer is taken away without notice. The four that are left add a
  // note each to the 5, which gives 9.
  const hub = peers.find(({ deviceId }) => deviceId === statuses[0]?.preferredDeviceIds[0])!;
  await hub.program.stop('SIGKILL');
  const rest = peers.filter((peer) => peer !== hub);
  await Promise.all(rest.map((peer) => peer.call('saveMany', 1)));
  await converged(rest, 9);
});

test('changes written under a clock a year ahead arrive once it is right, and can be overwritten', async (t) => {
  const user = newUser();
  const [wrong, b] = await Promise.all([
    startPeer(t, { ...user, clockOffsetMs: 365 * 24 * 3_600_000 }),
    startPeer(t, user),
  ]);
  const [noteId] = await b.call('saveMany', 1);
  await wrong.call('save', { noteId: noteId!, title: 'from the future' });
  await assert.rejects(wrong.call('connect', b.address));
  await wrong.program.stop();

  // The zero stands after the spread, so it replaces the year that came with the old setup. The
  // note written under the wrong clock is still there to be passed on.
  const a = await startPeer(t, { ...wrong, clockOffsetMs: 0 });
  await a.call('connect', b.address);
  await converged([a, b], 1);
  assert.equal((await b.call('get', noteId!))?.title, 'from the future');
  // An ordinary edit has to win over one that was written with a date a year later.
  await b.call('save', { noteId: noteId!, title: 'of today' });
  await converged([a, b], 1);
  assert.equal((await a.call('get', noteId!))?.title, 'of today');
});

test("a user's new device is given their groups, and the files in them", async (t) => {
  const user = newUser();
  const [old, fresh] = await Promise.all([startPeer(t, user), startPeer(t, user)]);
  const groupId = await old.call('createGroup', 'Mine');
  await old.call('saveMany', 3, groupId);
  const file = await old.call('saveFile', 3_500_000, groupId);
  await fresh.call('connect', old.address);
  // Nobody admits the new device to the group; it learns of it by connecting to the user's other
  // device.
  await eventually(async () => assert.deepEqual((await fresh.call('status')).groupIds, [groupId]));
  await converged([old, fresh], 3, groupId);
  assert.equal(await fresh.call('readFile', file.fileId, groupId), file.contents);
});

test('a file is fetched from its only holder, also when that is no neighbour', async (t) => {
  const start = () => startPeer(t, newUser());
  const ring = await Promise.all([start(), start(), start(), start()]);
  // The sort works in place, so the names go by device id: holder and reader are first and third,
  // with founder and admin between them on either side of the ring.
  const [holder, founder, reader, admin] = ring.sort((a, b) => (a.deviceId < b.deviceId ? -1 : 1));
  const groupId = await founder.call('createGroup', 'Four');
  for (const joiner of [admin, holder, reader]) {
    await admit(founder, groupId, joiner, GroupMemberRole.Admin);
    await joiner.call('connect', founder.address);
  }
  const file = await holder.call('saveFile', 1_500_000, groupId);
  await converged(ring, 0, groupId);
  // Opposite in the ring, and with two other neighbours each, neither dials the other by itself.
  for (const end of [holder, reader]) await eventually(() => end.call('connect', admin.address));
  await converged(ring, 0, groupId);
  // Cuts a direct link if the two have one, so the file has to be obtained although its holder is
  // no neighbour.
  await reader.call('disconnect', holder.deviceId);
  await eventually(async () =>
    assert.equal(await reader.call('readFile', file.fileId, groupId), file.contents),
  );
});

test('the local database is deleted only when another own device can give it all back', async (t) => {
  const user = newUser();
  const [a, b] = await Promise.all([startPeer(t, user), startPeer(t, user)]);
  await a.call('saveMany', 300);
  await assert.rejects(a.call('deleteLocalDatabase'), /None of your other devices is connected/);
  await a.call('connect', b.address);
  await converged([a, b], 300);

  await eventually(() => a.call('deleteLocalDatabase'));
  // Reaching 300 again means that b has given back what a deleted.
  await converged([a, b], 300);
  await a.program.stop();
  assert.equal((await startPeer(t, a)).deviceId, a.deviceId);
});
