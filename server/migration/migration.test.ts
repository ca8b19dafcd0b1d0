/*
 * Runs the folder migrations on real files in a scratch home and compares the trees that result.
 * Kills and foreign disks are simulated by wrapping the `fs` functions that change the disk, so
 * that a test can throw ahead of a chosen operation. `homeWith` prepares the folders before the
 * wrappers go in, and the wrappers come off before the result is checked.
 */
import assert from 'node:assert/strict';
import fs, { existsSync, readdirSync, readFileSync } from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { join, relative } from 'node:path';
import { type TestContext, test } from 'node:test';
import { installFakeDesktop } from '../../test/support/fake-desktop';
import { writeFiles } from '../../test/support/package-folder';
import { enterScratchHome } from '../../test/support/scratch';
import { assertDataArrived, cleanupOldDataDir, getOldDataDirInfo } from './data-folder';
import { migrateOrvelDirs } from './migrate-folders';

const SENTINEL = 'orvel/data/.migrated-from-userdata';
/**
 * Together with `NEW_DATA` this covers the cases of a merge: `a` exists on both sides but has a
 * log only in the new folder, `b` is only old, and `c` is only new. The new log must not end up
 * beside the old `a`.
 */
const OLD_DATA = {
  'app/orvel-data/dbs/a.sqlite': 'old a',
  'app/orvel-data/dbs/b.sqlite': 'old b',
  'app/orvel-data/dbs/b.sqlite-wal': 'old log',
};
const NEW_DATA = {
  'orvel/data/dbs/a.sqlite': 'new a',
  'orvel/data/dbs/a.sqlite-wal': 'new log',
  'orvel/data/dbs/c.sqlite': 'new c',
};

function homeWith(t: TestContext, files: Record<string, string>) {
  const home = enterScratchHome();
  installFakeDesktop().app.paths.userData = join(home, 'app');
  writeFiles(home, files);
  t.mock.method(console, 'log', () => {});
  const warnings = t.mock.method(console, 'warn', () => {}).mock;
  /** Every file's text by its path, without the times in the names. */
  const tree = (folder = ''): Record<string, string> =>
    Object.fromEntries(
      readdirSync(join(home, folder), { recursive: true, withFileTypes: true })
        .filter((entry) => entry.isFile())
        .map(({ parentPath, name }) => join(parentPath, name))
        .map((path) => [
          relative(home, path).replace(/stale-.*Z/, 'stale'),
          readFileSync(path, 'utf8'),
        ]),
    );
  return { home, tree, warnings };
}

/** Runs `before` ahead of each operation that changes the disk, until the answer is called. */
function interceptChanges(
  t: TestContext,
  before: (name: string, path: string) => void,
): () => void {
  const mocks = (['renameSync', 'cpSync', 'rmSync', 'writeFileSync'] as const).map((name) => {
    // Taken before the mock replaces it; otherwise the wrapper would call itself.
    const real = fs[name];
    return t.mock.method(fs, name, (...args: [string, never, never]) => {
      // The first argument is the source for a rename or copy, and the path itself for a removal
      // or write. A throw here keeps the real operation from running.
      before(name, args[0]);
      return real(...args);
    });
  });
  // The migration code imports these functions by name. Such bindings follow a change to the `fs`
  // object only after this call, which is why restoring needs it too.
  syncBuiltinESMExports();
  return () => {
    for (const { mock } of mocks) mock.restore();
    syncBuiltinESMExports();
  };
}

for (const crossesDevices of [false, true]) {
  test(`old folders are moved without overwriting anything${crossesDevices ? ', also from another disk' : ''}`, (t) => {
    // `packages` stands in both `.orvel` and `orvel`, so the old one stays whole, although its
    // file `kept` has no counterpart.
    const { home, tree, warnings } = homeWith(t, {
      '.orvel/cli-auth.json': 'auth',
      '.orvel/notes/a': 'note',
      '.orvel/packages/kept': 'left behind',
      'orvel/packages/one/file': 'new one',
      'orvel-packages/one/file': 'old one',
      'orvel-packages/two/file': 'two',
    });
    const restore = interceptChanges(t, (name, path) => {
      // Matches only renames out of the old folders. The fallback's last rename, from a
      // `.migrating` name to the final one, happens inside the workspace and must succeed.
      const isOld = /\/(\.orvel|orvel-packages)\//.test(path);
      if (crossesDevices && name === 'renameSync' && isOld)
        throw Object.assign(new Error(), { code: 'EXDEV' });
    });
    migrateOrvelDirs();
    restore();
    assert.deepEqual(tree(), {
      '.orvel/packages/kept': 'left behind',
      'orvel/cli/cli-auth.json': 'auth',
      'orvel/notes/a': 'note',
      'orvel/packages/one/file': 'new one',
      'orvel/packages/two/file': 'two',
      'orvel-packages/one/file': 'old one',
    });
    // Only `.orvel` warns: the leftover in `orvel-packages` is expected by `moveOrMergeDir`, which
    // swallows the failed removal.
    assert.deepEqual(
      warnings.calls.map((call) => call.arguments[0]),
      [`[Migration] Failed to migrate ${join(home, '.orvel')}:`],
    );
  });
}

test('the data is copied once; what stands in its way is set aside, a database with its log', async (t) => {
  // The large profile lies outside `orvel-data`, so it must neither count in the size nor be
  // deleted by the clean-up.
  const { home, tree } = homeWith(t, {
    ...OLD_DATA,
    ...NEW_DATA,
    'app/window/profile': 'x'.repeat(3e6),
  });
  await assert.rejects(cleanupOldDataDir(), /has not been copied/);
  migrateOrvelDirs();
  // Written after the copy, so it shows that the second run stops at the sentinel: the file does
  // not arrive. Its 1.5 MB and the few bytes of the databases round to the 2 MB expected below.
  writeFiles(home, { 'app/orvel-data/late': 'x'.repeat(1.5 * 1024 ** 2) });
  migrateOrvelDirs();
  const { [SENTINEL]: sentinel, ...files } = tree('orvel');
  assert.match(sentinel!, /^Migrated from .*orvel-data at \d{4}-.*Z\n$/);
  // The mark goes between the database's name and `-wal`, so the log set aside still belongs, by
  // its name, to the database set aside.
  assert.deepEqual(files, {
    'orvel/data/dbs/a.sqlite': 'old a',
    'orvel/data/dbs/a.sqlite.stale': 'new a',
    'orvel/data/dbs/a.sqlite.stale-wal': 'new log',
    'orvel/data/dbs/b.sqlite': 'old b',
    'orvel/data/dbs/b.sqlite-wal': 'old log',
    'orvel/data/dbs/c.sqlite': 'new c',
  });

  assert.deepEqual(await getOldDataDirInfo(), { path: join(home, 'app/orvel-data'), sizeMB: 2 });
  await cleanupOldDataDir();
  // The second call finds no folder and returns quietly.
  await cleanupOldDataDir();
  assert.deepEqual(
    [await getOldDataDirInfo(), Object.keys(tree('app'))],
    [null, ['app/window/profile']],
  );
});

test('ended before any step, the copy is finished by the next start and nothing is lost', (t) => {
  // Each round starts from a new home and lets one more disk operation through than the round
  // before: none, then one, then two. The loop ends with the first round that gets as far as the
  // sentinel.
  for (let lastStep = 0, isDone = false; !isDone; lastStep++) {
    const { home, tree } = homeWith(t, { ...OLD_DATA, ...NEW_DATA });
    let step = 0;
    // As after a kill, nothing more reaches the disk: no clean-up either.
    const restore = interceptChanges(t, () => assert.ok(step++ < lastStep));
    migrateOrvelDirs();
    restore();
    isDone = existsSync(join(home, SENTINEL));
    // The sentinel and the recorded failure must agree: either the data is complete or nothing may
    // boot.
    if (isDone) assertDataArrived();
    else assert.throws(assertDataArrived, /cannot start before your data is copied/);
    // The names set aside carry the time. A later clock keeps the second start from renaming onto
    // what the first one has set aside.
    t.mock.timers.enable({ apis: ['Date'], now: Date.now() + 1000 });
    migrateOrvelDirs();
    t.mock.timers.reset();

    const folder = join(home, 'orvel/data/dbs');
    const names = readdirSync(folder);
    const textOf = (name: string) => readFileSync(join(folder, name), 'utf8');
    assert.deepEqual(names.filter((name) => !name.includes('stale')).map(textOf), [
      'old a',
      'old b',
      'old log',
      'new c',
    ]);
    // The name does not matter here, only that each text of the new folder survives somewhere, be
    // it in place or set aside.
    for (const text of Object.values(NEW_DATA))
      assert.ok(names.map(textOf).includes(text), `${text} at step ${lastStep}`);
    // The old folder is unchanged, and no `data.migrating` draft is left beside `data`.
    assert.deepEqual([tree('app'), readdirSync(join(home, 'orvel'))], [OLD_DATA, ['data']]);
  }
});

test('the data also arrives in a folder that lies on another disk', (t) => {
  const { tree } = homeWith(t, { ...OLD_DATA, ...NEW_DATA });
  const restore = interceptChanges(t, (name, path) => {
    // Fails only the renames that take files out of the draft, so each of them has to fall back to
    // a copy.
    if (name === 'renameSync' && path.includes('data.migrating/'))
      throw Object.assign(new Error(), { code: 'EXDEV' });
  });
  migrateOrvelDirs();
  restore();
  const files = tree('orvel');
  assert.deepEqual([files['orvel/data/dbs/a.sqlite'], SENTINEL in files], ['old a', true]);
});

test('a further instance leaves the data to the first one', (t) => {
  const { home } = homeWith(t, OLD_DATA);
  process.env.DB_NAME = 'second';
  // The variable belongs to the whole process and would switch off the copy in later tests.
  t.after(() => delete process.env.DB_NAME);
  migrateOrvelDirs();
  assert.equal(existsSync(join(home, SENTINEL)), false);
});
