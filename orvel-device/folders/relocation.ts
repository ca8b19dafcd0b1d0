import { isUtf8 } from 'node:buffer';
import { type BigIntStats, constants } from 'node:fs';
import {
  access,
  chmod,
  open,
  readdir,
  readlink,
  rename,
  rmdir,
  symlink,
  unlink,
  utimes,
  writeFile,
} from 'node:fs/promises';
import { newid } from '../../sdk/util/ids';
import { type FileStamp, isSameStamp, type OpenFolder, stampOf } from './open-folder';
import { systemCodeOf } from './relative-path';

export type Place = readonly [folder: OpenFolder, name: string];

/** What was copied, by its path in the grant. Whatever came or changed since then is not removed. */
type Copied = Map<string, FileStamp>;

const PERMISSION_BITS = 0o777;
const NEW_FILE = constants.O_WRONLY | constants.O_CREAT | constants.O_EXCL | constants.O_NOFOLLOW;

/** Renames an entry. To another disk it is copied first, and removed once the copy is whole there. */
export async function relocate(from: Place, to: Place): Promise<void> {
  try {
    return await rename(pathOf(from), pathOf(to));
  } catch (error) {
    if (systemCodeOf(error) !== 'EXDEV') throw error;
  }
  const [[source], [target]] = [from, to];
  await access(pathOf([source, '.']), constants.W_OK); // or the copy would come to stand beside it
  const draft: Place = [target, `${newid()}.part`];
  const copied: Copied = new Map();
  try {
    await copyEntry(from, draft, copied);
    await rename(pathOf(draft), pathOf(to));
  } catch (error) {
    await removeEntry(draft).catch(() => {}); // the first failure is the one to tell
    throw error;
  }
  await target.sync();
  await removeEntry(from, copied);
}

/** Answers how many entries a folder held, or 1. Goes by open folders: a delete by path would follow a new link. */
export async function removeEntry(place: Place, copied?: Copied): Promise<number> {
  const [parent, name] = place;
  const stats = await parent.stat(name);
  if (!stats?.isDirectory()) {
    const known = copied?.get(parent.relPathOf(name));
    if (copied && !(stats && known && isSameStamp(known, stampOf(stats)))) return 0;
    await unlink(pathOf(place));
    return 1;
  }
  let entryCount = 0;
  await inChild(place, async (folder) => {
    if (!copied) await makeNamesReadable(folder);
    for (const child of await folder.names()) {
      await removeEntry([folder, child], copied);
      entryCount++;
    }
  });
  await rmdir(pathOf(place)).catch((error) => {
    if (!copied || systemCodeOf(error) !== 'ENOTEMPTY') throw error;
  });
  return entryCount;
}

/** No call takes a name that is not UTF-8, so one such file would keep a folder from ever going. */
async function makeNamesReadable(folder: OpenFolder): Promise<void> {
  for (const name of await readdir(folder.pathOf('.'), { encoding: 'buffer' })) {
    if (isUtf8(name)) continue;
    await rename(Buffer.concat([Buffer.from(folder.pathOf('')), name]), folder.pathOf(newid()));
  }
}

async function copyEntry(from: Place, to: Place, copied: Copied): Promise<void> {
  const [folder, name] = from;
  const relPath = folder.relPathOf(name);
  const stats = await folder.stat(name);
  if (stats?.isSymbolicLink()) await symlink(await readlink(pathOf(from)), pathOf(to));
  else if (stats?.isFile()) await copyFile(from, to, stats);
  else if (stats?.isDirectory()) await copyFolder(from, to, stats, copied);
  else throw new Error(`"${relPath}": it cannot be copied to another disk`);
  copied.set(relPath, stampOf(stats));
}

async function copyFile(from: Place, to: Place, stats: BigIntStats): Promise<void> {
  const [folder, name] = from;
  const { handle } = await folder.openFile(name);
  const copy = await open(pathOf(to), NEW_FILE, 0o600);
  try {
    await writeFile(copy, handle.createReadStream()); // also closes the source
    const statsAfter = await folder.stat(name);
    if (!statsAfter || !isSameStamp(stampOf(stats), stampOf(statsAfter))) {
      throw new Error(`"${folder.relPathOf(name)}": it changed while it was copied`);
    }
    await keepAttributes(to, stats);
    await copy.sync();
  } finally {
    await copy.close();
  }
}

async function copyFolder(from: Place, to: Place, stats: BigIntStats, copied: Copied) {
  const [target, newName] = to;
  const [parent, name] = from;
  if ((await parent.stat('.'))?.dev !== stats.dev) {
    throw new Error(`"${parent.relPathOf(name)}": another disk is mounted there`);
  }
  const copy = await target.enter(newName, { create: true, exact: true });
  try {
    await inChild(from, async (folder) => {
      for (const name of await folder.names()) {
        await copyEntry([folder, name], [copy, name], copied);
      }
    });
    await copy.sync();
  } finally {
    await copy.close();
  }
  await keepAttributes(to, stats);
}

async function keepAttributes(place: Place, { mode, atimeNs, mtimeNs }: BigIntStats) {
  await chmod(pathOf(place), Number(mode) & PERMISSION_BITS);
  await utimes(pathOf(place), nsToSeconds(atimeNs), nsToSeconds(mtimeNs));
}

/** The system cuts a time to whole microseconds; half of one keeps it from falling short. */
function nsToSeconds(timeNs: bigint): number {
  return (Number(timeNs / 1000n) + 0.5) / 1e6;
}

async function inChild([parent, name]: Place, use: (folder: OpenFolder) => Promise<void>) {
  const folder = await parent.enter(name, { exact: true });
  await use(folder).finally(() => folder.close());
}

function pathOf([folder, name]: Place): string {
  return folder.pathOf(name);
}
