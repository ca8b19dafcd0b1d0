import { errorMessage, toError } from '../../../sdk/util/errors';
import { withTimeout } from '../../../sdk/util/timers';
import type { IPackageInstallerDeps } from '../installer-deps';

const NODE_WEBSITE = 'https://nodejs.org';

export const MISSING_GIT_MESSAGE =
  'git is required to create and add packages. Install git, then quit and reopen Orvel.';

export const MISSING_NODE_MESSAGE = [
  "Node.js and npm are required to create and build packages. Orvel couldn't find them on this computer.",
  `Install Node.js from ${NODE_WEBSITE} (this includes npm), then quit and reopen Orvel.`,
  'If Node is already installed through nvm, Homebrew, or fnm, those tools must be available in your login shell.',
].join('\n\n');

export const OFFLINE_MESSAGE =
  'npm could not reach its registry, where a package gets its build tools. Connect to the internet and try again.';

const OFFLINE_CODE =
  /npm err\S* code (eai_again|enotfound|enetunreach|etimedout|econnrefused|econnreset|enotcached)/i;

/** How long the registry may take to answer. Npm itself can wait for minutes. */
const PING_TIMEOUT_MS = 10_000;

const FALLBACK_IDENTITY = { 'user.name': 'Orvel', 'user.email': 'orvel@localhost' };

export async function assertPackageDevTools(
  { shell }: IPackageInstallerDeps,
  { requireNode = true } = {},
): Promise<void> {
  for (const program of requireNode ? ['git', 'node', 'npm'] : ['git']) {
    await shell.exec(program, ['--version']).catch((cause) => {
      throw new Error(program === 'git' ? MISSING_GIT_MESSAGE : MISSING_NODE_MESSAGE, { cause });
    });
  }
}

export function rewriteMissingDevToolError(error: unknown): Error {
  const text = errorMessage(error).toLowerCase();
  const isMissing = (tool: string) =>
    text.includes(`${tool}: command not found`) ||
    text.includes(`'${tool}' is not recognized`) ||
    (text.includes('enoent') && text.includes(tool));
  if (isMissing('git')) return new Error(MISSING_GIT_MESSAGE);
  if (OFFLINE_CODE.test(text)) {
    return new Error(OFFLINE_MESSAGE, { cause: error });
  }
  return isMissing('node') || isMissing('npm') ? new Error(MISSING_NODE_MESSAGE) : toError(error);
}

export async function installAndBuild(
  { shell }: IPackageInstallerDeps,
  cwd: string,
): Promise<void> {
  try {
    // Asks first whether the registry answers: npm would try it for each tool in turn, for minutes. If not, tools
    // downloaded before serve again.
    const ping = shell.exec('npm', ['ping', '--fetch-retries=0'], { cwd }).then(
      () => false,
      (error) => OFFLINE_CODE.test(errorMessage(error)), // some registries answer no ping
    );
    const isOffline = await withTimeout(ping, PING_TIMEOUT_MS, 'No answer').catch(() => true);
    const install = (source: string) =>
      shell.exec('npm', ['install', source, '--no-audit', '--no-fund'], { cwd });
    await install(isOffline ? '--offline' : '--prefer-offline').catch(async (error) => {
      // The registry may have answered meanwhile: on a busy machine npm may only have been slow to start.
      const isStillOffline = await Promise.race([ping, true]);
      if (!isOffline || isStillOffline) throw error;
      await install('--prefer-offline');
    });
    await shell.exec('npm', ['run', 'build'], { cwd });
  } catch (error) {
    throw rewriteMissingDevToolError(error);
  }
}

export async function startRepository(
  { shell }: IPackageInstallerDeps,
  cwd: string,
): Promise<void> {
  const git = (...args: string[]) => shell.exec('git', args, { cwd });
  await git('init');
  await git('symbolic-ref', 'HEAD', 'refs/heads/main');
  await git('add', '.');
  // Git refuses a commit from somebody who has never told it who they are.
  const identity: string[] = [];
  for (const [setting, fallback] of Object.entries(FALLBACK_IDENTITY)) {
    const own = await git('config', setting).catch(() => undefined);
    if (!own?.stdout.trim()) identity.push('-c', `${setting}=${fallback}`);
  }
  await git(...identity, 'commit', '-m', 'Initial commit');
}
