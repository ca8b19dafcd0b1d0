/*
 * Overwrites pages of a stopped peer's SQLite files, starts it again, and checks what
 * `deleteLocalDatabase` does with the damaged store. The helpers stop the peer, spoil a range of
 * pages and restart it; the tests then connect it to others and wait for the contents to return. A
 * replaced file stays in the folder with `.stale-` in its name, which is how the tests tell
 * whether a store was set aside. Who is connected at the time of the call decides whether it may
 * succeed, so the order of `stop`, `startPeer` and `connect` carries the meaning of each test.
 */
import assert from 'node:assert/strict';
import { closeSync, openSync, readdirSync, statSync, writeSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { getNetworkDiagnosticsContractDefinition } from '../../sdk/contracts/system/network';
import type { NetworkDiagnosticsContract } from '../../sdk/contracts/system/network-shape';
import { GroupMemberRole } from '../../sdk/system/levels';
import { eventually } from '../support/eventually';
import { admit, contractOn, converged, newUser, type Peer, startPeer } from '../support/peers';

/**
 * Offsets are counted in these units, so that whole pages are spoilt and the first one can be
 * spared.
 */
const PAGE_BYTES = 16 * 1024;

/** Two devices of a user, with a group and a file that both have. */
async function startBoth(t: TestContext) {
  const user = newUser();
  const [a, b] = await Promise.all([startPeer(t, user), startPeer(t, user)]);
  const groupId = await a.call('createGroup', 'Kept');
  await a.call('saveMany', 300, groupId);
  const file = await a.call('saveFile', 1_500_000, groupId);
  await a.call('connect', b.address);
  // The group has to be known to the second device before its records can be compared there.
  await eventually(async () => assert.deepEqual((await b.call('status')).groupIds, [groupId]));
  await converged([a, b], 300, groupId);
  assert.equal(await b.call('readFile', file.fileId, groupId), file.contents);
  return { a, b, groupId, file };
}

async function stop(peer: Peer): Promise<void> {
  // An orderly end: the peer disposes of its resources before the process goes. Tests that want a
  // crash use SIGKILL instead.
  await peer.call('dispose');
  await peer.program.stop();
}

/** Starts the peer again on a file that has been spoilt: all but its first page, or only this part of it. */
async function restartOnDamaged(t: TestContext, peer: Peer, name: RegExp, part?: number[]) {
  await stop(peer);
  return startOnDamaged(t, peer, name, part);
}

async function startOnDamaged(
  t: TestContext,
  peer: Peer,
  name: RegExp,
  [from = 0, to = 1]: number[] = [],
): Promise<Peer> {
  // The patterns end in `$`, so they match the database itself and not a log beside it or a copy
  // that was set aside. The peer must already be stopped, as its file is overwritten in place.
  const path = join(foldersOf(peer), filesOf(peer).find((each) => name.test(each))!);
  const file = openSync(path, 'r+');
  const pageCount = statSync(path).size / PAGE_BYTES;
  // For a file of 100 pages, [0.4, 0.5] spoils the 10 pages from index 40 on, while the default
  // [0, 1] starts at index 1 and spoils 99. Page 0 holds the SQLite header and is spared, so the
  // damage shows when data is read. A range that ends before the first spoilt page would give
  // `Buffer.alloc` a negative size, which throws, so the stores are filled well beforehand.
  const first = Math.max(1, Math.floor(pageCount * from));
  const spoilt = Buffer.alloc((Math.floor(pageCount * to) - first) * PAGE_BYTES, 'spoilt');
  writeSync(file, spoilt, 0, null, first * PAGE_BYTES);
  closeSync(file);
  return startPeer(t, peer);
}

const foldersOf = (peer: Peer) => join(peer.program.home, 'orvel', 'data', 'dbs');
const filesOf = (peer: Peer) => readdirSync(foldersOf(peer));

test("a damaged group store is set aside on the user's word, and filled again", async (t) => {
  const { a: whole, b, groupId, file } = await startBoth(t);
  const a = await restartOnDamaged(t, whole, /_group_.*\.sqlite$/);
  await a.call('connect', b.address);
  await assert.rejects(
    a.call('count', groupId),
    new RegExp(`malformed. The database of the group ${groupId} is damaged`),
  );
  await eventually(() => a.call('deleteLocalDatabase', groupId)); // once the other has said what it shares
  await converged([a, b], 300, groupId);
  // One more record shows that the replacement is a working store that syncs onwards, and not just
  // a restored copy.
  await a.call('saveMany', 1, groupId);
  await converged([a, b], 301, groupId);
  assert.equal(await a.call('readFile', file.fileId, groupId), file.contents);
  assert.ok(filesOf(a).some((name) => /_group_.*\.sqlite\.stale-/.test(name)));
});

test("a device that reads a damaged store is told that the fault is another device's", async (t) => {
  const { a: whole, b } = await startBoth(t);
  // With the second device stopped, the damaged one is the only device that the fresh one can pull
  // from.
  await stop(b);
  const a = await restartOnDamaged(t, whole, /_group_.*\.sqlite$/, [0.9, 0.97]);
  // Only the user id and keys are passed on, so this is a further device of the same user, without
  // any of the records.
  const fresh = await startPeer(t, { userId: a.userId, keys: a.keys });
  await fresh.call('connect', a.address);
  const { read } = contractOn<NetworkDiagnosticsContract>(
    fresh,
    getNetworkDiagnosticsContractDefinition(),
  );
  await eventually(async () => {
    const { errors } = await read('status');
    assert.match(String(errors[0]?.message), /^Another device says: .*malformed/);
  });
});

for (const [who, from] of [
  ['member', 'founder'],
  ['founder', 'member'],
  ['member', 'fellow'],
] as const)
  test(`a ${who} without another device gets it back from a ${from}`, async (t) => {
    const people = await Promise.all([1, 2, 3].map(() => startPeer(t, newUser())));
    const [founder, member, fellow] = people as [Peer, Peer, Peer];
    const groupId = await founder.call('createGroup', 'Team');
    await founder.call('saveMany', 300, groupId);
    for (const joiner of [member, fellow]) {
      await admit(founder, groupId, joiner, GroupMemberRole.Writer);
      await joiner.call('connect', founder.address);
    }
    await converged(people, 300, groupId);
    const byRole = { founder, member, fellow };
    const [whole, other] = [byRole[who], byRole[from]];
    // The third person is stopped, so whatever comes back can only have come from `other`. The
    // person under test is still running here, because `restartOnDamaged` stops it itself.
    for (const third of people) if (third !== whole && third !== other) await stop(third);
    const damaged = await restartOnDamaged(t, whole, /_group_.*\.sqlite$/);
    await damaged.call('connect', other.address);
    await assert.rejects(damaged.call('count', groupId), /malformed/);
    await eventually(() => damaged.call('deleteLocalDatabase', groupId));
    await converged([other, damaged], 300, groupId);
  });

test('nobody but a Writer takes the place of what can still be read', async (t) => {
  const people = await Promise.all([1, 2, 3].map(() => startPeer(t, newUser())));
  const [founder, reader, writer] = people as [Peer, Peer, Peer];
  const groupId = await founder.call('createGroup', 'Team');
  await admit(founder, groupId, reader, GroupMemberRole.Reader);
  await admit(founder, groupId, writer, GroupMemberRole.Writer);
  await founder.call('saveMany', 2000, groupId);
  for (const member of [reader, writer]) await member.call('connect', founder.address);
  await converged(people, 2000, groupId);
  // The Writer leaves with all 2000 records, after the last convergence, and can therefore supply
  // them later.
  await stop(writer);
  const damaged = await restartOnDamaged(t, founder, /_group_.*\.sqlite$/, [0.4, 0.5]);
  await damaged.call('connect', reader.address);
  await assert.rejects(damaged.call('rows', groupId), /malformed/);
  // Only the Reader is connected at this point, and although that copy is complete the call is
  // refused. The next line checks that nothing was moved aside by the attempt.
  await assert.rejects(damaged.call('deleteLocalDatabase', groupId));
  assert.ok(!filesOf(damaged).some((name) => name.includes('.stale-')));
  const back = await startPeer(t, writer);
  await damaged.call('connect', back.address);
  // The same call goes through once the Writer is connected. It is repeated because the connection
  // alone does not mean that the other side has already said what it shares.
  await eventually(() => damaged.call('deleteLocalDatabase', groupId));
  await converged([damaged, reader, back], 2000, groupId);
});

test('a damaged group store that nobody connected has stays as it is', async (t) => {
  const [whole, other] = await Promise.all([startPeer(t, newUser()), startPeer(t, newUser())]);
  const [shared, own] = [
    await whole.call('createGroup', 'Team'),
    await whole.call('createGroup', 'Own'),
  ];
  await whole.call('saveMany', 300, own);
  await admit(whole, shared, other, GroupMemberRole.Writer);
  // The group id in the pattern picks the unshared group, as a looser one could hit the file of
  // the shared group.
  const a = await restartOnDamaged(t, whole, new RegExp(`_group_${own}\\.sqlite$`));
  await a.call('connect', other.address);
  // Waiting for the shared group proves that the link works, so the refusal below is not for want
  // of a connection.
  await converged([a, other], 0, shared);
  await assert.rejects(a.call('count', own), /malformed/);
  await assert.rejects(a.call('deleteLocalDatabase', own), /malformed/);
  assert.ok(!filesOf(a).some((name) => name.includes('.stale-')));
});

test('damaged contents of files are set aside by it too, and fetched again', async (t) => {
  const { a: whole, b, groupId, file } = await startBoth(t);
  // Here the group store stays whole and only the file contents are spoilt, yet the call is made
  // with the group's id all the same.
  const a = await restartOnDamaged(t, whole, /_chunks\.sqlite$/, [0.4, 0.5]);
  await a.call('connect', b.address);
  await eventually(() => a.call('deleteLocalDatabase', groupId));
  await converged([a, b], 300, groupId);
  assert.equal(await a.call('readFile', file.fileId, groupId), file.contents);
  assert.ok(filesOf(a).some((name) => /_chunks\.sqlite\.stale-/.test(name)));
});

test('what a crash has left in the log of a damaged database is kept too', async (t) => {
  const first = await startPeer(t, newUser());
  await first.call('saveFile', 9_000_000);
  // The orderly stop leaves a chunk database with enough pages to have a middle that can be
  // spoilt.
  await stop(first);
  const whole = await startPeer(t, first);
  const { fileId, contents } = await whole.call('saveFile', 1_500_000);
  // Killed, so that what was just saved can remain in the log beside the database.
  await whole.program.stop('SIGKILL');
  // `startOnDamaged` is used directly, since the process is already dead and cannot answer the
  // `dispose` of `stop`.
  const a = await startOnDamaged(t, whole, /_chunks\.sqlite$/, [0.4, 0.5]);
  await a.call('deleteLocalDatabase');
  assert.ok(filesOf(a).some((name) => /_chunks\.sqlite\.stale-/.test(name)));
  // No other device exists, so these bytes can only have been recovered from what was on this
  // disk.
  assert.equal(await a.call('readFile', fileId), contents);
});

test('without another device, files can be saved again after it', async (t) => {
  const whole = await startPeer(t, newUser());
  await whole.call('saveFile', 1_500_000);
  const a = await restartOnDamaged(t, whole, /_chunks\.sqlite$/);
  await assert.rejects(a.call('saveFile', 1_500_000), /files is damaged/);
  await a.call('deleteLocalDatabase');
  // The file saved earlier is not asked for again, as nobody else has it; what counts is that new
  // files can be stored.
  const { fileId, contents } = await a.call('saveFile', 1_500_000);
  assert.equal(await a.call('readFile', fileId), contents);
});
