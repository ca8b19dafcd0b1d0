// Each trashed entry lies at `.orvel/trash/<day>/<id>/<its old path>`: the id keeps two of one path
// apart, and the path tells where it came from.
import { isUtf8 } from 'node:buffer';
import { link, readdir, rename, rmdir, unlink } from 'node:fs/promises';
import { LOCAL_FOLDERS_RESERVED_DIR } from '../../sdk/contracts/system/local-folders';
import { newid } from '../../sdk/util/ids';
import { type GrantedRoot, inFolder, type OpenFolder } from './open-folder';
import { isMissing } from './relative-path';

/** An entry of an open folder. */
export type Place = readonly [folder: OpenFolder, name: string];

const TRASH_NAMES = [LOCAL_FOLDERS_RESERVED_DIR, 'trash'];
const DAY_MS = 86_400_000;
const DAY_NAME = /^\d{4}-\d{2}-\d{2}$/;

/** Renames an entry, which fails from one disk to another. */
export function relocate(from: Place, to: Place): Promise<void> {
  return rename(pathOf(from), pathOf(to));
}

/** Answers its path in the trash. */
export function moveToTrash(root: GrantedRoot, folder: OpenFolder, name: string): Promise<string> {
  return inTrashPlace(root, folder, async (place) => {
    await relocate([folder, name], [place, name]);
    return place.relPathOf(name);
  });
}

/** Moves the entry into a folder. A file that stands there goes to the trash. */
export async function moveInto(
  root: GrantedRoot,
  source: Place,
  folder: OpenFolder,
  name: string,
): Promise<void> {
  const standing = await folder.stat(name);
  if (!standing) return relocate(source, [folder, name]);
  if (standing.isDirectory()) throw new Error(`"${folder.relPathOf(name)}": it is a folder`);
  await inTrashPlace(root, folder, async (place) => {
    // The old file gets a second name in the trash, so that its place is never empty: an app that mirrors the folder
    // could take that for a deletion after a kill. Not every disk has such names.
    const [path, trashPath] = [folder.pathOf(name), place.pathOf(name)];
    const isLinked = await link(path, trashPath).then(
      () => true,
      () => false,
    );
    if (!isLinked) await relocate([folder, name], [place, name]);
    try {
      await relocate(source, [folder, name]);
    } catch (error) {
      await relocate([place, name], [folder, name]);
      if (isLinked) await unlink(trashPath).catch(() => {}); // both names stay where they are of one file
      throw error;
    }
  });
}

/** Deletes what was trashed strictly before that day (in UTC), and answers how many entries. */
export async function purgeTrash(root: GrantedRoot, olderThanDays: number): Promise<number> {
  const firstKeptDay = dayOf(Math.max(0, Date.now() - olderThanDays * DAY_MS));
  let removed = 0;
  const failures: unknown[] = [];
  const purge = async (trash: OpenFolder) => {
    for (const day of await trash.names()) {
      if (!DAY_NAME.test(day) || day >= firstKeptDay) continue;
      try {
        removed += await removeEntry([trash, day]);
      } catch (error) {
        failures.push(error); // the other days go all the same
      }
    }
  };
  try {
    await inFolder(root, TRASH_NAMES, purge, { exact: true });
  } catch (error) {
    if (!isMissing(error)) throw error;
  }
  if (failures.length > 0) throw failures[0];
  return removed;
}

function inTrashPlace<Result>(
  root: GrantedRoot,
  origin: OpenFolder,
  use: (place: OpenFolder) => Promise<Result>,
): Promise<Result> {
  const originNames = origin.relPath ? origin.relPath.split('/') : [];
  const names = [...TRASH_NAMES, dayOf(Date.now()), newid(), ...originNames];
  return inFolder(root, names, use, { create: true, exact: true });
}

/** Answers how many entries a folder held, or 1. Goes by open folders: a delete by path would follow a new link. */
async function removeEntry(place: Place): Promise<number> {
  const [parent, name] = place;
  if (!(await parent.stat(name))?.isDirectory()) {
    await unlink(pathOf(place));
    return 1;
  }
  const folder = await parent.enter(name, { exact: true });
  try {
    await makeNamesReadable(folder);
    const names = await folder.names();
    for (const child of names) await removeEntry([folder, child]);
    await rmdir(pathOf(place));
    return names.length;
  } finally {
    await folder.close();
  }
}

/** No call takes a name that is not UTF-8, so one such file would keep a folder from ever going. */
async function makeNamesReadable(folder: OpenFolder): Promise<void> {
  for (const name of await readdir(folder.pathOf('.'), { encoding: 'buffer' })) {
    if (isUtf8(name)) continue;
    await rename(Buffer.concat([Buffer.from(folder.pathOf('')), name]), folder.pathOf(newid()));
  }
}

function pathOf([folder, name]: Place): string {
  return folder.pathOf(name);
}

function dayOf(timeMs: number): string {
  return new Date(timeMs).toISOString().slice(0, 10);
}
