import { chmodSync, existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';

/** The first line of a file that we keep up to date. A user who changes it keeps their own text. */
export const UPDATES_ENABLED_LINE = '# updates enabled';

/** Writes a file and renames it into place: no reader meets half of it, and an older file's mode or link goes. */
export function replaceFile(path: string, content: string | Uint8Array, mode: number): void {
  mkdirSync(dirname(path), { recursive: true });
  const draft = `${path}.${process.pid}`;
  writeFileSync(draft, content, { mode });
  chmodSync(draft, mode); // whatever the process's mask has taken away
  renameSync(draft, path);
}

/** Writes a file that is missing, or whose first line still allows updates. */
export function writeContextFile(path: string, text: string): void {
  const firstLine = existsSync(path) ? readFileSync(path, 'utf8').split('\n', 1)[0] : undefined;
  if (firstLine !== undefined && firstLine.trim() !== UPDATES_ENABLED_LINE) return;
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, text);
}
