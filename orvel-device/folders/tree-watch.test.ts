/*
 * Drives TreeWatch with real changes on disk and compares the lines it reports, such as `created
 * a/b`. Changes are gathered for a while before they are told, so the tests poll with `eventually`
 * instead of checking at once. Where the system's limits or a mounted disk matter, a test mocks
 * the call concerned or overruns the limit for real.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import fs, { linkSync, mkdirSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { eventually } from '../../test/support/eventually';
import { folderWith, makeUnreadable } from '../../test/support/folders';
import { OpenFolder } from './open-folder';
import { TreeWatch } from './tree-watch';

async function watchTree(
  t: TestContext,
  root: string,
  { isMountPoint = false, onError = (error: unknown): void => assert.fail(String(error)) } = {},
) {
  // The callback keeps pushing to this very array, so tests empty it with `length = 0`; a new
  // array would hear nothing.
  const heard: string[] = [];
  const watch = new TreeWatch(
    { absolutePath: root, isMountPoint },
    {
      onChanges: (changes) =>
        heard.push(...changes.map(({ kind, relPath }) => `${kind} ${relPath}`)),
      onError,
    },
  );
  t.after(() => watch.stop());
  // The first look is over here and its findings are not reported, so files that already stood in
  // the root give no lines.
  await watch.start();
  return heard;
}

test('a copied tree is heard of whole, and so is what happens in it later', async (t) => {
  const [source, root] = [folderWith(), folderWith()];
  const expected: string[] = [];
  for (let number = 0; number < 200; number++) {
    // The two remainders repeat after 140 numbers, so 0 and 140 share `copy/0/0` and some folders
    // hold two files.
    const folder = `copy/${number % 7}/${number % 20}`;
    mkdirSync(join(source, folder), { recursive: true });
    writeFileSync(join(source, folder, `${number}`), 'text');
    expected.push(`created ${folder}/${number}`);
  }
  const heard = await watchTree(t, root);
  execFileSync('cp', ['-r', join(source, 'copy'), root]);
  // Keeps the lines of files and drops those of the folders above them, such as `created copy/3`.
  const files = () => heard.filter((line) => /^\w+ copy\/\d+\/\d+\/\d+$/.test(line)).sort();
  await eventually(() => assert.deepEqual(files(), expected.sort()));

  heard.length = 0;
  // These changes lie in folders that appeared after the start, so hearing of them shows that
  // those got watches too. The text grows from 4 to 7 bytes, which alters the mark even if the
  // time did not.
  for (const line of expected) writeFileSync(join(root, line.replace('created ', '')), 'changed');
  await eventually(() =>
    assert.deepEqual(
      heard.sort(),
      expected.map((line) => line.replace('created', 'modified')),
    ),
  );
});

test('an entry that the disk cannot read hides no change of the others', async (t) => {
  const root = folderWith({ bad: '', good: '' });
  makeUnreadable(t, 'bad');
  const heard = await watchTree(t, root, { onError: () => {} });
  for (const name of ['bad', 'good']) writeFileSync(join(root, name), 'changed');
  await eventually(() => assert.deepEqual(heard, ['modified good']));
});

test('folders that are moved, deleted and put in each other’s place are followed', async (t) => {
  const root = folderWith({ 'old/in/a': '', 'swapped/kept': '' });
  const at = (path: string) => join(root, path);
  mkdirSync(at('.orvel'));
  // The second name and the link lead to what is moved below, yet neither may show up in a step's
  // lines.
  linkSync(at('old/in/a'), at('other name'));
  symlinkSync(at('old'), at('link'));
  const heard = await watchTree(t, root);

  // Only the heard lines are sorted, so the expected ones must be passed in sorted order.
  const step = async (change: () => void, ...expected: string[]) => {
    heard.length = 0;
    change();
    await eventually(() => assert.deepEqual([...heard].sort(), expected));
  };
  await step(
    () => renameSync(at('old'), at('new')),
    'created new',
    'created new/in',
    'created new/in/a',
    'deleted old',
    'deleted old/in',
    'deleted old/in/a',
  );
  // A watch still tied to the old path would report `old/in/b`.
  await step(() => writeFileSync(at('new/in/b'), ''), 'created new/in/b');
  // The folder is replaced before the watch can look. A folder's mark is just its kind, so
  // `swapped` itself gives no line; its remembered names are compared with the new content
  // instead. The write in the reserved folder must stay unheard.
  await step(
    () => {
      rmSync(at('swapped'), { recursive: true });
      mkdirSync(at('swapped'));
      writeFileSync(at('swapped/fresh'), '');
      writeFileSync(at('.orvel/ours'), '');
    },
    'created swapped/fresh',
    'deleted swapped/kept',
  );
  await step(() => writeFileSync(at('swapped/later'), ''), 'created swapped/later');
  await step(
    () => rmSync(at('new/in'), { recursive: true }),
    'deleted new/in',
    'deleted new/in/a',
    'deleted new/in/b',
  );
});

test('a host that was busy hears of more changes than the system keeps for it', async (t) => {
  const [busy, quiet] = [folderWith(), folderWith()];
  const heard = [await watchTree(t, busy), await watchTree(t, quiet)];
  const names = Array.from({ length: 10_000 }, (_, number) => `${number}`);
  // The loop never yields, so about 20,000 events pile up against a queue of 16,384 and the quiet
  // folder's event may be dropped. Reaching EVENTS_IN_DOUBT makes every running watch read its
  // folders again, which finds `late`.
  for (const name of names) writeFileSync(join(busy, name), 'text'); // two events for each
  writeFileSync(join(quiet, 'late'), '');
  await eventually(() =>
    assert.deepEqual(heard, [names.map((name) => `created ${name}`).sort(), ['created late']]),
  );
});

test('a granted folder is watched again once it is back', async (t) => {
  const root = folderWith({ kept: '', old: '' });
  const taken = `${root}-taken`;
  renameSync(root, taken);
  // Starting on a missing root does not fail. That empty first look counts as seen, so the files
  // found later are told as created.
  const heard = await watchTree(t, root);
  renameSync(taken, root);
  await eventually(() => assert.deepEqual(heard, ['created kept', 'created old']));

  heard.length = 0;
  renameSync(root, taken);
  rmSync(join(taken, 'old'));
  renameSync(taken, root);
  // The marks outlive the absence, so `kept` is not told anew.
  await eventually(() => assert.deepEqual(heard, ['deleted old']));
  writeFileSync(join(root, 'new'), '');
  await eventually(() => assert.deepEqual(heard, ['deleted old', 'created new']));
});

test('the empty place of a disk that was taken out says nothing of its files', async (t) => {
  const disk = folderWith({ kept: '', old: '' });
  const place = `${disk}-place`;
  renameSync(disk, place);
  let isOut = false;
  let looksAtEmptyPlace = 0;
  // Stands in for the system's answer, and counts the checks made while the disk is out.
  t.mock.method(OpenFolder.prototype, 'isMountPoint', async () => {
    if (isOut) looksAtEmptyPlace++;
    return !isOut;
  });
  const heard = await watchTree(t, place, { isMountPoint: true });

  isOut = true;
  renameSync(place, disk);
  mkdirSync(place);
  // A second check gives a false `deleted kept` the time to be heard before the disk returns.
  await eventually(() => assert.ok(looksAtEmptyPlace > 1));
  rmSync(place, { recursive: true });
  rmSync(join(disk, 'old'));
  renameSync(disk, place);
  isOut = false;
  await eventually(() => assert.deepEqual(heard, ['deleted old']));
});

test('folders that the system has no watch left for are looked at now and then', async (t) => {
  const root = folderWith({ 'a/in/old': '', 'b/old': '' });
  const { setTimeout: wait } = globalThis;
  // Shortens the five-minute wait for unwatched folders to 10 ms; the gathering time and the
  // root's retry stay as they are.
  t.mock.method(globalThis, 'setTimeout', (then: () => void, ms: number) =>
    wait(then, ms > 60_000 ? 10 : ms),
  );
  const { watch } = fs;
  // The root is watched first and takes the one watch, so `a`, `a/in` and `b` go without. The
  // retry notes `a` and `b`, and reaches `a/in` through `a`.
  let watchesLeft = 1;
  t.mock.method(fs, 'watch', (...args: Parameters<typeof watch>) => {
    if (watchesLeft-- <= 0) throw Object.assign(new Error('no watch left'), { code: 'ENOSPC' });
    return watch(...args);
  });
  syncBuiltinESMExports();
  t.after(() => {
    t.mock.restoreAll();
    syncBuiltinESMExports();
  });
  const heard = await watchTree(t, root, { onError: () => {} });
  for (const path of ['a/in/new', 'b/new']) writeFileSync(join(root, path), '');
  await eventually(() =>
    assert.deepEqual([...heard].sort(), ['created a/in/new', 'created b/new']),
  );
});
