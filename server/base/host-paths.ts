import { mkdirSync } from 'node:fs';
import { homedir } from 'node:os';
import { join, resolve } from 'node:path';

let appDir: string | undefined;

/** The root of everything this host stores. It exists once this has answered. */
export function getOrvelAppDir(): string {
  if (appDir) return appDir;
  const path = join(homedir(), 'orvel', 'data');
  mkdirSync(path, { recursive: true });
  appDir = path;
  console.log('App Directory', path);
  return path;
}

export function getUserHomeDirectory(): string {
  return homedir();
}

/** Makes a path absolute. A leading "~" is always our own home folder, never another user's. */
export function resolvePath(path: string): string {
  return path.startsWith('~') ? join(getUserHomeDirectory(), path.slice(1)) : resolve(path);
}
