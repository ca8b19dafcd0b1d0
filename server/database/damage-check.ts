import { statSync } from 'node:fs';
import { errorMessage } from '../../sdk/util/errors';
import { readApart } from './apart-statement';

/** The contents of files can be very large, and all of them are read: 60 GB at 100 MB a second. */
const TIMEOUT_MS = 10 * 60_000;

/** Reads all of a database, in a process of its own. Where damage cannot be told, it counts as whole. */
export async function isDatabaseDamaged(path: string, key: string): Promise<boolean> {
  if (!statSync(path, { throwIfNoEntry: false })?.isFile()) return false;
  const order = { path, key, sql: 'PRAGMA quick_check', timeoutMs: TIMEOUT_MS };
  let isDamaged = false;
  try {
    await readApart(order, ([finding]) => {
      // Findings about pages begin so. Others tell of a value that its column should not have.
      isDamaged = String(finding).startsWith('***');
      return !isDamaged;
    });
  } catch (error) {
    return /malformed|not a database/.test(errorMessage(error));
  }
  return isDamaged;
}
