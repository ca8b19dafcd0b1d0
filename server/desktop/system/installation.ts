import { existsSync, readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join, resolve } from 'node:path';
import { fileURLToPath } from 'node:url';
import { z } from 'zod';
import type { AppPaths } from '../types';

export const APP_NAME = 'Orvel';
/** The name by which Linux's desktops know us: that of the entry for the scheme of our links. */
export const DESKTOP_ENTRY = 'orvel';

const BUNDLE_FOLDER = dirname(fileURLToPath(import.meta.url));

/** Finds our folders. `ORVEL_PUBLIC_DIR` and `ORVEL_RESOURCES_DIR` name two for a host that is bundled elsewhere. */
export function findAppPaths(): AppPaths {
  const publicFolder = resolve(process.env.ORVEL_PUBLIC_DIR || join(BUNDLE_FOLDER, '..', 'public'));
  return {
    userData: join(applicationDataFolder(), APP_NAME),
    resources: resolve(process.env.ORVEL_RESOURCES_DIR || join(BUNDLE_FOLDER, '..')),
    page: join(publicFolder, 'index.html'),
    icon: join(publicFolder, 'images', 'orvel-512x512.png'),
  };
}

export function readAppVersion(folder = dirname(BUNDLE_FOLDER)): string {
  const manifest = join(folder, 'package.json');
  if (!existsSync(manifest) && dirname(folder) !== folder) return readAppVersion(dirname(folder));
  const text = readFileSync(manifest, 'utf8');
  return z.object({ version: z.string() }).parse(JSON.parse(text)).version;
}

/** The command that starts this program again, without its arguments. */
export function ownCommand(): [program: string, ...args: string[]] {
  return [process.execPath, ...process.execArgv, ...process.argv.slice(1, 2)];
}

function applicationDataFolder(): string {
  const { APPDATA, XDG_CONFIG_HOME } = process.env;
  if (process.platform === 'darwin') return join(homedir(), 'Library', 'Application Support');
  if (process.platform === 'win32') return APPDATA || join(homedir(), 'AppData', 'Roaming');
  return XDG_CONFIG_HOME || join(homedir(), '.config');
}
