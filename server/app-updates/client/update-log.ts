import { appendFileSync, mkdirSync, renameSync, statSync } from 'node:fs';
import { dirname } from 'node:path';

const MAX_LOG_BYTES = 1024 ** 2;

/** Adds a line to the updates' log: a file, since installs happen after the stores with other logs are closed. */
export function appendUpdateLog(path: string, line: string): void {
  try {
    mkdirSync(dirname(path), { recursive: true });
    appendFileSync(path, `${new Date().toISOString()} [debug] ${line}\n`);
    if (statSync(path).size > MAX_LOG_BYTES) renameSync(path, `${path}.old`);
  } catch {
    // An update does not wait for its log.
  }
}
