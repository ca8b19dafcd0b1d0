import { spawn } from 'node:child_process';
import { chmodSync, copyFileSync, renameSync } from 'node:fs';

/**
 * The end of its input tells the script that the host has gone. It outlives the host, whose
 * watchdog would cut a password prompt off, and starts whichever version is there afterwards.
 * Only the log can tell why that is still the old one.
 */
const INSTALL_AFTER_EXIT = `
cat >/dev/null
package=$1 log=$2; shift 2
printed=$(pkexec apt-get install --yes "$package" </dev/null 2>&1) ||
  printf 'The install failed with code %s: %s\\n' "$?" "$printed" >>"$log"
[ $# -eq 0 ] || exec "$@" </dev/null
`;

interface DebianInstall {
  file: string;
  logFile: string;
  /** Starts the application again; with none, it stays ended. */
  command: readonly string[];
}

export function installDebianPackageAfterExit(
  { file, logFile, command }: DebianInstall,
  onError: (error: Error) => void,
): void {
  spawn('/bin/sh', ['-c', INSTALL_AFTER_EXIT, 'orvel-update', file, logFile, ...command], {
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
