/*
 * Finds out whether a folder is on the PATH, and adds it for future terminals. On Windows a
 * PowerShell script edits the user's PATH in the registry; elsewhere an export line is appended to
 * the first shell profile that accepts it. Neither changes the PATH of the running process, so
 * `isOnPath` can go on answering false after a successful update.
 */
import { execFile } from 'node:child_process';
import { appendFile, readFile } from 'node:fs/promises';
import { delimiter, isAbsolute, join, relative } from 'node:path';
import { promisify } from 'node:util';
import { errorMessage } from '../../sdk/util/errors';
import { getUserHomeDirectory } from '../base/host-paths';

export type PathUpdateResult =
  { success: true; profilePath?: string } | { success: false; error: string };

const PATH_EXPORT_MARKER = '# Added by Orvel app for CLI';
/**
 * `$HOME` stays literal here and is expanded by the shell that reads the profile.
 */
const PATH_EXPORT_LINE = 'export PATH="$HOME/.local/bin:$PATH"';

// The folder arrives in a variable, so that no character of its name can become part of the script.
// The value is read and written unexpanded, or entries such as "%JAVA_HOME%" would be frozen.
const WINDOWS_PATH_SCRIPT = `
$ErrorActionPreference = 'Stop'
$key = [Microsoft.Win32.Registry]::CurrentUser.CreateSubKey('Environment')
$old = [string]$key.GetValue('Path', '', 'DoNotExpandEnvironmentNames')
if (-not $old.Contains('.local\\bin')) {
  $new = if ($old) { $old + ';' + $env:ORVEL_BIN_DIR } else { $env:ORVEL_BIN_DIR }
  $key.SetValue('Path', $new, 'ExpandString')
  # Removing a variable that is not there changes nothing, but tells the desktop to read them again.
  [Environment]::SetEnvironmentVariable('ORVEL_BIN_DIR', $null, 'User')
}`;

/** Whether this process's own PATH lists the folder, in any spelling. */
export function isOnPath(folder: string): boolean {
  const entries = (process.env.PATH ?? '').split(delimiter);
  // `relative` resolves an empty or relative entry against the current directory, which could
  // match by accident, hence the first condition. A trailing slash makes no difference:
  // "/home/a/.local/bin/" still gives ''.
  return entries.some((entry) => isAbsolute(entry) && relative(entry, folder) === '');
}

/** Puts a folder on the PATH of the terminals that are opened from now on. */
export async function tryAddToPath(
  folder: string,
  platform: NodeJS.Platform,
): Promise<PathUpdateResult> {
  if (platform === 'win32') return tryAddToWindowsPath(folder);
  for (const profilePath of getShellProfileFiles(platform)) {
    try {
      // A profile that has the entry already is a success without a write, so repeated starts add
      // the lines once.
      if (!(await hasPathExport(profilePath))) {
        // The leading newline keeps the marker off a last line that was not ended. A missing
        // profile is created.
        await appendFile(profilePath, `\n${PATH_EXPORT_MARKER}\n${PATH_EXPORT_LINE}\n`);
      }
      return { success: true, profilePath };
    } catch {
      // The next one may be writable.
    }
  }
  return { success: false, error: 'Could not find a writable shell profile' };
}

export function getPathInstruction(folder: string, platform: NodeJS.Platform): string {
  if (platform === 'win32') {
    return `Add this to your PATH environment variable:\n  ${folder}\n\nOr run this in PowerShell:\n  [Environment]::SetEnvironmentVariable("Path", $env:Path + ";${folder}", "User")`;
  }
  const [usual, other] =
    platform === 'darwin' ? ['.zshrc', '.bash_profile'] : ['.bashrc', '.zshrc'];
  // The instruction names the fixed export line, not `folder`, which only the Windows text uses.
  return `Add this line to your ~/${usual} (or ~/${other}):\n  ${PATH_EXPORT_LINE}\n\nThen restart your terminal or run:\n  source ~/${usual}`;
}

function getShellProfileFiles(platform: NodeJS.Platform): string[] {
  const { SHELL = '' } = process.env;
  const inHome = (...names: string[]) => names.map((name) => join(getUserHomeDirectory(), name));
  const isMac = platform === 'darwin';
  // Without SHELL, or with another shell such as fish, neither test matches and the platform's
  // general list is tried in order.
  if (SHELL.includes('zsh')) return inHome('.zshrc');
  if (SHELL.includes('bash')) return isMac ? inHome('.bash_profile', '.bashrc') : inHome('.bashrc');
  return isMac ? inHome('.zshrc', '.bashrc', '.profile') : inHome('.bashrc', '.profile');
}

async function hasPathExport(profilePath: string): Promise<boolean> {
  // A profile that cannot be read counts as empty; whether it can be written is left to the append
  // that follows.
  const text = await readFile(profilePath, 'utf8').catch(() => '');
  return text.includes(PATH_EXPORT_MARKER) || text.includes('.local/bin');
}

async function tryAddToWindowsPath(folder: string): Promise<PathUpdateResult> {
  try {
    const args = ['-NoProfile', '-NonInteractive', '-Command', WINDOWS_PATH_SCRIPT];
    const env = { ...process.env, ORVEL_BIN_DIR: folder };
    // A non-zero exit code rejects the promise, so an error that stops the script ends in the
    // catch below.
    await promisify(execFile)('powershell.exe', args, { env, windowsHide: true });
    return { success: true };
  } catch (error) {
    return { success: false, error: errorMessage(error) };
  }
}
