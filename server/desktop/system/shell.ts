import { spawn } from 'node:child_process';
import { isWebOrMailLink } from '../web-links';

// An opener that has started a browser may stay for as long as that browser does.
const TAKEN_AFTER_MS = 3000;

/** Hands a link to the user's browser or mail program: as one argument, and past any shell. */
export async function openUrl(url: string): Promise<void> {
  if (!isWebOrMailLink(url)) throw new Error('Only web and mail links can be opened');
  const [program, ...args] = opener();
  const child = spawn(program, [...args, new URL(url).href], { stdio: 'ignore', detached: true });
  child.unref();
  let timer: NodeJS.Timeout | undefined;
  const exitCode = await new Promise((resolve, reject) => {
    timer = setTimeout(resolve, TAKEN_AFTER_MS, 0);
    child.on('exit', resolve).on('error', reject);
  }).finally(() => clearTimeout(timer));
  if (exitCode !== 0) throw new Error(`${program} could not open the link (exit code ${exitCode})`);
}

function opener(): [program: string, ...args: string[]] {
  if (process.platform === 'win32') return ['rundll32', 'url.dll,FileProtocolHandler'];
  return [process.platform === 'darwin' ? 'open' : 'xdg-open'];
}
