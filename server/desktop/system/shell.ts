import { spawn } from 'node:child_process';
import { access } from 'node:fs/promises';
import { resolve } from 'node:path';
import { errorMessage } from '../../../sdk/util/errors';
import { isWebOrMailLink } from '../web-links';

// An opener that has started a browser may stay for as long as that browser does.
const TAKEN_AFTER_MS = 3000;

const XDG_OPEN_FAILURES: Readonly<Record<number, string>> = {
  2: 'it does not exist',
  3: 'no application is set to open it',
  4: 'the application that opens it failed',
};

/** Hands a link to the user's browser or mail program: as one argument, and past any shell. */
export async function openUrl(url: string): Promise<void> {
  if (!isWebOrMailLink(url)) throw new Error('Only web and mail links can be opened');
  const { href } = new URL(url);
  const [program, args] =
    process.platform === 'win32'
      ? ['rundll32', ['url.dll,FileProtocolHandler', href]]
      : [pathOpener(), [href]];
  const exitCode = await handOver(program, args);
  if (exitCode !== 0) throw new Error(`${program} could not open the link (exit code ${exitCode})`);
}

/** Opens a file or folder with its default application. Answers why it could not; else "". */
export async function openPath(path: string): Promise<string> {
  const absolutePath = resolve(path); // or it could pass for an option, or for a link
  const program = pathOpener();
  try {
    await access(absolutePath);
    const exitCode = await handOver(program, [absolutePath]);
    // The Explorer exits with 1 whatever has happened.
    if (exitCode === 0 || program === 'explorer') return '';
    const reason = program === 'xdg-open' ? XDG_OPEN_FAILURES[Number(exitCode)] : undefined;
    return reason ?? `${program} failed (exit code ${exitCode})`;
  } catch (error) {
    const { code, syscall } = error as NodeJS.ErrnoException;
    if (code !== 'ENOENT') return errorMessage(error);
    return syscall === 'access' ? 'it does not exist' : `${program} is not installed`;
  }
}

function pathOpener(): string {
  if (process.platform === 'win32') return 'explorer';
  return process.platform === 'darwin' ? 'open' : 'xdg-open';
}

/** The opener's exit code, or 0 when it is still running after a while. */
function handOver(program: string, args: string[]): Promise<number | null> {
  const child = spawn(program, args, { stdio: 'ignore', detached: true });
  child.unref();
  let timer: NodeJS.Timeout | undefined;
  return new Promise<number | null>((settle, reject) => {
    timer = setTimeout(settle, TAKEN_AFTER_MS, 0);
    child.on('exit', settle).on('error', reject);
  }).finally(() => clearTimeout(timer));
}
