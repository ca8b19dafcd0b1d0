import { Worker } from 'node:worker_threads';
import { unrefTimer } from '../../sdk/util/timers';
import { findDriver, unlockingPragmas } from './encrypted-file';

export interface Checkpoint {
  /** Never fails: after a failure the log is as long as before, and is looked at again. */
  readonly ended: Promise<void>;
  /** Blocks until the thread has closed the file: only the last connection to close empties the log. */
  stop(): void;
}

/** The states of a checkpoint, in memory that both threads see. */
const WAITING = 0;
const RUNNING = 1;
const ENDED = 2;

const THREAD_SCRIPT = `
  const { parentPort, workerData } = require('node:worker_threads');
  const Database = require(workerData);
  parentPort.on('message', ({ path, pragmas, state }) => {
    if (Atomics.compareExchange(state, 0, ${WAITING}, ${RUNNING}) === ${WAITING}) {
      try {
        const connection = new Database(path, { fileMustExist: true });
        try {
          for (const pragma of pragmas) connection.pragma(pragma);
        } finally {
          connection.close();
        }
      } catch {}
      Atomics.store(state, 0, ${ENDED});
      Atomics.notify(state, 0);
    }
    parentPort.postMessage(undefined);
  });`;

const IDLE_MS = 10_000;
/** Only a thread that broke down would ever take so long. */
const LONGEST_STOP_MS = 30_000;

let thread: Worker | undefined;
let idleTimer: ReturnType<typeof setTimeout> | undefined;
/** What to call for each checkpoint that the thread has yet to answer, oldest first. */
const onAnswers: (() => void)[] = [];

/**
 * Copies what a store's write-ahead log holds into its file, as far as its readers allow. That takes
 * tens of milliseconds, in which the host goes on reading and writing the store.
 */
export function checkpointInThread(path: string, key: string): Checkpoint {
  const state = new Int32Array(new SharedArrayBuffer(Int32Array.BYTES_PER_ELEMENT));
  const pragmas = [...unlockingPragmas(key), 'synchronous = FULL', 'wal_checkpoint(PASSIVE)'];
  clearTimeout(idleTimer);
  thread ??= startThread();
  thread.postMessage({ path, pragmas, state });
  return {
    ended: new Promise((resolve) => onAnswers.push(resolve)),
    stop() {
      const before = Atomics.compareExchange(state, 0, WAITING, ENDED);
      if (before === RUNNING) Atomics.wait(state, 0, RUNNING, LONGEST_STOP_MS);
    },
  };
}

function startThread(): Worker {
  const worker = new Worker(THREAD_SCRIPT, { eval: true, workerData: findDriver(), execArgv: [] });
  worker.unref();
  worker.on('message', () => {
    onAnswers.shift()?.();
    if (onAnswers.length > 0) return;
    idleTimer = unrefTimer(
      setTimeout(() => {
        thread = undefined;
        void worker.terminate();
      }, IDLE_MS),
    );
  });
  worker.on('error', () => {}); // it exits next
  worker.on('exit', () => {
    if (thread !== worker) return;
    thread = undefined;
    for (const onAnswer of onAnswers.splice(0)) onAnswer();
  });
  return worker;
}
