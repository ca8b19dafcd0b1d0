/*
 * Runs relocate and moveInto on real folders, checking the result by plain paths. Cross-disk cases
 * need two real devices, since relocate starts copying once rename fails with EXDEV. The second
 * test stays on one disk and wraps rename to look at the folder between the steps of a
 * replacement.
 */
import assert from 'node:assert/strict';
import {
  appendFileSync,
  chmodSync,
  existsSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  realpathSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import promises from 'node:fs/promises';
import { syncBuiltinESMExports } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { scratchFolder } from '../../test/support/scratch';
import { OpenFolder } from './open-folder';
import { relocate } from './relocation';
import { moveInto } from './trash';

/**
 * Stays undefined where both candidates are absent or share the temporary folder's device, and
 * then the cross-disk test is skipped.
 */
const otherDisk = ['/dev/shm', '/var/tmp'].find(
  (path) => existsSync(path) && statSync(path).dev !== statSync(tmpdir()).dev,
);

async function openOn(t: TestContext, disk: string) {
  const path = realpathSync(scratchFolder(disk));
  const folder = await OpenFolder.openRoot({ absolutePath: path });
  t.after(() => folder.close());
  return { folder, at: (relPath: string) => join(path, relPath) };
}

test('a folder moves whole to another disk, or not at all', { skip: !otherDisk }, async (t) => {
  const [here, there] = [await openOn(t, tmpdir()), await openOn(t, otherDisk!)];
  const time = new Date('2026-01-02T03:04:05.678Z');
  mkdirSync(here.at('docs/in'), { recursive: true });
  writeFileSync(here.at('docs/in/run'), 'text', { mode: 0o750 });
  symlinkSync('in/run', here.at('docs/link'));
  // Set after the write, which would otherwise stamp the file with the current time.
  utimesSync(here.at('docs/in/run'), time, time);
  chmodSync(here.at('docs/in'), 0o700);

  // The copy is built as `<id>.part` and then renamed, so finding just `moved` there also shows
  // that no draft was left.
  await relocate([here.folder, 'docs'], [there.folder, 'moved']);
  assert.deepEqual([existsSync(here.at('docs')), readdirSync(there.at(''))], [false, ['moved']]);
  assert.equal(readFileSync(there.at('moved/in/run'), 'utf8'), 'text');
  assert.equal(readlinkSync(there.at('moved/link')), 'in/run');
  const { mode, mtimeMs } = lstatSync(there.at('moved/in/run'));
  // nsToSeconds adds half a microsecond, so the time read back may lie a fraction above .678 s;
  // rounding to milliseconds drops it.
  assert.deepEqual([mode & 0o777, Math.round(mtimeMs)], [0o750, time.getTime()]);
  assert.equal(lstatSync(there.at('moved/in')).mode & 0o777, 0o700);

  // The size keeps the copy going long enough for appends to land between the stamp taken before
  // it and the one taken after.
  writeFileSync(here.at('growing'), Buffer.alloc(32_000_000));
  const growth = setInterval(() => appendFileSync(here.at('growing'), 'more'));
  const moving = relocate([here.folder, 'growing'], [there.folder, 'growing']);
  await assert
    .rejects(moving, /it changed while it was copied$/)
    .finally(() => clearInterval(growth));

  writeFileSync(here.at('file'), 'kept');
  mkdirSync(there.at('folder'));
  // The file is copied whole first; the draft's last rename then hits a folder. The source must
  // survive that, and the draft must go.
  await assert.rejects(relocate([here.folder, 'file'], [there.folder, 'folder']), /EISDIR/);
  assert.equal(readFileSync(here.at('file'), 'utf8'), 'kept');
  assert.deepEqual(readdirSync(there.at('')).sort(), ['folder', 'moved']);
});

test('a file that another one replaces is never missing, and is kept in the trash', async (t) => {
  const { folder, at } = await openOn(t, tmpdir());
  writeFileSync(at('thesis'), 'last week');
  writeFileSync(at('part'), 'today');
  const { rename } = promises;
  const wasThere: boolean[] = [];
  t.mock.method(promises, 'rename', (from: string, to: string) => {
    wasThere.push(existsSync(at('thesis')));
    return rename(from, to);
  });
  // Named imports of a built-in module see the mocked rename only after this call.
  syncBuiltinESMExports();
  await moveInto({ absolutePath: at('') }, [folder, 'part'], folder, 'thesis');
  t.mock.restoreAll();
  syncBuiltinESMExports();
  // The look comes before each rename. Moving the old file away first would record true, then
  // false; linking it into the trash leaves a single true.
  assert.deepEqual([...new Set(wasThere)], [true]);
  assert.equal(readFileSync(at('thesis'), 'utf8'), 'today');
  const trash = readdirSync(at('.orvel'), { recursive: true, withFileTypes: true });
  const trashed = trash.filter((entry) => entry.isFile());
  assert.deepEqual(
    trashed.map(({ parentPath, name }) => readFileSync(join(parentPath, name), 'utf8')),
    ['last week'],
  );
});
