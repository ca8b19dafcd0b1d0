import { type ChildProcess, spawn } from 'node:child_process';
import type { Writable } from 'node:stream';

// An idle worker sees its host go and ends, but one in an endless loop sees nothing and would spin
// for ever. So a shell is told the workers' ids, and ends those of the last line when its input
// closes: which it does however the host ends, even by a signal that cannot be caught.
const SCRIPT = 'while read -r line; do ids=$line; done; [ -z "$ids" ] || kill -KILL $ids';

const workers = new Set<ChildProcess>();
let reaperInput: Writable | undefined;

export function endWithHost(worker: ChildProcess): void {
  if (process.platform === 'win32') return; // there a process's children end with it anyway
  workers.add(worker);
  tellReaper();
  worker.once('exit', () => {
    workers.delete(worker);
    tellReaper();
  });
}

function tellReaper(): void {
  reaperInput ??= startReaper();
  reaperInput?.write(`${Array.from(workers, ({ pid }) => pid).join(' ')}\n`);
  if (workers.size > 0) return;
  reaperInput?.end();
  reaperInput = undefined;
}

function startReaper(): Writable | undefined {
  const reaper = spawn('/bin/sh', ['-c', SCRIPT], {
    env: {},
    stdio: ['pipe', 'ignore', 'ignore'],
    detached: true, // a signal to the host's whole group must not take it along
  });
  reaper.unref();
  reaper.on('error', (error) => console.warn('Package workers may outlive the host:', error));
  // There is no input when the process could not be made.
  const input = reaper.stdin?.on('error', () => {
    if (reaperInput === input) reaperInput = undefined;
  });
  return input;
}
