// The first code of a worker process. It gives the process the interface of a browser's worker,
// and then runs the worker script, which the host sends as its first message.
import type { WorkerScope } from '../../worker/start-worker';

type Listener = Parameters<WorkerScope['addEventListener']>[1];

const send = process.send!.bind(process);
let listeners: Listener[] = [];

Object.assign(globalThis, {
  postMessage: (envelope) => void (process.connected && send(envelope)),
  addEventListener(_type, listener) {
    listeners = [...listeners, listener]; // a new one does not hear the message being handled
  },
} satisfies WorkerScope);

process.title = 'orvel-package-worker';
process.on('disconnect', () => process.exit());
// A terminal and a service manager signal every process at once, but it is for the host to stop us,
// with the stop hooks.
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => {});

process.once('message', (script: string) => {
  // biome-ignore lint/security/noGlobalEval: the text is the host's own worker script
  globalThis.eval(script);
  // Only now: a worker script that fails must end the process, with its reason on standard error.
  process.on('uncaughtException', (error) => console.error('Uncaught', error));
  process.on('unhandledRejection', (reason) => console.error('Uncaught', reason));
  process.on('message', (data) => {
    for (const listener of listeners) listener({ data });
  });
});
