import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

const folders: string[] = [];
process.once('exit', () => {
  for (const folder of folders) rmSync(folder, { recursive: true, force: true, maxRetries: 3 });
});

/** An empty folder that goes when this process ends. Its path is short enough to hold a socket. */
export function scratchFolder(parent = tmpdir()): string {
  const folder = mkdtempSync(join(parent, 'orvel-'));
  folders.push(folder);
  return folder;
}

/** Gives this process a home of its own, so that nothing it stores lands in the developer's. */
export function enterScratchHome(): string {
  const home = scratchFolder();
  Object.assign(process.env, homeEnvironment(home));
  return home;
}

export function homeEnvironment(home: string): Record<string, string> {
  return {
    HOME: home,
    USERPROFILE: home,
    XDG_CONFIG_HOME: join(home, '.config'),
    XDG_DATA_HOME: join(home, '.local', 'share'),
    XDG_CACHE_HOME: join(home, '.cache'),
  };
}
