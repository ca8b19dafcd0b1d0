import { execFile } from 'node:child_process';
import { promisify } from 'node:util';

const TITLE = 'Choose a folder';

/** Folder choosers. They print the folder, and print nothing or exit with 1 when the user cancels. */
const CHOOSERS: Partial<Record<NodeJS.Platform, [program: string, ...args: string[]]>> = {
  darwin: ['osascript', '-e', `POSIX path of (choose folder with prompt "${TITLE}")`],
  win32: [
    'powershell',
    '-NoProfile',
    '-STA',
    '-Command',
    `[Console]::OutputEncoding = [Text.Encoding]::UTF8
Add-Type -AssemblyName System.Windows.Forms
$chooser = New-Object System.Windows.Forms.FolderBrowserDialog
$chooser.Description = '${TITLE}'
if ($chooser.ShowDialog() -eq 'OK') { $chooser.SelectedPath }`,
  ],
};
const ZENITY = ['zenity', '--file-selection', '--directory', `--title=${TITLE}`] as const;

/** Shows the system's folder chooser. Nothing when the user cancels; it closes with the signal. */
export async function chooseFolder(signal: AbortSignal): Promise<string | undefined> {
  const [program, ...args] = CHOOSERS[process.platform] ?? ZENITY;
  try {
    const { stdout } = await promisify(execFile)(program, args, { signal, env: utf8Environment() });
    return stdout.replace(/\r?\n$/, '') || undefined; // a name may end in a blank
  } catch (error) {
    const { code, stderr = '' } = error as { code?: string | number; stderr?: string };
    // A missing display makes zenity exit as it does when cancelled.
    const hasNoDisplay = /open display/i.test(stderr);
    if (signal.aborted || (code === 1 && !hasNoDisplay)) return undefined;
    const reason =
      code === 'ENOENT' ? 'is not installed' : hasNoDisplay ? 'has no display' : 'failed';
    throw new Error(`The folder chooser could not be shown: ${program} ${reason}`);
  }
}

/** Our environment, with a locale if none is set: without one, zenity prints each "ö" of a path as "?". */
function utf8Environment(): NodeJS.ProcessEnv {
  const { LC_ALL, LC_CTYPE, LANG } = process.env;
  const isUtf8 = /utf-?8/i.test(LC_ALL || LC_CTYPE || LANG || '');
  return isUtf8 ? process.env : { ...process.env, LC_ALL: '', LC_CTYPE: 'C.UTF-8' };
}
