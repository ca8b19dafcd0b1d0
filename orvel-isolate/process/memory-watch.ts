import type { ChildProcess } from 'node:child_process';
import { readFile } from 'node:fs/promises';

const INTERVAL_MS = 1000;

/** Only Linux tells a process's resident memory cheaply enough to ask every second. */
export function watchMemory(child: ChildProcess, maxBytes: number, onExceeded: () => void): void {
  if (process.platform !== 'linux') return;
  const timer = setInterval(() => {
    readFile(`/proc/${child.pid}/status`, 'utf8').then(
      (status) => Number(/^VmRSS:\s*(\d+) kB/m.exec(status)?.[1]) * 1024 > maxBytes && onExceeded(),
      () => {}, // it has just ended
    );
  }, INTERVAL_MS).unref();
  child.once('exit', () => clearInterval(timer));
}
