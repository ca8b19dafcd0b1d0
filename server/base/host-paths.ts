import { chmodSync, mkdirSync } from 'node:fs';
import { homedir } from 'node:os';
import { join, resolve } from 'node:path';
import { errorMessage } from '../../sdk/util/errors';

let appDir: string | undefined;

/** The root of everything this host stores. It exists once this has answered. */
export function getOrvelAppDir(): string {
  if (appDir) return appDir;
  const path = join(homedir(), 'orvel', 'data');
  mkdirSync(path, { recursive: true });
  closeToOthers(path);
  appDir = path;
  console.log('App Directory', path);
  return path;
}

/** Closes a folder to other accounts: who can read a store can lock it, and so keep its owner from saving anything. */
function closeToOthers(folder: string): void {
  try {
    chmodSync(folder, 0o700);
  } catch (error) {
    // The folder may lie on a disk that knows no owners.
    console.warn(`Other accounts of this machine may reach ${folder}:`, errorMessage(error));
  }
}

export function getUserHomeDirectory(): string {
  return homedir();
}

/** Makes a path absolute. A leading "~" is always our own home folder, never another user's. */
export function resolvePath(path: string): string {
  return path.startsWith('~') ? join(getUserHomeDirectory(), path.slice(1)) : resolve(path);
}
