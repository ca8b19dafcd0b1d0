import { type ChildProcess, spawn } from 'node:child_process';
import { readFile } from 'node:fs/promises';
import { Duplex } from 'node:stream';
import { fileURLToPath } from 'node:url';
import type { IsolatedExecutionMode } from '../../sdk/package-runtime/artifact/types';
import privilegedScript from '../../worker/privileged-worker.ts?script';
import type { IsolateLimits } from '../limits';
import confinement from './confinement.ts?script';
import { endWithHost } from './guard';
import { MESSAGE_PIPE, sendMessage } from './message-pipe';
import prelude from './prelude.ts?script';

export const WORKER_SCRIPT_NAME = 'isolate-provider-worker.bundle.js';

const HOST_SECRET_NAMES = ['SECRET_KEY', 'USER_ID', 'DB_SECRET'];

export interface LaunchOptions {
  /** Awaited only when a privileged package starts. */
  privilegedEnv?: { PATH?: string | Promise<string | undefined> };
  /** The one in `public`, beside the folder of the running bundle, if absent. */
  workerScriptPath?: string;
}

/** Starts a process that runs the worker script of that mode, and waits for its "init". */
export type Launch = (mode: IsolatedExecutionMode) => Promise<ChildProcess>;

export function createLauncher(options: LaunchOptions, limits: IsolateLimits): Launch {
  // Kept, so that an update on disk cannot give this host a worker of another version.
  let sandboxScript: string | undefined;
  return async (mode) => {
    if (mode === 'privileged') {
      return startProcess(privilegedScript, [], await privilegedEnvironment(options));
    }
    sandboxScript ??= await readFile(options.workerScriptPath ?? defaultScriptPath(), 'utf8');
    const { TZ, LC_ALL, LANG } = process.env; // the user's hours and dates, in a reminder say
    const env = { TZ, LC_ALL, LANG };
    return startProcess(`${confinement}\n${sandboxScript}`, sandboxFlags(limits), env);
  };
}

/** The second wall: code that got out of its compartment still opens no file and starts no program. */
function sandboxFlags({ maxHeapMegabytes }: IsolateLimits): string[] {
  const isStable = process.allowedNodeEnvironmentFlags.has('--permission');
  return [
    isStable ? '--permission' : '--experimental-permission',
    '--no-warnings',
    `--max-old-space-size=${maxHeapMegabytes}`,
  ];
}

/** The host's end of the pipe to the package's process. */
export function messagePipeOf({ stdio }: ChildProcess): Duplex {
  const pipe = stdio[MESSAGE_PIPE];
  if (pipe instanceof Duplex) return pipe;
  throw new Error('The worker was started without a message pipe');
}

function defaultScriptPath(): string {
  return fileURLToPath(new URL(`../public/${WORKER_SCRIPT_NAME}`, import.meta.url));
}

async function privilegedEnvironment({ privilegedEnv }: LaunchOptions): Promise<NodeJS.ProcessEnv> {
  const PATH = await privilegedEnv?.PATH;
  const environment: NodeJS.ProcessEnv = { ...process.env, ...(PATH && { PATH }) };
  for (const name of HOST_SECRET_NAMES) delete environment[name];
  return environment;
}

function startProcess(
  script: string,
  flags: string[],
  env: NodeJS.ProcessEnv,
): Promise<ChildProcess> {
  const child = spawn(process.execPath, [...flags, '--eval', prelude], {
    env,
    stdio: ['ignore', 'pipe', 'pipe', 'overlapped'], // the last is the message pipe
    windowsHide: true,
  });
  return new Promise((resolve, reject) => {
    // Stays for later errors too, such as a write to an ended process, of which the exit tells.
    child.on('error', reject);
    child.once('spawn', () => {
      endWithHost(child);
      sendMessage(messagePipeOf(child), `${script}\n//# sourceURL=orvel-worker.js`);
      resolve(child);
    });
  });
}
