/*
 * Tests how the chunks of files travel between devices, with all devices in one process and links
 * that are plain function calls. `shareFile` sets the scene: Alice has a file with its bytes, Bob
 * has only the row. `join` then links two devices and records the requests. `Files` works through
 * the service that was installed last, so a test has to call `install` before it acts as another
 * device. The timing tests mock `setTimeout` and advance the clock by hand, taking turns with
 * `nextTurn` so that pending promises can move on.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import type { ChunkLink } from '../../orvel-device/files/chunk-exchange';
import { StoreDirectory } from '../../orvel-device/net/store-directory';
import { hashBytes } from '../../sdk/crypto/hashes';
import { txDecode, txEncode } from '../../sdk/crypto/payload';
import { packageChunkReader } from '../../sdk/data/files/file-chunks';
import { fileIdFor } from '../../sdk/data/files/file-row';
import { Files } from '../../sdk/data/files/files-table';
import { FILE_CHUNK_SIZE } from '../../sdk/data/files/limits';
import { GroupMembers } from '../../sdk/data/groups/members';
import { Device } from '../../sdk/device-links/device';
import { GroupMemberRole } from '../../sdk/system/levels';
import { deferred } from '../../sdk/util/deferred';
import { newid } from '../../sdk/util/ids';
import { nextTurn } from '../../sdk/util/timers';
import { contentOf, testChunkStorage, testFileService } from '../support/files';
import { foundGroup, joinGroup, openPerson, type Person } from '../support/people';
import { forgeChange, SyncedStore } from '../support/synced-stores';

/** A process reads and writes files as one device at a time: the one that installed its service last. */
function openDevice(t: TestContext, person: Person) {
  const deviceId = newid();
  const directory = new StoreDirectory(
    person.userContext,
    new Device(person.userId, deviceId, person.keys),
  );
  const storage = testChunkStorage();
  const service = testFileService(person, {
    storage,
    // Passed as a function, so that the service can ask at each request what a peer may read now.
    storeIdsReadableBy: (peer) => directory.storeIdsReadableBy(peer),
  });
  t.after(() => {
    directory.dispose();
    return service.dispose();
  });
  const identity = { deviceId, userId: person.userId, publicKey: person.keys.publicKey };
  return { identity, storage, service };
}
type FileDevice = ReturnType<typeof openDevice>;

/** Answers the link on which `server` is asked, and the requests that have passed it. */
function join(client: FileDevice, server: FileDevice): ChunkLink & { requests: unknown[] } {
  // Encodes and decodes each value, so that the two sides share no objects and see only what
  // survives the wire format.
  const overWire = (value: unknown) => txDecode(txEncode(value));
  const requests: unknown[] = [];
  // The serving side gets a `call` that yields nothing, so chunks flow one way on this link.
  const served = server.service.connect({ ...client.identity, call: async () => undefined });
  client.service.connect({
    ...server.identity,
    async call(_name, request) {
      // Recorded before it is answered, so requests that are refused count as well.
      requests.push(request);
      return overWire(await served.answer(overWire(request)));
    },
  });
  return { ...served, requests };
}

/** Alice has saved a file in her group; Bob, a Reader, has pulled its row and nothing else. */
async function shareFile(t: TestContext, bytes: Uint8Array) {
  const [alice, bob] = [await openPerson('Alice'), await openPerson('Bob')];
  const group = await foundGroup(alice);
  const groupId = group.dataContextId;
  const bobsFiles = Files(await joinGroup(group, bob, GroupMemberRole.Reader));
  const [ofAlice, ofBob] = [openDevice(t, alice), openDevice(t, bob)];
  // Alice's service must be the installed one while she saves, or the bytes would not land in her
  // storage. Bob's is installed at the end, so that `bobsFiles` then reads through his.
  ofAlice.service.install();
  const file = await Files(group).saveFile({ name: 'holiday.mp4' }, bytes);
  const alicesStore = await SyncedStore.open({ user: alice, groupId });
  const bobsStore = await SyncedStore.open({ user: bob, groupId });
  t.after(() => Promise.all([alicesStore.sync.dispose(), bobsStore.sync.dispose()]));
  await bobsStore.pullFrom(alicesStore);
  ofBob.service.install();
  return { alice, bob, group, file, ofAlice, ofBob, bobsFiles, alicesStore, bobsStore };
}

test('a file saved by one user is read by another, piece by piece, and then is theirs', async (t) => {
  // Six and a half chunks make seven pieces, the last one half full.
  const bytes = contentOf(6.5);
  const { group, file, ofAlice, ofBob, bobsFiles, alicesStore, bobsStore } = await shareFile(
    t,
    bytes,
  );
  // Bob has the row, but no link yet to fetch the bytes over.
  assert.equal(await bobsFiles.fetchFile(file.fileId), false);
  const link = join(ofBob, ofAlice);

  const stream = (await bobsFiles.openReadStream(file.fileId))!;
  for (let index = 0; !stream.isEOF(); index++) {
    const start = index * FILE_CHUNK_SIZE;
    assert.deepEqual(await stream.read(), bytes.subarray(start, start + FILE_CHUNK_SIZE));
    // While the first chunk is read, index 0, up to three requests may have gone out: the one for
    // it and two ahead.
    assert.ok(link.requests.length <= index + 3, 'no more than two chunks are read ahead');
  }
  assert.equal(link.requests.length, 7);

  ofAlice.service.install();
  const later = await Files(group).saveFile({ name: 'later' }, 'saved after the first request');
  await bobsStore.pullFrom(alicesStore);
  ofBob.service.install();
  const fetches = [bobsFiles.fetchFile(later.fileId), bobsFiles.fetchFile(later.fileId)];
  // Two fetches of the same small file at the same time share one request, which brings the count
  // from 7 to 8.
  assert.deepEqual([await Promise.all(fetches), link.requests.length], [[true, true], 8]);

  link.dispose();
  // The link is gone, so this is read from Bob's own storage.
  assert.deepEqual(await bobsFiles.getFileContents(file.fileId), bytes);
  // Index 6 is the last of the seven chunks. The roles are now reversed: Alice asks and Bob
  // answers.
  const request = { hash: file.chunkHashes![6], storeId: group.dataContextId };
  assert.ok(await join(ofAlice, ofBob).answer(request), 'whoever fetched it shares it too');
});

test('a chunk goes only to those who may, at that moment, read a store that lists it', async (t) => {
  const { alice, bob, group, file, ofAlice, ofBob } = await shareFile(t, Uint8Array.of(1));
  ofAlice.service.install();
  const diary = await Files(alice.personal).saveFile({ name: 'diary' }, 'private');
  const unlisted = hashBytes(Uint8Array.of(2));
  // Put straight into the storage, without a row in any store that lists it.
  await ofAlice.storage.put(unlisted, Uint8Array.of(2));
  const hashes = [file.chunkHashes![0], diary.chunkHashes![0], unlisted];
  const storeIds = [group.dataContextId, alice.userId];
  // Asks for each chunk under both store ids and notes whether either brought an answer. The
  // results follow the order of `hashes`: the group's file, the diary, the unlisted chunk.
  const served = (link: ChunkLink) =>
    Promise.all(
      hashes.map(async (hash) => {
        const answers = storeIds.map((storeId) => link.answer({ hash, storeId }));
        return (await Promise.all(answers)).some(Boolean);
      }),
    );
  const stranger = openDevice(t, await openPerson('Mallory'));
  // Claims Bob's user id but keeps the stranger's device id and public key, so the user id alone
  // must not be enough.
  const impostor = { ...stranger, identity: { ...stranger.identity, userId: bob.userId } };
  const toBob = join(ofBob, ofAlice);

  assert.deepEqual(await served(toBob), [true, false, false]);
  assert.deepEqual(await served(join(openDevice(t, alice), ofAlice)), [true, true, false]);
  assert.deepEqual(await served(join(stranger, ofAlice)), [false, false, false]);
  assert.deepEqual(await served(join(impostor, ofAlice)), [false, false, false]);
  await assert.rejects(toBob.answer({ hash: 7 }), /Malformed files.chunk request/);

  const membership = await GroupMembers(group).findOne({ userId: bob.userId });
  await GroupMembers(group).signAndSave({ ...membership!, role: GroupMemberRole.None });
  // The link is the one opened before the change of role. Bob loses access without a reconnection,
  // even to the file he could have a moment ago.
  assert.deepEqual(await served(toBob), [false, false, false]);
});

test("listing the hash of another store's chunk brings nobody its bytes, nor a word on whether we have it", async (t) => {
  const { alice, group, ofAlice, ofBob, alicesStore } = await shareFile(t, Uint8Array.of(1));
  ofAlice.service.install();
  const diary = await Files(alice.personal).saveFile({ name: 'diary' }, 'private');
  const [hash] = diary.chunkHashes!;
  // A row for the group that names the diary's chunk. Its id is computed anew, since a row whose
  // id does not fit its contents would be held back by the write check.
  const bait = {
    ...diary,
    fileId: fileIdFor({ ...diary, name: 'bait', keep: true }),
    name: 'bait',
  };
  // Comes in as a change from elsewhere would, and not through `saveFile`, so Alice never chose to
  // put these bytes into the group.
  await alicesStore.receive([
    forgeChange({ tableName: 'Files', recordId: bait.fileId, value: bait }),
  ]);
  const storeId = group.dataContextId;
  const isServed = async (link: ChunkLink) => Boolean(await link.answer({ hash, storeId }));

  // Alice may look at what is hers, but neither a package nor her other device can pass it on.
  assert.ok(await Files(group).getFileContents(bait.fileId));
  assert.equal(await packageChunkReader(storeId)(hash!), undefined);
  const hers = openDevice(t, alice);
  join(hers, ofAlice);
  hers.service.install();
  // The same chunk is refused when asked for through the group's row and delivered through the
  // personal one. After that her second device has the bytes too, and still must not give them to
  // Bob.
  assert.equal(await Files(group).fetchFile(bait.fileId), false);
  assert.equal(await Files(alice.personal).fetchFile(diary.fileId), true);
  assert.equal(await isServed(join(ofBob, hers)), false);
  assert.equal(await isServed(join(ofBob, ofAlice)), false);

  const restarted = testFileService(alice, {
    storage: ofAlice.storage,
    // Grants every peer the group, so a refusal below cannot come from the peer's rights; it has
    // to come from what the storage remembers of the chunk's stores.
    storeIdsReadableBy: async () => [storeId],
  });
  t.after(() => restarted.dispose());
  const toRestarted = restarted.connect({ ...ofBob.identity, call: async () => undefined });
  assert.equal(await isServed(toRestarted), false);
  restarted.install();
  // Copying the record from her personal store is Alice's own act, which is what makes the chunk
  // the group's as well. The restarted service must be installed first for the copy to go through
  // it.
  await Files(group).saveFileRecord(diary, alice.personal);
  assert.equal(await isServed(toRestarted), true, 'a file that Alice copies there is shared');
});

test('a chunk whose stores are known no more is shared with those that list it by then', async (t) => {
  const { group, file, ofAlice, ofBob } = await shareFile(t, Uint8Array.of(1));
  const { database, owners } = ofAlice.storage;
  // Wipes the record of which stores each chunk belongs to, while the chunk and the row that lists
  // it stay.
  (await database.open()).run('DELETE FROM ChunkOwners', []);
  const link = join(ofBob, ofAlice);
  const request = { hash: file.chunkHashes![0], storeId: group.dataContextId };
  // With no known store the chunk is withheld, although Bob may read the group. `lookUpAgain` then
  // finds the row, and the same request succeeds.
  assert.equal(await link.answer(request), undefined);
  await owners.lookUpAgain();
  assert.ok(await link.answer(request));
});

test('wrong bytes, failures and silence are passed over, and strangers are never asked', async (t) => {
  const bytes = contentOf(9);
  const { file, ofAlice, ofBob, bobsFiles } = await shareFile(t, bytes);
  const stranger = { deviceId: newid(), userId: newid(), publicKey: 'unknown' };
  const askStranger = t.mock.fn(async () => undefined);
  // Looks up `setTimeout` when it is called, which is after the timers are mocked, so the minute
  // passes by a single tick.
  const askSilent = t.mock.fn(
    () =>
      new Promise((_, reject) => setTimeout(reject, 60_000, 'files.chunk timed out after 60000ms')),
  );
  ofBob.service.connect({ ...stranger, call: askStranger });
  for (const call of [
    async () => Uint8Array.of(6),
    async () => 'text',
    () => Promise.reject('gone'),
  ]) {
    ofBob.service.connect({ ...ofAlice.identity, call });
  }
  assert.equal(await bobsFiles.fetchFile(file.fileId), false);
  // The wrong bytes were received but must not be kept, so the storage is still empty.
  assert.equal((await ofBob.storage.stats()).count, 0);

  ofBob.service.connect({ ...ofAlice.identity, call: askSilent });
  join(ofBob, ofAlice);
  // Without a look at the disk, all downloads start in the same turn.
  t.mock.method(ofBob.storage, 'has', async () => false);
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const fetching = bobsFiles.fetchFile(file.fileId);
  // The clock moves only once four downloads hang on the silent link, so that a single tick ends
  // them all.
  while (askSilent.mock.callCount() < 4) await nextTurn();
  t.mock.timers.tick(60_000);

  assert.equal(await fetching, true);
  assert.deepEqual(await bobsFiles.getFileContents(file.fileId), bytes);
  // The file has nine chunks, yet the silent link was asked only four times: after its timeouts
  // the others go elsewhere.
  assert.deepEqual([askSilent.mock.callCount(), askStranger.mock.callCount()], [4, 0]);
});

test('when a device stays silent those of others are asked, but not while it is sending', async (t) => {
  const { file, ofAlice, ofBob, bobsFiles } = await shareFile(t, contentOf(1));
  const askSilent = t.mock.fn(() => new Promise(() => {}));
  let byteCount = 0;
  const silent = { ...ofAlice.identity, call: askSilent, bytesReceived: () => byteCount };
  // Three links to one device, so that turning to another link of the same device can be told from
  // turning to another device.
  for (let count = 0; count < 3; count++) ofBob.service.connect(silent);
  // The bytes still come from Alice's service, but under a different identity, so Bob's side takes
  // this link for another device.
  const ofAnother = join(ofBob, { ...ofAlice, identity: ofBob.identity });
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const fetching = bobsFiles.fetchFile(file.fileId);
  while (askSilent.mock.callCount() === 0) await nextTurn();
  for (let seconds = 0; seconds < 15; seconds++) {
    // The growing count makes the device look busy sending. For 15 seconds that keeps the other
    // device from being asked; 3 seconds without new bytes then suffice.
    byteCount += 10_000;
    t.mock.timers.tick(1000);
    await nextTurn();
  }
  assert.equal(ofAnother.requests.length, 0);
  t.mock.timers.tick(3000);
  assert.equal(await fetching, true);
  // Makes the chunk seem absent, so that the second fetch has to ask for it again.
  t.mock.method(ofBob.storage, 'has', async () => false);
  assert.equal(await bobsFiles.fetchFile(file.fileId), true);
  // The silent links never answer, so each of the two fetches needed the other device, once each.
  // The silent device was asked three times over both.
  assert.deepEqual([askSilent.mock.callCount(), ofAnother.requests.length], [3, 2]);
});

test('whoever sends other things than the chunk holds it up only for a moment', async (t) => {
  const { file, ofAlice, ofBob, bobsFiles } = await shareFile(t, contentOf(1));
  let byteCount = 0;
  const askBusy = t.mock.fn(() => new Promise(() => {}));
  const busy = { ...ofAlice.identity, call: askBusy, bytesReceived: () => byteCount };
  ofBob.service.connect(busy);
  const ofAnother = join(ofBob, { ...ofAlice, identity: ofBob.identity });
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const fetching = bobsFiles.fetchFile(file.fileId);
  while (askBusy.mock.callCount() === 0) await nextTurn();
  // Bytes arrive for 30 seconds, 300,000 in all, but no chunk comes with them. Traffic alone must
  // not hold the download for good, so the other device has been asked by the end.
  for (let seconds = 0; seconds < 30; seconds++) {
    byteCount += 10_000;
    t.mock.timers.tick(1000);
    await nextTurn();
  }
  assert.equal(ofAnother.requests.length, 1);
  assert.equal(await fetching, true);
});

test('a slow line brings several chunks one after another, and none of them is asked for elsewhere', async (t) => {
  const { file, ofAlice, ofBob, bobsFiles } = await shareFile(t, contentOf(3));
  const served = ofAlice.service.connect({ ...ofBob.identity, call: async () => undefined });
  let byteCount = 0;
  const answers: (() => void)[] = [];
  const call = async (_name: string, request: unknown) => {
    const chunk = await served.answer(request);
    // The chunk is fetched at once but held back until the test releases it, oldest request first.
    return new Promise((resolve) => answers.push(() => resolve(chunk)));
  };
  ofBob.service.connect({ ...ofAlice.identity, call, bytesReceived: () => byteCount });
  const ofAnother = join(ofBob, { ...ofAlice, identity: ofBob.identity });
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const fetching = bobsFiles.fetchFile(file.fileId);
  // All three requests have to be waiting before the clock starts, as the releases below count on
  // them.
  while (answers.length < 3) await nextTurn();
  for (let seconds = 1; seconds <= 45; seconds++) {
    // At 60,000 bytes a second, 900,000 arrive between two releases, which come at seconds 15, 30
    // and 45. The last chunk waits 45 seconds without being asked for elsewhere.
    byteCount += 60_000;
    if (seconds % 15 === 0) answers.shift()!();
    await nextTurn();
    t.mock.timers.tick(1000);
    await nextTurn();
  }
  assert.equal(await fetching, true);
  assert.equal(ofAnother.requests.length, 0);
});

test('a chunk that comes after the others have been asked in vain counts too', async (t) => {
  const { file, ofAlice, ofBob, bobsFiles } = await shareFile(t, Uint8Array.of(1));
  const served = ofAlice.service.connect({ ...ofBob.identity, call: async () => undefined });
  const late = deferred();
  // Answers only after the other device has been asked, because `askOther` is what resolves
  // `late`. The other device itself brings nothing, so the fetch can succeed only if the first
  // request is still being listened to.
  const call = (_: string, request: unknown) => late.promise.then(() => served.answer(request));
  ofBob.service.connect({ ...ofAlice.identity, call });
  const askOther = t.mock.fn(async () => late.resolve());
  ofBob.service.connect({ ...ofBob.identity, call: askOther });
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const fetching = bobsFiles.fetchFile(file.fileId);
  while (askOther.mock.callCount() === 0) {
    t.mock.timers.tick(1000);
    await nextTurn();
  }
  assert.equal(await fetching, true);
});

test('file rows from other devices pass the write check', async (t) => {
  const { file, bobsFiles, bobsStore } = await shareFile(t, Uint8Array.of(1));
  // Keeps the length of the id but overwrites its last five characters, so that it no longer fits
  // the row.
  const forgedId = `${file.fileId.slice(0, -5)}00000`;
  const ofFile = { tableName: 'Files', recordId: file.fileId };
  // Dated after the real row, so the forged hashes would win as the newer value if the write check
  // let them through.
  const later = Date.now() + 1000;
  await bobsStore.receive([
    forgeChange(
      { ...ofFile, value: { ...file, chunkHashes: [hashBytes(Uint8Array.of(6))] } },
      later,
    ),
    forgeChange({ ...ofFile, recordId: forgedId, value: { ...file, fileId: forgedId } }),
  ]);
  await bobsStore.receive([forgeChange({ ...ofFile, op: 'delete' }, later + 1)]);

  assert.deepEqual(await bobsFiles.list(), [file]);
  // The changed hashes, the row with a wrong id and the deletion are all held, and the list above
  // still shows the original row alone.
  assert.equal(bobsStore.changes('held', 'Files').length, 3);
});
