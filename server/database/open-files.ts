import { rmSync } from 'node:fs';

interface Closable {
  close(): void;
}

const pathsByHolder = new Map<Closable, string>();
let isWatchingProcess = false;

/** Has the holder closed when the process ends, and before its file is moved or removed. */
export function trackOpenFile(holder: Closable, path: string): void {
  pathsByHolder.set(holder, path);
  if (isWatchingProcess) return;
  isWatchingProcess = true;
  process.on('exit', closeAll).on('SIGINT', closeOnInterrupt);
}

export function untrackOpenFile(holder: Closable): void {
  pathsByHolder.delete(holder);
}

export function closeFile(path: string): void {
  for (const [holder, heldPath] of pathsByHolder) if (heldPath === path) holder.close();
}

/** Closes and removes a database: a connection would go on committing into the removed file, and lose it all. */
export function removeDatabaseFile(path: string): void {
  closeFile(path);
  for (const suffix of ['', '-wal', '-shm']) rmSync(path + suffix, { force: true });
}

function closeAll(): void {
  for (const holder of pathsByHolder.keys()) holder.close();
}

function closeOnInterrupt(): void {
  closeAll();
  if (process.listenerCount('SIGINT') > 1) return;
  // Listening has switched off the signal's own effect, and nobody else is there to end us.
  process.off('SIGINT', closeOnInterrupt).kill(process.pid, 'SIGINT');
}
