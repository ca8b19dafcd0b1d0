import { spawn } from 'node:child_process';
import { createHash } from 'node:crypto';
import { chmodSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { relaunchEnvironment } from '../../base/identity-environment';

/** A file on the disk, and the digest that was signed for it. */
export interface DownloadedRelease {
  file: string;
  /** The signed digest, in base64url. */
  sha512: string;
}

/** Runs as root, on a copy that only root can write: any program of the user could replace the file. */
const INSTALL_AS_ROOT = `
folder=$(mktemp -d) || exit
trap 'rm -rf "$folder"' EXIT
cp "$1" "$folder/orvel.deb" || exit
printf '%s  %s\\n' "$2" "$folder/orvel.deb" | sha512sum --check --status || {
  echo 'The downloaded file is not the one that was signed'
  exit 1
}
# After an install that a shutdown has cut off, apt-get refuses every other until this has run.
dpkg --configure -a
apt-get install --yes "$folder/orvel.deb"
`;

/**
 * The end of its input tells the script that the host has gone. It outlives the host, whose
 * watchdog would cut a password prompt off, and starts whichever version is there afterwards. That
 * version learns from the note why it is still the old one.
 */
const INSTALL_AFTER_EXIT = `
cat >/dev/null
install=$1 package=$2 digest=$3 note=$4; shift 4
printed=$(pkexec /bin/sh -c "$install" orvel-install "$package" "$digest" </dev/null 2>&1) ||
  printf '%s' "$printed" >"$note"
[ $# -eq 0 ] || exec "$@" </dev/null
`;

interface DebianInstall extends DownloadedRelease {
  /** The file for what a failed install has printed. */
  failureNote: string;
  /** The command that starts the application again. If it is empty, the application stays ended. */
  command: readonly string[];
}

export function installDebianPackageAfterExit(
  { file, sha512, failureNote, command }: DebianInstall,
  onError: (error: Error) => void,
): void {
  const digest = Buffer.from(sha512, 'base64url').toString('hex');
  const args = [INSTALL_AS_ROOT, file, digest, failureNote, ...command];
  spawn('/bin/sh', ['-c', INSTALL_AFTER_EXIT, 'orvel-update', ...args], {
    env: relaunchEnvironment(),
    detached: true,
    stdio: ['pipe', 'ignore', 'ignore'],
  }).on('error', onError);
}

/** Renames the new program into place, so that the path never names half of one, nor one that was not signed. */
export function swapAppImage({ file, sha512 }: DownloadedRelease, appImagePath: string): void {
  const program = readFileSync(file);
  if (createHash('sha512').update(program).digest('base64url') !== sha512)
    throw new Error('The downloaded file is not the one that was signed');
  const draft = `${appImagePath}.update`;
  writeFileSync(draft, program);
  chmodSync(draft, 0o755);
  renameSync(draft, appImagePath);
}
