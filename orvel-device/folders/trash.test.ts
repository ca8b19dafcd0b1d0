/*
 * Checks that moving to the trash and replacing a file lose nothing, whether the step fails or
 * succeeds. One test puts the trash and the file on different disks, where neither a link nor a
 * rename can work. The other replaces a file on one disk and watches its place during the renames.
 */
import assert from 'node:assert/strict';
import {
  existsSync,
  readdirSync,
  readFileSync,
  realpathSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import promises from 'node:fs/promises';
import { syncBuiltinESMExports } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { scratchFolder } from '../../test/support/scratch';
import { OpenFolder } from './open-folder';
import { moveInto, moveToTrash } from './trash';

const otherDisk = ['/dev/shm', '/var/tmp'].find(
  (path) => existsSync(path) && statSync(path).dev !== statSync(tmpdir()).dev,
);

async function openOn(t: TestContext, disk: string) {
  const path = realpathSync(scratchFolder(disk));
  const folder = await OpenFolder.openRoot({ absolutePath: path });
  t.after(() => folder.close());
  return { folder, at: (relPath: string) => join(path, relPath) };
}

test('a file on a disk that is mounted in the folder stays as it is', {
  skip: !otherDisk,
}, async (t) => {
  const [here, there] = [await openOn(t, tmpdir()), await openOn(t, otherDisk!)];
  writeFileSync(here.at('part'), 'today');
  writeFileSync(there.at('thesis'), 'last week');
  const root = { absolutePath: here.at('') };
  // The link fails, and so does the fallback rename into the trash. That happens before the new
  // file is moved, so nothing needs undoing.
  const replacing = moveInto(root, [here.folder, 'part'], there.folder, 'thesis');
  await assert.rejects(replacing, /EXDEV/);
  await assert.rejects(moveToTrash(root, there.folder, 'thesis'), /EXDEV/);
  assert.deepEqual(readdirSync(there.at('')), ['thesis']);
  assert.equal(readFileSync(there.at('thesis'), 'utf8'), 'last week');
});

test('a file that another one replaces is never missing, and is kept in the trash', async (t) => {
  const { folder, at } = await openOn(t, tmpdir());
  writeFileSync(at('thesis'), 'last week');
  writeFileSync(at('part'), 'today');
  const { rename } = promises;
  const wasThere: boolean[] = [];
  t.mock.method(promises, 'rename', (from: string, to: string) => {
    // Looks just before the real rename runs, so a gap left by an earlier rename would be recorded
    // as false.
    wasThere.push(existsSync(at('thesis')));
    return rename(from, to);
  });
  syncBuiltinESMExports();
  await moveInto({ absolutePath: at('') }, [folder, 'part'], folder, 'thesis');
  t.mock.restoreAll();
  // Run again after the restore, or named imports would keep the mocked rename.
  syncBuiltinESMExports();
  assert.deepEqual([...new Set(wasThere)], [true]);
  assert.equal(readFileSync(at('thesis'), 'utf8'), 'today');
  const trash = readdirSync(at('.orvel'), { recursive: true, withFileTypes: true });
  // The listing also holds the day and id folders, which have no text to read.
  const trashed = trash.filter((entry) => entry.isFile());
  assert.deepEqual(
    trashed.map(({ parentPath, name }) => readFileSync(join(parentPath, name), 'utf8')),
    ['last week'],
  );
});
