// Each trashed entry lies at `.orvel/trash/<day>/<id>/<its old path>`: the id keeps two of one path
// apart, and the path tells where it came from.
import { rename, rmdir, unlink } from 'node:fs/promises';
import { LOCAL_FOLDERS_RESERVED_DIR } from '../../sdk/contracts/system/local-folders';
import { newid } from '../../sdk/util/ids';
import { inFolder, type OpenFolder } from './open-folder';
import { isMissing } from './relative-path';

const TRASH_NAMES = [LOCAL_FOLDERS_RESERVED_DIR, 'trash'];
const DAY_MS = 86_400_000;
const DAY_NAME = /^\d{4}-\d{2}-\d{2}$/;

/** Answers its path in the trash. */
export function moveToTrash(root: string, folder: OpenFolder, name: string): Promise<string> {
  return inTrashPlace(root, folder, async (place) => {
    await rename(folder.pathOf(name), place.pathOf(name));
    return place.relPathOf(name);
  });
}

/** Renames the entry at `sourcePath` into a folder. A file that stands there goes to the trash. */
export async function renameInto(
  root: string,
  sourcePath: string,
  folder: OpenFolder,
  name: string,
): Promise<void> {
  const standing = await folder.stat(name);
  if (!standing) return rename(sourcePath, folder.pathOf(name));
  if (standing.isDirectory()) throw new Error(`"${folder.relPathOf(name)}": it is a folder`);
  await inTrashPlace(root, folder, async (place) => {
    await rename(folder.pathOf(name), place.pathOf(name));
    try {
      await rename(sourcePath, folder.pathOf(name));
    } catch (error) {
      await rename(place.pathOf(name), folder.pathOf(name));
      throw error;
    }
  });
}

/** Deletes what was trashed strictly before that day (in UTC), and answers how many entries. */
export async function purgeTrash(root: string, olderThanDays: number): Promise<number> {
  const firstKeptDay = dayOf(Math.max(0, Date.now() - olderThanDays * DAY_MS));
  let removed = 0;
  const purge = async (trash: OpenFolder) => {
    for (const day of await trash.names()) {
      if (DAY_NAME.test(day) && day < firstKeptDay) removed += await remove(trash, day);
    }
  };
  try {
    await inFolder(root, TRASH_NAMES, purge, { exact: true });
  } catch (error) {
    if (!isMissing(error)) throw error;
  }
  return removed;
}

function inTrashPlace<Result>(
  root: string,
  origin: OpenFolder,
  use: (place: OpenFolder) => Promise<Result>,
): Promise<Result> {
  const originNames = origin.relPath ? origin.relPath.split('/') : [];
  const names = [...TRASH_NAMES, dayOf(Date.now()), newid(), ...originNames];
  return inFolder(root, names, use, { create: true, exact: true });
}

/** Folder by open folder: a recursive delete by path would follow a link made under it. */
async function remove(parent: OpenFolder, name: string): Promise<number> {
  if (!(await parent.stat(name))?.isDirectory()) {
    await unlink(parent.pathOf(name));
    return 1;
  }
  const folder = await parent.enter(name, { exact: true });
  let entryCount = 0;
  try {
    for (const child of await folder.names()) {
      await remove(folder, child);
      entryCount++;
    }
  } finally {
    await folder.close();
  }
  await rmdir(parent.pathOf(name));
  return entryCount;
}

function dayOf(timeMs: number): string {
  return new Date(timeMs).toISOString().slice(0, 10);
}
