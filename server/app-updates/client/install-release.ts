import { spawn } from 'node:child_process';
import { chmodSync, copyFileSync, renameSync } from 'node:fs';

/**
 * The end of its input tells the script that the host has gone. It outlives the host, whose
 * watchdog would cut a password prompt off, and starts whichever version is there afterwards.
 */
const INSTALL_AFTER_EXIT = `
cat >/dev/null
package=$1; shift
pkexec apt-get install --yes "$package" </dev/null
[ $# -eq 0 ] || exec "$@" </dev/null
`;

/** `command` starts the application again; with none, it stays ended. */
export function installDebianPackageAfterExit(
  file: string,
  command: readonly string[],
  onError: (error: Error) => void,
): void {
  spawn('/bin/sh', ['-c', INSTALL_AFTER_EXIT, 'orvel-update', file, ...command], {
    detached: true,
    stdio: ['pipe', 'ignore', 'ignore'],
  }).on('error', onError);
}

/** By a rename, so that the path never names half a program. */
export function swapAppImage(file: string, appImagePath: string): void {
  const draft = `${appImagePath}.update`;
  copyFileSync(file, draft);
  chmodSync(draft, 0o755);
  renameSync(draft, appImagePath);
}
