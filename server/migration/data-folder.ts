// Earlier versions kept their data in the desktop's per-user folder. It is copied, never moved, and
// stays as a backup until the user deletes it in the settings.
import {
  closeSync,
  existsSync,
  fsyncSync,
  lstatSync,
  mkdirSync,
  openSync,
  readdirSync,
  realpathSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { readdir, rm, stat } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { errorMessage } from '../../sdk/util/errors';
import { getUserHomeDirectory } from '../base/host-paths';
import { MachineFault } from '../base/machine-faults';
import { getDesktop } from '../desktop/current';
import { tryInstanceLock } from '../desktop/system/instance-lock';
import { copyAfresh, hasEntry, logMigration, renameOrCopy } from './move-folders';

const STALE = '.stale-';
const SENTINEL = '.migrated-from-userdata';
/** A database beside the log of another is a corrupt one. */
const DATABASE_SUFFIXES = ['', '-wal', '-shm', '-journal'];
const COMPANION_SUFFIX = /-(wal|shm|journal)$/;

const oldDataDir = () => join(getDesktop().app.paths.userData, 'orvel-data');
const newDataDir = () => join(getUserHomeDirectory(), 'orvel', 'data');
const isMigrated = () => existsSync(join(newDataDir(), SENTINEL));

let failure: MachineFault | undefined;

/** Ended at any step, it starts over at the next start: only the sentinel says that it is done. */
export function migrateDataDir(): void {
  const [source, target] = [oldDataDir(), newDataDir()];
  failure = undefined;
  try {
    if (!existsSync(source) || isSameFolder(source, target) || isMigrated()) return;
    whileNoOtherRuns(() => copyIn(source, target));
  } catch (error) {
    console.warn(`[Migration] Failed to copy app data from ${source}:`, error);
    failure = new MachineFault(
      `Orvel cannot start before your data is copied from ${source} to ${target}, which needs as much room again (${errorMessage(error)}). To begin without it, move the first folder away.`,
    );
  }
}

/**
 * After a failed copy nothing may boot: the account would look empty, and whatever is made in it would be set aside by
 * the copy that succeeds.
 */
export function assertDataArrived(): void {
  if (failure) throw failure;
}

export async function getOldDataDirInfo(): Promise<{ path: string; sizeMB: number } | null> {
  const path = oldDataDir();
  if (!existsSync(path)) return null;
  let bytes = 0;
  for (const entry of await readdir(path, { recursive: true, withFileTypes: true })) {
    if (entry.isDirectory()) continue;
    bytes += await stat(join(entry.parentPath, entry.name)).then(
      ({ size }) => size,
      () => 0,
    );
  }
  return { path, sizeMB: Math.round(bytes / 1024 ** 2) };
}

export async function cleanupOldDataDir(): Promise<void> {
  const path = oldDataDir();
  if (!existsSync(path)) return;
  if (!isMigrated() || isSameFolder(path, newDataDir())) {
    throw new Error(
      `${path} has not been copied to ${newDataDir()} yet, so it may hold the only copy of your data.`,
    );
  }
  await rm(path, { recursive: true, force: true });
  logMigration(`Cleaned up old data directory: ${path}`);
}

/** The primary process holds the lock already. A further one must not replace files under it. */
function whileNoOtherRuns(work: () => void): void {
  const lock = process.env.DB_NAME
    ? tryInstanceLock(getDesktop().app.paths.userData)
    : { release() {} };
  if (!lock) return;
  try {
    work();
  } finally {
    lock.release();
  }
}

/** The application never starts on half a copy: it is made beside the data folder, then moved in. */
function copyIn(source: string, target: string): void {
  logMigration(`Copying app data: ${source} → ${target}`);
  mkdirSync(target, { recursive: true });
  const draft = `${realpathSync(target)}.migrating`;
  const time = new Date().toISOString();
  try {
    copyAfresh(realpathSync(source), draft);
    rmSync(join(draft, SENTINEL), { force: true });
    flushFiles(draft);
    moveIn(draft, target, STALE + time.replaceAll(':', '-'));
  } finally {
    rmSync(draft, { recursive: true, force: true }); // on a full disk, it holds the last room
  }
  writeFileSync(join(target, SENTINEL), `Migrated from ${source} at ${time}\n`);
  logMigration('App data copy complete (old directory preserved as backup)');
}

/** After a power cut the sentinel must not stand for files that never reached the disk. */
function flushFiles(folder: string): void {
  for (const entry of readdirSync(folder, { recursive: true, withFileTypes: true })) {
    if (!entry.isFile()) continue;
    const file = openSync(
      join(entry.parentPath, entry.name),
      process.platform === 'win32' ? 'r+' : 'r',
    );
    fsyncSync(file);
    closeSync(file);
  }
}

/** What stands in the way is renamed aside, a database with all its companions. */
function moveIn(draft: string, target: string, staleMark: string): void {
  const isFolder = (path: string) => statSync(path, { throwIfNoEntry: false })?.isDirectory();
  const databaseNames = new Set(
    readdirSync(draft).map((name) => name.replace(COMPANION_SUFFIX, '')),
  );
  for (const name of databaseNames) {
    const [from, to] = [join(draft, name), join(target, name)];
    const isMerged = hasEntry(from) && lstatSync(from).isDirectory() && isFolder(to);
    if (isMerged) moveIn(from, to, staleMark);
    const suffixes = DATABASE_SUFFIXES.filter((suffix) => suffix || !isMerged);
    setAside(
      to,
      suffixes.filter((suffix) => hasEntry(to + suffix)),
      staleMark,
    );
    for (const suffix of suffixes) {
      if (hasEntry(from + suffix)) renameOrCopy(from + suffix, to + suffix);
    }
  }
}

/** Companions that an interrupted start has left behind follow their database, with its last commits. */
function setAside(path: string, suffixes: string[], staleMark: string): void {
  if (suffixes.length === 0) return;
  const earlier = suffixes.includes('') ? undefined : lastSetAside(path);
  const isFree = earlier && !suffixes.some((suffix) => hasEntry(earlier + suffix));
  const stalePath = isFree ? earlier : path + staleMark;
  for (const suffix of suffixes) renameSync(path + suffix, stalePath + suffix);
}

function lastSetAside(path: string): string | undefined {
  const last = readdirSync(dirname(path))
    .filter((name) => name.startsWith(basename(path) + STALE) && !COMPANION_SUFFIX.test(name))
    .sort()
    .at(-1);
  return last && join(dirname(path), last);
}

function isSameFolder(first: string, second: string): boolean {
  return existsSync(second) && realpathSync(first) === realpathSync(second);
}
