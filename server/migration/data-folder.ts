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
import { join } from 'node:path';
import { errorMessage } from '../../sdk/util/errors';
import { getUserHomeDirectory } from '../base/host-paths';
import { MachineFault } from '../base/machine-faults';
import { getDesktop } from '../desktop/current';
import { copyAfresh, logMigration, renameOrCopy } from './move-folders';

const SENTINEL = '.migrated-from-userdata';

const oldDataDir = () => join(getDesktop().app.paths.userData, 'orvel-data');
const newDataDir = () => join(getUserHomeDirectory(), 'orvel', 'data');
const isMigrated = () => existsSync(join(newDataDir(), SENTINEL));

let failure: MachineFault | undefined;

/** Copies the old data, unless the sentinel says that it is done. Ended half-way, it starts over next time. */
export function migrateDataDir(): void {
  const [source, target] = [oldDataDir(), newDataDir()];
  failure = undefined;
  if (process.env.DB_NAME) return; // a further instance must not replace files under the first one
  try {
    if (!existsSync(source) || isSameFolder(source, target) || isMigrated()) return;
    copyIn(source, target);
  } catch (error) {
    console.warn(`[Migration] Failed to copy app data from ${source}:`, error);
    failure = new MachineFault(
      `Orvel cannot start before your data is copied from ${source} to ${target}, which needs as much room again (${errorMessage(error)}). To begin without it, move the first folder away.`,
    );
  }
}

/** Fails after a failed copy, so that nothing boots: the account would look empty, and new data would be set aside. */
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
    moveIn(draft, target, `.stale-${time.replaceAll(':', '-')}`);
  } finally {
    rmSync(draft, { recursive: true, force: true }); // on a full disk, it holds the last room
  }
  writeFileSync(join(target, SENTINEL), `Migrated from ${source} at ${time}\n`);
  logMigration('App data copy complete (old directory preserved as backup)');
}

/** Brings a folder's files to the disk: the sentinel must not outlast a power cut that they do not. */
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

/** Renames aside what stands in the way, a database with its log: beside another log it would be a corrupt one. */
function moveIn(draft: string, target: string, staleMark: string): void {
  const isFolderInBoth = (name: string) =>
    lstatSync(join(draft, name)).isDirectory() &&
    statSync(join(target, name), { throwIfNoEntry: false })?.isDirectory();
  const databaseOf = (name: string) => name.replace(/-(wal|shm|journal)$/, '');
  const names = readdirSync(draft);
  const merged = names.filter(isFolderInBoth);
  const moved = names.filter((name) => !merged.includes(name));
  const replaced = new Set(moved.map(databaseOf));
  for (const name of readdirSync(target)) {
    const database = databaseOf(name);
    const staleName = database + staleMark + name.slice(database.length);
    if (replaced.has(database)) renameSync(join(target, name), join(target, staleName));
  }
  for (const name of moved) renameOrCopy(join(draft, name), join(target, name));
  for (const name of merged) moveIn(join(draft, name), join(target, name), staleMark);
}

function isSameFolder(first: string, second: string): boolean {
  return existsSync(second) && realpathSync(first) === realpathSync(second);
}
