// The first code of a worker process. It gives the process the interface of a browser's worker,
// and then runs the worker script, which the host sends as its first message.
import type { WorkerScope } from '../../worker/start-worker';
import { MESSAGE_PIPE, readMessages, sendMessage } from './message-pipe';

type Listener = Parameters<WorkerScope['addEventListener']>[1];

const { Socket } = process.getBuiltinModule('node:net');
const pipe = new Socket({ fd: MESSAGE_PIPE });
let listeners: Listener[] = [];
let hasScript = false;

Object.assign(globalThis, {
  postMessage: (envelope) => void sendMessage(pipe, envelope),
  addEventListener(_type, listener) {
    listeners = [...listeners, listener]; // a new one does not hear the message being handled
  },
} satisfies WorkerScope);

process.title = 'orvel-package-worker';
pipe.on('error', () => {}).on('close', () => process.exit()); // the host has gone
// A terminal and a service manager signal every process at once, but it is for the host to stop us,
// with the stop hooks.
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => {});
// Left to Node, it opens a port through which any program of this machine can run code in here.
process.on('SIGUSR1', () => {});

readMessages(pipe, {
  maxBytes: Number.POSITIVE_INFINITY,
  onMessage(data) {
    if (hasScript) for (const listener of listeners) listener({ data });
    else runScript(String(data));
  },
  onUnreadable(error) {
    throw error;
  },
});

function runScript(script: string): void {
  hasScript = true;
  // biome-ignore lint/security/noGlobalEval: the text is the host's own worker script
  globalThis.eval(script);
  // Only now: a worker script that fails must end the process, with its reason on standard error.
  process.on('uncaughtException', (error) => console.error('Uncaught', error));
  process.on('unhandledRejection', (reason) => console.error('Uncaught', reason));
}
