import type { ChildProcess } from 'node:child_process';
import { closeSync, openSync, readSync } from 'node:fs';

const INTERVAL_MS = 1000;
/** More than the lines up to the one that is read. */
const READ_BYTES = 4096;

/** Calls back when the process takes too much memory. Only Linux tells that cheaply enough to ask each second. */
export function watchMemory(child: ChildProcess, maxBytes: number, onExceeded: () => void): void {
  if (process.platform !== 'linux' || !child.pid) return;
  // Kept open: opening it anew each time cost an idle host with ten packages half of its work.
  const file = openSync(`/proc/${child.pid}/status`, 'r');
  const status = Buffer.alloc(READ_BYTES);
  const timer = setInterval(() => {
    if (readResidentBytes(file, status) > maxBytes) onExceeded();
  }, INTERVAL_MS).unref();
  child.once('exit', () => {
    clearInterval(timer);
    closeSync(file);
  });
}

/** NaN for a process that has just ended. */
function readResidentBytes(file: number, status: Buffer): number {
  try {
    const length = readSync(file, status, 0, READ_BYTES, 0);
    return Number(/^VmRSS:\s*(\d+) kB/m.exec(status.toString('latin1', 0, length))?.[1]) * 1024;
  } catch {
    return Number.NaN;
  }
}
