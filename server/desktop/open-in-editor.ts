import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { resolvePath } from '../base/host-paths';
import { getDesktop } from './current';
import { openWithOS } from './open-with-os';

/** The Windows command interpreter acts on these even between quotes. */
export const CMD_METACHARACTERS = /[&|<>^%!"\r\n]/;

/** Answers what opened it: the code editor, or the system where that is missing or fails. */
export async function openFolderInEditor(path: string): Promise<'code' | 'os'> {
  const resolved = resolvePath(path);
  if (await runEditor(resolved).catch(() => false)) return 'code';
  await openWithOS(resolved);
  return 'os';
}

async function runEditor(path: string): Promise<boolean> {
  const isWindows = getDesktop().app.platform === 'win32';
  if (isWindows && CMD_METACHARACTERS.test(path)) return false;
  // On Windows the launcher is a script, which only the interpreter can run.
  const launcher = isWindows
    ? spawn(process.env.ComSpec || 'cmd.exe', ['/d', '/c', 'code', `"${path}"`], {
        stdio: 'ignore',
        windowsVerbatimArguments: true,
      })
    : spawn('code', [path], { stdio: 'ignore' });
  const [exitCode] = await once(launcher, 'exit');
  return exitCode === 0;
}
