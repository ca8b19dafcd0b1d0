import { mkdirSync, readlinkSync, rmSync, writeFileSync } from 'node:fs';
import { hostname } from 'node:os';
import { join } from 'node:path';
import { resultOr } from '../../../sdk/util/errors';

// The browser would offer to keep the secret key that the user types, all but unprotected.
const FIRST_PREFERENCES = {
  credentials_enable_service: false,
  autofill: { profile_enabled: false, credit_card_enabled: false },
  translate: { enabled: false },
};

const START_PAGE = '<!doctype html><title>Orvel</title><body style="background: #212529">';

/** Makes the browser's folder ready. It is ours alone, apart from the user's own browsing. */
export function prepareProfile(folder: string): void {
  const isNew = mkdirSync(join(folder, 'Default'), { recursive: true, mode: 0o700 }) !== undefined;
  if (isNew) {
    writeFileSync(join(folder, 'Default', 'Preferences'), JSON.stringify(FIRST_PREFERENCES));
  }
  writeFileSync(startPageOf(folder), START_PAGE);
  // To open its pages again after a crash, the browser would note what is typed there, in plain text and for days.
  // It cannot where a file stands in the place of that folder.
  const sessions = join(folder, 'Default', 'Sessions');
  rmSync(sessions, { recursive: true, force: true });
  writeFileSync(sessions, '');
  // Removes a lock that was left under an earlier name of this machine: the browser would ask about it, and wait.
  const lock = join(folder, 'SingletonLock');
  const holder = resultOr(undefined, () => readlinkSync(lock));
  if (holder?.startsWith(`${hostname()}-`) === false) rmSync(lock, { force: true });
}

/** The file that a window shows until all is prepared for its page. A blank page would get a browser's tabs. */
export function startPageOf(profileFolder: string): string {
  return join(profileFolder, 'start.html');
}
