// A shell beside the host that does to its workers what Node cannot.
import { type ChildProcess, spawn } from 'node:child_process';
import { Socket } from 'node:net';
import { createInterface } from 'node:readline';
import type { Writable } from 'node:stream';

// An idle worker sees its host go and ends, but one in an endless loop sees nothing and would spin
// for ever. So the shell knows the workers' ids, and ends them when its input closes: which it does
// however the host ends, even by a signal that cannot be caught.
const SCRIPT = `
while read -r verb ids; do
  case $verb in
    watch) workers=$ids ;;
    seal) prlimit --pid "$ids" --nofile=0:0; echo $? ;;
  esac
done
[ -z "$workers" ] || kill -KILL $workers`;
const NOT_FOUND = '127';

interface Guard {
  input: Writable;
  /** Called in their order, one at each answer of the shell. */
  waiting: (() => void)[];
}

const workers = new Set<ChildProcess>();
let guard: Guard | undefined;

export function endWithHost(worker: ChildProcess): void {
  if (process.platform === 'win32') return; // on Windows, a process's children end with it anyway
  workers.add(worker);
  tellWorkers();
  worker.once('exit', () => {
    workers.delete(worker);
    tellWorkers();
  });
}

/** Takes from the worker the right to open any file, socket or pipe. Only Linux can do that to a running process. */
export async function sealOff(worker: ChildProcess): Promise<void> {
  if (process.platform !== 'linux') return;
  tellWorkers(); // starts another shell if somebody has ended ours
  await new Promise<void>((resolve) => {
    if (!guard) return resolve();
    guard.waiting.push(resolve);
    guard.input.write(`seal ${worker.pid}\n`);
  });
}

function tellWorkers(): void {
  guard ??= startGuard();
  guard?.input.write(`watch ${Array.from(workers, ({ pid }) => pid).join(' ')}\n`);
  if (workers.size > 0) return;
  guard?.input.end();
  guard = undefined;
}

function startGuard(): Guard | undefined {
  const shell = spawn('/bin/sh', ['-c', SCRIPT], {
    env: {},
    stdio: ['pipe', 'pipe', 'ignore'],
    detached: true, // a signal to the host's whole group must not take it along
  });
  shell.unref();
  shell.on('error', (error) => console.warn('Package workers may outlive the host:', error));
  // The pipes are missing when the process could not be made.
  const { stdin: input, stdout: answers } = shell;
  if (!input || !answers) return undefined;
  if (answers instanceof Socket) answers.unref();

  const started: Guard = { input, waiting: [] };
  let isToolMissing = false;
  input.on('error', () => {}); // the shell has ended, which its answers tell
  createInterface(answers)
    .on('line', (status) => {
      if (status === NOT_FOUND && !isToolMissing) {
        isToolMissing = true;
        console.warn('Package workers are less confined than they could be: "prlimit" is missing');
      }
      started.waiting.shift()?.();
    })
    .on('close', () => {
      if (guard === started) guard = undefined;
      for (const resolve of started.waiting) resolve();
    });
  return started;
}
