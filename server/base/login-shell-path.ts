import { spawn } from 'node:child_process';
import { existsSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { isNewerVersion } from '../../sdk/data/packages/version-rules';

/** The longest that the user's start files may take. */
const PROBE_TIMEOUT_MS = 8000;

/** Start files may print without end; only the last line is the PATH. */
const MAX_KEPT_OUTPUT = 256 * 1024;

let loginShellPath: Promise<string> | undefined;

/** A PATH with the user's own tools, which an application from the launcher does not inherit. Never fails. */
export function getLoginShellPath(): Promise<string> {
  loginShellPath ??= computePath();
  return loginShellPath;
}

export function resetLoginShellPathCache(): void {
  loginShellPath = undefined;
}

async function computePath(): Promise<string> {
  const ownPath = process.env.PATH ?? '';
  if (process.platform === 'win32') return ownPath;
  const shellPath = await askLoginShell().catch(() => '');
  const paths = [shellPath, ...(await findToolFolders()), ownPath];
  const entries = paths.flatMap((path) => path.split(':')).map((entry) => entry.trim());
  return [...new Set(entries.filter(Boolean))].join(':');
}

function askLoginShell(): Promise<string> {
  return new Promise((resolve, reject) => {
    // Detached: in our session, an interactive shell would take over the host's terminal.
    const shell = spawn(
      process.env.SHELL || '/bin/zsh',
      ['-i', '-l', '-c', String.raw`printf '\n%s' "$PATH"`],
      { stdio: ['ignore', 'pipe', 'ignore'], detached: true },
    );
    // Closes our end of the output too: a program that a start file left running may hold the other open.
    const timer = setTimeout(() => {
      shell.kill('SIGKILL');
      shell.stdout.destroy();
    }, PROBE_TIMEOUT_MS);
    let output = '';
    shell.stdout.setEncoding('utf8').on('data', (text) => {
      output = (output + text).slice(-MAX_KEPT_OUTPUT);
    });
    shell.on('error', reject).on('close', (exitCode) => {
      clearTimeout(timer);
      resolve(exitCode === 0 ? output.slice(output.lastIndexOf('\n') + 1) : '');
    });
  });
}

async function findToolFolders(): Promise<string[]> {
  const home = homedir();
  return [
    await findNewestNvmNode(process.env.NVM_DIR || join(home, '.nvm')),
    join(home, '.local', 'bin'),
    '/opt/homebrew/bin',
    '/usr/local/bin',
    join(home, '.volta', 'bin'),
    join(home, '.fnm'),
    join(home, '.asdf', 'shims'),
  ].filter((folder): folder is string => folder !== undefined && existsSync(folder));
}

async function findNewestNvmNode(nvmFolder: string): Promise<string | undefined> {
  const root = join(nvmFolder, 'versions', 'node');
  let newest: string | undefined;
  for (const name of await readdir(root).catch(() => [])) {
    const isNewer = !newest || isNewerVersion(folderToVersion(newest), folderToVersion(name));
    if (isNewer && existsSync(join(root, name, 'bin', 'npm'))) newest = name;
  }
  return newest && join(root, newest, 'bin');
}

function folderToVersion(name: string): string {
  const parts = name.replace(/^v/, '').split('.');
  return parts.map((part) => Number.parseInt(part, 10) || 0).join('.');
}
