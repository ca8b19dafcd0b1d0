/*
 * Exercises the folder tools from end to end on real directories, through consumers of one booted
 * device that the tests share. Each test makes its folders and grants with `grant`, calls the
 * tools, waits for the jobs they start, and then compares the answers with what is on the disk.
 * Grants and indexed blocks outlive the test that made them. So the first test, which expects an
 * empty list of grants, must stay first, and a block that has to be unobtainable needs a text that
 * no other test indexes in the group.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import fs, {
  existsSync,
  linkSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { join } from 'node:path';
import { after, type TestContext, test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import {
  getLocalFoldersContractDefinition,
  LOCAL_FOLDERS_ASSEMBLE_STALL_MS,
} from '../../sdk/contracts/system/local-folders';
import type {
  FolderGrantRequest,
  LocalFoldersContract,
  LocalFoldersEvents,
} from '../../sdk/contracts/system/local-folders-shape';
import { LocalFolderBlocks, LocalFolderGrants } from '../../sdk/data/packages/local-folders';
import { GroupMemberRole } from '../../sdk/system/levels';
import { newid } from '../../sdk/util/ids';
import { eventually } from '../../test/support/eventually';
import { folderWith, jobEnd, makeUnreadable, noise } from '../../test/support/folders';
import { bootDevice } from '../../test/support/running-device';
import { consumerIn } from '../../test/support/system-consumer';
import { registerLocalFoldersHost } from '../contracts/local-folders';
import { partialNameOf } from './assembly';
import { blockHashOf } from './blocks';
import { ASSEMBLIES_AT_ONCE } from './local-folders';

const device = await bootDevice();
after(device.close);
const group = await device.joinAs(GroupMemberRole.Reader);
const groupId = group.dataContextId;

/**
 * Without a package this is the operator in the personal context; with one it is that package in
 * the shared group. A second argument overrides the context.
 */
const consumerAs = (packageId?: string, context = packageId ? group : device.personal) =>
  consumerIn<LocalFoldersContract>(context, getLocalFoldersContractDefinition(), packageId);
const folders = consumerAs().tools;

/**
 * The operator makes the grant, with write access unless `terms` says otherwise. `textAt` reads
 * the disk directly, so it also reaches the reserved folder, which the tools refuse.
 */
async function grant(
  contents: Parameters<typeof folderWith>[0],
  terms: Partial<FolderGrantRequest> = {},
) {
  const root = folderWith(contents);
  const { grantId } = await folders.requestGrant({
    groupId,
    mode: 'readwrite',
    absolutePath: root,
    ...terms,
  });
  return { root, grantId, textAt: (relPath: string) => readFileSync(join(root, relPath), 'utf8') };
}

/**
 * The size counts characters, which equals the bytes only for ASCII text: 'é' would give 1 instead
 * of 2.
 */
const blockOf = (text: string) => ({ hash: blockHashOf(Buffer.from(text)), size: text.length });
/**
 * A failed job has no result, so the tests of failures read `error` from `jobEnd` instead.
 */
const indexed = async (grantId: string, relPath?: string) =>
  (await jobEnd(folders, folders.index({ grantId, relPath }))).result;
const filesUnder = (folder: string) =>
  readdirSync(folder, { recursive: true, encoding: 'utf8' })
    .filter((path) => statSync(join(folder, path)).isFile())
    .sort();

test('the operator alone grants, by a path or with the picker', async () => {
  const root = folderWith({ file: '' });
  const request = { groupId, mode: 'read' } as const;
  // Each row changes one thing about the request, which its refusal has to name. The last row
  // gives no path and relies on there being no picker, so it must run before the host is
  // registered below.
  for (const [tools, changes, refusal] of [
    [consumerAs(newid(), device.personal).tools, { absolutePath: root }, /packages cannot/],
    [consumerAs(undefined, group).tools, { absolutePath: root }, /Permission denied/],
    [folders, { absolutePath: root, groupId: newid() }, /not available locally/],
    [folders, { absolutePath: root, mode: 'all' as never }, /mode must be/],
    [folders, { absolutePath: 'relative' }, /not an absolute path/],
    [folders, { absolutePath: join(root, 'file') }, /not a folder/],
    [folders, {}, /no folder picker/],
  ] as const) {
    await assert.rejects(tools.requestGrant({ ...request, ...changes }), refusal);
  }
  // A picker that answers undefined was closed without a choice: the request fails and leaves no
  // grant behind.
  registerLocalFoldersHost({ pickFolder: async () => undefined });
  await assert.rejects(folders.requestGrant(request), /cancelled/);
  assert.deepEqual(await folders.listGrants(), { grants: [] });

  // The picked link is resolved to the folder behind it. Granting that folder again by its real
  // path then finds the same grant, so the list still holds one.
  symlinkSync(root, join(root, 'alias'));
  registerLocalFoldersHost({ pickFolder: async () => join(root, 'alias') });
  const granted = await folders.requestGrant(request);
  assert.equal(granted.absolutePath, root);
  await folders.requestGrant({ ...request, absolutePath: root });
  assert.deepEqual(await folders.listGrants(), { grants: [granted] });
});

test("a Reader's package works in its own grant and sees no other, until that is revoked", async () => {
  const packageId = newid();
  const [own, other] = [consumerAs(packageId).tools, consumerAs(newid()).tools];
  const { grantId } = await grant({ a: 'mine' }, { packageId });
  const path = { grantId, relPath: 'a' };
  assert.deepEqual(
    (await own.listGrants()).grants.map((one) => one.grantId),
    [grantId],
  );
  assert.deepEqual(await other.listGrants(), { grants: [] });
  // The package id is the same here and only the group differs, so this shows that a grant is
  // bound to both.
  const elsewhere = consumerAs(packageId, await device.joinAs(GroupMemberRole.Reader)).tools;
  assert.deepEqual(
    await elsewhere.listGrants(),
    { grants: [] },
    'of the same package in another group',
  );
  assert.equal((await jobEnd(own, own.index({ grantId }))).status, 'done');
  // No folder holds this block, so the job is still running when the grant is revoked below, and
  // its 'cancelled' status can only come from that.
  const waiting = await own.assemble({ ...path, blocks: [blockOf('nobody has this')] });
  for (const tool of [other.stat, other.getFileBlocks, other.trash, other.revokeGrant]) {
    await assert.rejects(tool(path), /no active folder grant/);
  }
  await assert.rejects(other.cancelJob(waiting), /no job/);

  assert.deepEqual(await own.revokeGrant({ grantId }), { revoked: true });
  assert.equal((await own.getJob(waiting)).status, 'cancelled');
  // The operator is refused as well, so the grant itself has ended and not just the package's view
  // of it. Its index rows go with it.
  await assert.rejects(folders.stat(path), /no active folder grant/);
  assert.equal(await LocalFolderBlocks(device.personal).count({ grantId }), 0);
});

test('a read grant lists, describes and reads, but changes nothing', async () => {
  // The name `.orvel` is reserved at the top of the grant only: `b/.orvel` is an ordinary file and
  // is listed.
  const { root, grantId } = await grant(
    { 'b/big': noise(1), 'b/.orvel': '', 'cafe\u0301': 'é', '.orvel/trash/x': '' },
    { mode: 'read' },
  );
  symlinkSync('b/big', join(root, 'link'));
  // Opening a pipe that nobody writes to would block, so it is left out of the listing and a read
  // of it has to be refused.
  execFileSync('mkfifo', [join(root, 'pipe')]);
  const listed = async (input: object) =>
    (await folders.list({ grantId, ...input })).entries.map(
      ({ kind, relPath }) => `${kind} ${relPath}`,
    );
  const top = ['dir b', 'file cafe\u0301', 'symlink link'];
  assert.deepEqual(await listed({}), top);
  // Entries of the folder itself come before those of its subfolders.
  assert.deepEqual(await listed({ recursive: true }), [...top, 'file b/.orvel', 'file b/big']);
  const { size, ino, mtimeMs } = statSync(join(root, 'b/big'));
  const { mtimeMs: told, ...entry } = await folders.stat({ grantId, relPath: './b//big' });
  assert.deepEqual(entry, {
    relPath: 'b/big',
    name: 'big',
    kind: 'file',
    size,
    inode: String(ino),
  });
  // Compared apart from the rest and with a tolerance, as the fraction of a millisecond may be
  // rounded differently on its way through the tool.
  assert.ok(Math.abs(told - mtimeMs) < 0.01);

  const read = (relPath: string, offset = 0) =>
    folders.readRange({ grantId, relPath, offset, length: 1e6 });
  // A megabyte is asked for and 262144 bytes come back, which is the most that one call reads. A
  // caller has to go on from `offset + bytesRead`.
  assert.deepEqual(await read('link', 5), {
    dataBase64: noise(1).toString('base64', 5, 5 + 262144),
    bytesRead: 262144,
  });
  // The name on the disk is 'e' plus a combining accent, while the request uses the single
  // composed character. Its content 'é' is two bytes in UTF-8.
  assert.equal((await read('caf\u00e9')).bytesRead, 2);
  // An offset past the end is an empty answer and not an error; a negative one is refused below.
  assert.equal((await read('link', 2e6)).bytesRead, 0);
  await assert.rejects(read('pipe'), /"pipe": not a file/);
  await assert.rejects(read('b/none'), /: "b\/none": no such file or folder$/);
  await assert.rejects(read('link', -1), /whole number/);

  const path = { grantId, relPath: 'link' };
  assert.deepEqual(await folders.getFileBlocks(path), { indexed: false, blocks: [] });
  for (const change of [
    () => folders.index(path),
    () => folders.assemble({ ...path, blocks: [] }),
    () => folders.move({ grantId, from: 'link', to: 'c' }),
    () => folders.trash(path),
    () => folders.purgeTrash({ grantId, olderThanDays: 0 }),
  ]) {
    await assert.rejects(change(), /read-only/);
  }
});

test('no path leaves the grant or enters its reserved folder', async () => {
  // The old dated folder in here is bait: once `.orvel` links to this place, a purge that followed
  // the link would delete it.
  const outside = folderWith({ secret: 'secret', 'trash/2001-01-01/old/x': 'x' });
  const { root, grantId, textAt } = await grant({ mine: 'mine', '.orvel/trash/x': 'x' });
  symlinkSync(outside, join(root, 'out'));
  symlinkSync(join(outside, 'secret'), join(root, 'leak'));
  symlinkSync(root, join(root, 'loop'));
  symlinkSync('.orvel', join(root, 'reserved'));
  const read = (relPath: string) => folders.readRange({ grantId, relPath, offset: 0, length: 9 });
  // These climb out by dots, by an absolute path or through a link, or reach the reserved folder
  // in other case or by a link. `out/new/file` does not exist, so a refusal must not depend on
  // finding the target. Nine paths in eight calls make 72 refusals.
  for (const relPath of [
    '../secret',
    'a/../../secret',
    join(outside, 'secret'),
    'a\0',
    'out/secret',
    'out/new/file',
    '.ORVEL/trash',
    'loop/.orvel',
    'reserved/trash',
  ]) {
    for (const call of [
      () => read(relPath),
      () => folders.list({ grantId, relPath }),
      () => folders.stat({ grantId, relPath }),
      () => folders.index({ grantId, relPath }),
      () => folders.assemble({ grantId, relPath, blocks: [] }),
      () => folders.move({ grantId, from: relPath, to: 'taken' }),
      () => folders.move({ grantId, from: 'mine', to: relPath }),
      () => folders.trash({ grantId, relPath }),
    ]) {
      // Index and assemble must reject here as well, at the call itself and not later in the job.
      await assert.rejects(call(), /Permission denied/, `${relPath} in ${call}`);
    }
  }
  await assert.rejects(read('leak'), /Permission denied/);
  await assert.rejects(folders.trash({ grantId, relPath: '.' }), /something inside the grant/);
  // Just `mine` is counted: neither the four links nor the reserved folder add a file to the
  // index.
  assert.deepEqual(await indexed(grantId), { files: 1, rehashed: 1, skipped: 0, removed: 0 });

  // A link, soft or hard, is replaced and never written through.
  mkdirSync(join(root, '.orvel/partial'));
  // The partial file of `leak` is now the very file outside. Writing into it, instead of starting
  // a new one, would change the secret.
  linkSync(join(outside, 'secret'), join(root, '.orvel/partial', partialNameOf('leak')));
  // The block is found in `mine`, which was indexed just above.
  await jobEnd(folders, folders.assemble({ grantId, relPath: 'leak', blocks: [blockOf('mine')] }));
  assert.equal(textAt('leak'), 'mine');

  // From here the reserved folder itself is a link, so trashing would move files out of the grant
  // and purging would delete outside it.
  rmSync(join(root, '.orvel'), { recursive: true });
  symlinkSync(outside, join(root, '.orvel'));
  await assert.rejects(folders.trash({ grantId, relPath: 'mine' }), /Permission denied/);
  await assert.rejects(folders.purgeTrash({ grantId, olderThanDays: 0 }), /Permission denied/);
  // Now the root is swapped for a link after it was granted. The path still resolves, so only a
  // check of the root itself can tell.
  renameSync(root, join(folderWith(), 'moved'));
  symlinkSync(outside, root);
  await assert.rejects(read('secret'), /replaced by a link/);
  assert.deepEqual(
    [filesUnder(outside), readFileSync(join(outside, 'secret'), 'utf8')],
    [['secret', 'trash/2001-01-01/old/x'], 'secret'],
  );
});

test('an entry that the disk cannot read keeps no other from being indexed', async (t) => {
  const { grantId } = await grant({ bad: 'x', good: 'y', 'below/it': 'z' });
  makeUnreadable(t, 'bad');
  // Failures are collected during the walk and thrown at the end, so the job ends in an error
  // although the other files have their rows.
  const { error } = await jobEnd(folders, folders.index({ grantId }));
  assert.match(`${error}`, /^Could not index "bad": /);
  // `below/it` lies one folder deeper, which shows that the walk also goes on into subfolders
  // after the failure.
  for (const relPath of ['good', 'below/it']) {
    assert.equal((await folders.getFileBlocks({ grantId, relPath })).indexed, true);
  }
});

test('where a disk was mounted, a folder without one is missing until it is granted again', async () => {
  const { root, grantId } = await grant({ file: 'text' });
  const grants = LocalFolderGrants(device.personal);
  // The row is altered to say that a disk was mounted when the folder was granted. The folder is a
  // plain one, so to the tools it looks like the empty place of a disk that was taken out.
  const row = (await grants.get(grantId))!;
  await grants.save({ ...row, isMountPoint: true });
  const blocks = [blockOf('more')];
  for (const call of [
    () => folders.list({ grantId }),
    () => folders.trash({ grantId, relPath: 'file' }),
    () => jobEnd(folders, folders.index({ grantId })),
    () => jobEnd(folders, folders.assemble({ grantId, relPath: 'new', blocks })),
  ]) {
    // The direct calls reject, while the jobs end normally with an `error` field; both are turned
    // into one text here.
    const failure = await call().then((end) => (end as { error?: string })?.error, String);
    assert.match(
      `${failure}`,
      /disk of the granted folder is not there.* grant it again/,
      `${call}`,
    );
  }
  // A refused trash or assemble must not have written into the place where the disk belongs.
  assert.deepEqual(filesUnder(root), ['file']);
  // Granting the same folder keeps its id and notes afresh whether a disk is mounted, so calls
  // work again.
  const again = await folders.requestGrant({ groupId, mode: 'readwrite', absolutePath: root });
  assert.equal(again.grantId, grantId);
  assert.equal((await folders.list({ grantId })).entries.length, 1);
});

test('a grant notes whether a disk is mounted there', {
  skip: process.platform !== 'linux',
}, async () => {
  const grants = LocalFolderGrants(device.personal);
  // On Linux `/proc` is a file system mounted at its own path, which serves as the mounted disk
  // here.
  for (const [absolutePath, isMountPoint] of [
    ['/proc', true],
    [folderWith(), false],
  ] as const) {
    const { grantId } = await folders.requestGrant({ groupId, mode: 'read', absolutePath });
    assert.equal((await grants.get(grantId))?.isMountPoint, isMountPoint);
    await folders.revokeGrant({ grantId });
  }
});

/** Runs `intrude` just before the file system call of that number, counted from now. */
function beforeCall(t: TestContext, position: number, intrude: () => void) {
  // One counter, from zero, is shared by the seven functions. With calls open, lstat, open and
  // position 2, the intrusion comes just before the second open.
  let count = 0;
  for (const name of [
    'open',
    'realpath',
    'readlink',
    'lstat',
    'readdir',
    'mkdir',
    'rename',
  ] as const) {
    const real = fs.promises[name];
    t.mock.method(fs.promises, name, (...args: unknown[]) => {
      if (count++ === position) intrude();
      return Reflect.apply(real, fs.promises, args);
    });
  }
  // Modules that import these functions by name hold bindings of their own. Without this they
  // would go on calling the real ones, and after the restore below they would keep the mocks.
  syncBuiltinESMExports();
  return function stop() {
    t.mock.restoreAll();
    syncBuiltinESMExports();
    // Five calls bring the count to 5, so position 4 was reached and position 5 was not.
    return { hasIntruded: count > position };
  };
}

test('a folder that becomes a link at any moment of a call leads it nowhere', {
  skip: process.platform !== 'linux',
}, async (t) => {
  // It has the same layout as the folder it replaces, so a call that follows the link finds
  // `b/file` there and betrays itself by the content or by the name `theirs`.
  const outside = folderWith({ 'b/file': 'secret', 'b/theirs': '' });
  const { root, grantId } = await grant({});
  const path = { grantId, relPath: 'a/b/file' };
  const calls: (() => Promise<unknown>)[] = [
    () => folders.readRange({ ...path, offset: 0, length: 9 }),
    () => folders.list({ grantId, relPath: 'a', recursive: true }),
    () => indexed(grantId, 'a').then(() => folders.getFileBlocks(path)),
    () => folders.trash(path),
    () => folders.move({ grantId, from: 'a/b/file', to: 'a/b/c/file' }),
    () => jobEnd(folders, folders.assemble({ ...path, blocks: [] })),
  ];
  for (const call of calls) {
    // Repeats the call with the swap before its first file system call, then its second, and so
    // on, until a run ends before the position is reached. That covers each gap between the
    // watched calls.
    for (let position = 0, isReached = true; isReached; position++) {
      // The last round left a link at `a` and the real folder at `aside`. Removing a link does not
      // touch its target.
      for (const name of ['a', 'aside']) rmSync(join(root, name), { recursive: true, force: true });
      renameSync(folderWith({ 'b/file': 'mine' }), join(root, 'a'));
      const stop = beforeCall(t, position, () => {
        renameSync(join(root, 'a'), join(root, 'aside'));
        symlinkSync(outside, join(root, 'a'));
      });
      // The call may succeed or fail, depending on the moment of the swap; what counts is that the
      // answer tells nothing from outside.
      const answer = JSON.stringify(await call().catch(String));
      isReached = stop().hasIntruded;
      // A loop that ends this early means that the mocks did not take effect, and the checks would
      // then prove nothing.
      assert.ok(isReached || position > 3, 'the calls were not seen');
      // The three forms in which it could leak: file content in base64, the hash of a block, and a
      // name in a listing.
      for (const leak of [btoa('secret'), blockOf('secret').hash, 'theirs']) {
        assert.ok(!answer.includes(leak), `${call} answered ${answer}`);
      }
      assert.deepEqual(readdirSync(join(outside, 'b')), ['file', 'theirs']);
      assert.equal(readFileSync(join(outside, 'b/file'), 'utf8'), 'secret');
    }
  }
});

test('an index hashes only what has changed, and follows what is moved, trashed and deleted', async () => {
  // With the five below this makes 1105 files, each counted as one block. At 256 blocks a commit
  // they are recorded in four full commits and a last one of 81, so batching is covered too.
  const many = Object.fromEntries(Array.from({ length: 1100 }, (_, n) => [`many/${n}`, `${n}`]));
  const { root, grantId } = await grant({
    ...many,
    'a/one': '1',
    'a/two': '2',
    'a.txt': '',
    a0: '0',
    'e\u0301': 'e',
  });
  const blocksAt = async (relPath: string) =>
    (await folders.getFileBlocks({ grantId, relPath })).blocks;
  const job = await jobEnd(folders, folders.index({ grantId }));
  assert.deepEqual(
    [job.done, job.total, job.result],
    [1105, 1105, { files: 1105, rehashed: 1105, skipped: 0, removed: 0 }],
  );
  assert.deepEqual(
    [await blocksAt('a/one'), await blocksAt('\u00e9')],
    [[blockOf('1')], [blockOf('e')]],
  );

  writeFileSync(join(root, 'a/one'), 'changed');
  for (const name of ['a/two', 'a0']) rmSync(join(root, name));
  // `a0` is deleted too but lies outside `a`, so one removal is counted. In byte order `a.txt` and
  // `a0` stand on either side of `a/`, where a careless range of paths would include them.
  assert.deepEqual(await indexed(grantId, 'a'), { files: 1, rehashed: 1, skipped: 0, removed: 1 });
  // A path that no longer exists is not an error while its root is there: its row is removed.
  assert.deepEqual(await indexed(grantId, 'a0'), { files: 0, rehashed: 0, skipped: 0, removed: 1 });

  // The rows move along with the files, so the blocks are found under the new path without another
  // run.
  await folders.move({ grantId, from: 'a', to: '😀/b' });
  await folders.trash({ grantId, relPath: 'a.txt' });
  assert.deepEqual(
    [await blocksAt('a/one'), await blocksAt('😀/b/one')],
    [[], [blockOf('changed')]],
  );
  // Of 1105 files two were deleted and one trashed, which leaves 1102. All are skipped, so the
  // moved file kept its stamp and was not hashed again.
  assert.deepEqual(await indexed(grantId), { files: 1102, rehashed: 0, skipped: 1102, removed: 0 });

  // A disk that has been taken out has not lost its files.
  renameSync(root, join(folderWith(), 'away'));
  // For `many` the root is opened first; otherwise its absence would look like a deletion and its
  // 1100 rows would be dropped.
  for (const relPath of ['', 'many']) {
    assert.match(
      String((await jobEnd(folders, folders.index({ grantId, relPath }))).error),
      /no such file/,
    );
  }
  assert.equal(await LocalFolderBlocks(device.personal).count({ grantId }), 1102);
});

test('a file that the index cannot tell apart, or reach by its name, is a failure and not a gap', async () => {
  const { root, grantId } = await grant({ 'e\u0301': 'one', other: '' });
  assert.deepEqual(await indexed(grantId), { files: 2, rehashed: 2, skipped: 0, removed: 0 });
  // The two names differ on the disk but become equal when normalized, so they compete for one row
  // in the index.
  writeFileSync(join(root, '\u00e9'), 'two');
  const error = async () => (await jobEnd(folders, folders.index({ grantId }))).error;
  assert.match(String(await error()), /"\u00e9": another file has the same name/);
  const blocksAt = async (relPath: string) =>
    (await folders.getFileBlocks({ grantId, relPath })).blocks;
  // The composed name found the other file's blocks as long as it had no file of its own. Now that
  // it has one, it must not be answered with them.
  assert.deepEqual([await blocksAt('e\u0301'), await blocksAt('\u00e9')], [[blockOf('one')], []]);

  rmSync(join(root, '\u00e9'));
  // The byte 0xe9 alone is not valid UTF-8. The path has to be a buffer, as a string would be
  // encoded correctly.
  writeFileSync(Buffer.concat([Buffer.from(`${root}/caf`), Buffer.from([0xe9])]), '');
  assert.match(String(await error()), /its name is not UTF-8$/);
});

test("a file is assembled from the blocks of its group's folders, and the one it replaces is kept", async () => {
  const source = await grant({ first: 'first ', second: 'second ' });
  await indexed(source.grantId);
  const { root, grantId, textAt } = await grant({ 'a/file': 'old' });
  const blocks = ['first ', 'second ', 'first '].map(blockOf);
  const path = { grantId, relPath: 'a/file' };
  const mtimeMs = 1_700_000_000_123;
  // Progress counts blocks, so three, although the first and last are the same. The bytes are 6 +
  // 7 + 6 = 19, all reused from the other grant.
  const job = await jobEnd(folders, folders.assemble({ ...path, blocks, mtimeMs, mode: 0o4750 }));
  assert.deepEqual(
    [job.done, job.total, job.result],
    [3, 3, { bytesPulled: 0, bytesReused: 19, sources: [] }],
  );
  assert.equal(textAt('a/file'), 'first second first ');
  // The set-user-ID bit of the requested mode is dropped and the plain permissions are kept.
  assert.equal(statSync(join(root, 'a/file')).mode & 0o7777, 0o750);
  assert.deepEqual(await folders.getFileBlocks(path), { indexed: true, size: 19, mtimeMs, blocks });
  // The replaced file is the one thing under the reserved folder, so no partial file was left
  // over.
  assert.deepEqual(
    filesUnder(join(root, '.orvel')).map((kept) => textAt(`.orvel/${kept}`)),
    ['old'],
  );
  // The assembly has recorded the blocks and the stamp itself, so a run right after it has nothing
  // to hash.
  assert.deepEqual(await indexed(grantId), { files: 1, rehashed: 0, skipped: 1, removed: 0 });

  await assert.rejects(folders.assemble({ grantId, relPath: 'a', blocks }), /is a folder/);
  for (const block of [
    { hash: 'zz', size: 1 },
    { ...blockOf('a'), size: 0 },
    { ...blockOf('a'), size: 5e6 },
  ]) {
    await assert.rejects(folders.assemble({ ...path, blocks: [block] }), /Each block needs/);
  }
});

test('an assemble that lacks a block leaves the file alone, and the next goes on from its partial file', async (t) => {
  // 'late' is out of reach in two ways: one copy belongs to another group, and the other has an
  // index row that stops being true when `stale` is overwritten. The new text has the same length,
  // so the size does not give it away.
  const elsewhere = await grant({ late: 'late' }, { groupId: device.userId });
  const source = await grant({ early: 'early ', stale: 'late' });
  await Promise.all([indexed(elsewhere.grantId), indexed(source.grantId)]);
  writeFileSync(join(source.root, 'stale'), 'lies');
  const { root, grantId, textAt } = await grant({ file: 'old' });
  const request = { grantId, relPath: 'file', blocks: ['early ', 'late'].map(blockOf) };
  const untilHalfDone = (job: { jobId: string }) =>
    eventually(async () => assert.equal((await folders.getJob(job)).done, 1));

  const [first, queued] = [await folders.assemble(request), await folders.assemble(request)];
  await untilHalfDone(first);
  for (const job of [queued, first])
    assert.deepEqual(await folders.cancelJob(job), { cancelled: true });
  // A second cancel did not stop anything, so it answers false.
  assert.deepEqual(await folders.cancelJob(first), { cancelled: false });
  assert.equal((await folders.getJob(first)).status, 'cancelled');
  // The one source of 'early ' is gone. That the next job still gets to one block done shows that
  // it took it from the partial file.
  rmSync(join(source.root, 'early'));

  const stalling = await folders.assemble(request);
  await untilHalfDone(stalling);
  const errorOfStalling = () => device.runtime.folders.jobs.find(stalling.jobId)?.state.error;
  const now = performance.now.bind(performance);
  let leapMs = 0; // grows, as the job may look at the clock for the first time only now
  t.mock.method(performance, 'now', () => now() + leapMs);
  // Each round moves the mocked clock on by the whole stall time, then really sleeps for 10 ms so
  // that the job can look at it.
  for (; !errorOfStalling(); await sleep(10)) leapMs += LOCAL_FOLDERS_ASSEMBLE_STALL_MS;
  assert.match(String(errorOfStalling()), /timed out/);
  t.mock.restoreAll();
  assert.equal(textAt('file'), 'old');

  const last = await folders.assemble(request);
  // The lacking block turns up while the job is waiting; once it is indexed, the job finds it and
  // completes.
  writeFileSync(join(root, 'arrived'), 'late');
  await indexed(grantId);
  assert.equal((await jobEnd(folders, last)).status, 'done');
  assert.equal(textAt('file'), 'early late');
});

test('a file for which the disk has no room is not begun', async (t) => {
  const source = await grant({ plan: 'plan' });
  await indexed(source.grantId);
  const { root, grantId } = await grant({ file: 'old' });
  // Registered before the mock, so the real function comes back even if an assertion fails.
  t.after(() => {
    t.mock.restoreAll();
    syncBuiltinESMExports();
  });
  // With a block size of 1 these numbers are bytes. What is free equals the reserve exactly, so
  // even the 4 bytes of 'plan' are too many.
  const bavail = 32 * 1024 * 1024; // what is left for others
  t.mock.method(fs.promises, 'statfs', async () => ({ blocks: bavail, bavail, bsize: 1 }));
  syncBuiltinESMExports();
  const blocks = [blockOf('plan')];
  const { error } = await jobEnd(folders, folders.assemble({ grantId, relPath: 'file', blocks }));
  assert.match(error ?? '', /The disk is full/);
  const sizes = filesUnder(root).map((path) => statSync(join(root, path)).size);
  // The old file keeps its 3 bytes, and the other file is empty: not one block was written.
  assert.deepEqual(sizes.sort(), [0, 3]);
});

test('nothing that is moved over or trashed is lost before its day is purged', async () => {
  const dayBefore = (days: number) =>
    new Date(Date.now() - days * 86_400_000).toISOString().slice(0, 10);
  const trashed = (days: number, name: string) => ({
    [`.orvel/trash/${dayBefore(days)}/${name}`]: '',
  });
  const outside = folderWith({ theirs: '' });
  const { root, grantId, textAt } = await grant({
    a: 'a',
    b: 'b',
    'dir/c': 'c',
    ...trashed(31, 'x/y/z'),
    ...trashed(31, 'w'),
    ...trashed(29, 'v'),
  });
  // The purge has to remove the link and leave its target, and it must also manage a name that is
  // not UTF-8, below.
  symlinkSync(outside, join(root, '.orvel/trash', dayBefore(31), 'x/out'));
  const latin1Path = Buffer.from(join(root, '.orvel/trash', dayBefore(31), 'x/caf\xe9'), 'latin1');
  writeFileSync(latin1Path, '');
  for (const [from, to, refusal] of [
    ['none', 'b', /no such file/],
    ['a', 'dir', /is a folder/],
    ['dir', 'dir/in/side', /into itself/],
  ] as const) {
    await assert.rejects(folders.move({ grantId, from, to }), refusal);
  }
  // Moving a file onto itself must leave it in place; handled like any replacement, it would be
  // put in the trash first.
  await folders.move({ grantId, from: 'a', to: 'a' });
  await folders.move({ grantId, from: 'a', to: 'b' });
  const { trashPath } = await folders.trash({ grantId, relPath: 'b' });
  assert.match(trashPath, /^\.orvel\/trash\/\d{4}-\d\d-\d\d\/\w+\/b$/);
  // The trashed file reads 'a', as it was moved over `b`. `dir` holds just `c`, so the refused
  // move into itself did not leave a folder `in` behind.
  assert.deepEqual(
    [textAt(trashPath), readdirSync(root), readdirSync(join(root, 'dir'))],
    ['a', ['.orvel', 'dir'], ['c']],
  );

  await assert.rejects(folders.purgeTrash({ grantId, olderThanDays: -1 }), /not be negative/);
  // Counts entries of a day and not files: `x` with all that is in it, and `w`.
  assert.deepEqual(await folders.purgeTrash({ grantId, olderThanDays: 30 }), { removed: 2 });
  // `v` is 29 days old, which is not older than 29, so it stays.
  assert.deepEqual(await folders.purgeTrash({ grantId, olderThanDays: 29 }), { removed: 0 });
  assert.deepEqual(
    filesUnder(join(root, '.orvel'))
      .map((kept) => textAt(`.orvel/${kept}`))
      .sort(),
    ['', 'a', 'b'],
  );
  assert.ok(existsSync(join(outside, 'theirs')));
});

test('a package hears of the changes and jobs of its own grant only', async (t) => {
  const packageId = newid();
  const [own, foreign] = [await grant({ kept: '', gone: '' }, { packageId }), await grant({})];
  const consumer = consumerAs(packageId);
  t.after(() => consumer.dispose());
  const heard: { [Name in keyof LocalFoldersEvents]: LocalFoldersEvents[Name][] } = {
    changed: [],
    jobProgress: [],
    jobFinished: [],
  };
  consumer.events.changed.subscribe((event) => heard.changed.push(event));
  consumer.events.jobProgress.subscribe((event) => heard.jobProgress.push(event));
  consumer.events.jobFinished.subscribe((event) => heard.jobFinished.push(event));
  const changes = () =>
    heard.changed.flatMap((event) =>
      event.changes.map(({ kind, relPath }) => `${kind} ${relPath}`),
    );
  // The watcher may not be listening yet, so the files are written again on each try. The foreign
  // one is written first, which gives its event every chance to be heard wrongly.
  await eventually(() => {
    for (const { root } of [foreign, own]) writeFileSync(join(root, 'kept'), newid());
    assert.ok(changes().includes('modified kept'));
  });
  await folders.trash({ grantId: own.grantId, relPath: 'gone' });
  writeFileSync(join(own.root, 'new~'), '');
  // Repeated writes are reported repeatedly, hence the set. Nothing is told of the reserved
  // folder, though the trashed file went there.
  await eventually(() =>
    assert.deepEqual([...new Set(changes())].sort(), [
      'created new~',
      'deleted gone',
      'modified kept',
    ]),
  );
  assert.ok(heard.changed.every(({ grantId }) => grantId === own.grantId));

  // This job ends before the package's own starts, so if its finish were passed on, the list below
  // would hold two.
  await indexed(foreign.grantId);
  const { jobId } = await folders.index({ grantId: own.grantId });
  await eventually(() => assert.deepEqual(heard.jobFinished, [{ jobId, status: 'done' }]));
  // The two files are `kept` and `new~`. The last counts are sent before the finish, so they have
  // been heard by now.
  assert.deepEqual(heard.jobProgress.at(-1), { jobId, done: 2, total: 2 });
});

test('assemblies beyond the limit wait without an open file, and go on as others end', async () => {
  const { root, grantId } = await grant({});
  // No folder has this block, so these assemblies hold their places until they are cancelled.
  const blocks = [{ hash: blockHashOf(Buffer.from('nowhere')), size: 7 }];
  const stalled: { jobId: string }[] = [];
  for (let number = 0; number < ASSEMBLIES_AT_ONCE + 5; number++) {
    stalled.push(await folders.assemble({ grantId, relPath: `${number}.bin`, blocks }));
  }
  // Needs no blocks and could end at once, so it is the limit alone that keeps it waiting.
  const empty = await folders.assemble({ grantId, relPath: 'empty', blocks: [] });
  const partialCount = () => readdirSync(join(root, '.orvel/partial')).length;
  await eventually(() => assert.equal(partialCount(), ASSEMBLIES_AT_ONCE));
  // Takes the last running job and the five waiting ones, six in all. Reversed, the waiting ones
  // go first, so the place that is freed at the end falls to `empty` and not to another that
  // stalls.
  for (const job of stalled.splice(ASSEMBLIES_AT_ONCE - 1).reverse()) await folders.cancelJob(job);
  assert.equal((await jobEnd(folders, empty)).status, 'done');
  // The cancelled job leaves its partial file for a later try, while that of `empty` has become
  // the file itself, so the count is unchanged.
  assert.equal(partialCount(), ASSEMBLIES_AT_ONCE);
  // Revoking cancels the assemblies that still stall, which would otherwise be running when the
  // device is closed.
  await folders.revokeGrant({ grantId });
});
