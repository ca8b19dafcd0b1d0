// The first code of a worker process. It gives the process the interface of a browser's worker,
// and then runs the worker script, which the host sends as its first message.
import { type IsolationEnvelope, isGuestCall } from '../../worker/protocol';
import type { WorkerScope } from '../../worker/start-worker';
import { MESSAGE_PIPE, readMessages, sendMessage } from './message-pipe';

/** Tells the process that the computer is in another time zone. The worker script never sees it. */
export interface TimeZoneNotice {
  timeZone: string;
}

type Listener = Parameters<WorkerScope['addEventListener']>[1];

const { AsyncLocalStorage } = process.getBuiltinModule('node:async_hooks');
const { Socket } = process.getBuiltinModule('node:net');
/**
 * The call by somebody else than the user for whom code is running. All that the call leads to names it, also after its
 * end. The user's own calls have no id here, since it would slow down each promise.
 */
const guestCalls = new AsyncLocalStorage<string>();
const pipe = new Socket({ fd: MESSAGE_PIPE });
let listeners: Listener[] = [];
let hasScript = false;

Object.assign(globalThis, {
  postMessage: (envelope) => void sendMessage(pipe, withGuestCall(envelope)),
  addEventListener(_type, listener) {
    listeners = [...listeners, listener]; // a new one does not hear the message being handled
  },
} satisfies WorkerScope);

process.title = 'orvel-package-worker';
pipe.on('error', () => {}).on('close', () => process.exit()); // the host has gone
// A terminal and a service manager signal every process at once, but it is for the host to stop us,
// with the stop hooks.
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => {});
// Ignores the signal at which Node opens a port, through which any program of this machine could run code in here.
process.on('SIGUSR1', () => {});

readMessages(pipe, {
  maxBytes: Number.POSITIVE_INFINITY,
  onMessage(data) {
    if (!hasScript) return runScript(String(data));
    const { timeZone } = data as Partial<TimeZoneNotice>;
    if (timeZone) {
      process.env.TZ = timeZone;
      return;
    }
    const id = String((data as { id?: unknown }).id);
    const hand = () => {
      for (const listener of listeners) listener({ data });
    };
    if (isGuestCall(id)) guestCalls.run(id, hand);
    else hand();
  },
  onUnreadable(error) {
    throw error;
  },
});

function withGuestCall(envelope: IsolationEnvelope): IsolationEnvelope {
  const invocationId = guestCalls.getStore();
  const isUnnamed = envelope.kind === 'hostCall' && envelope.invocationId === undefined;
  return isUnnamed && invocationId ? { ...envelope, invocationId } : envelope;
}

function runScript(script: string): void {
  hasScript = true;
  // biome-ignore lint/security/noGlobalEval: the text is the host's own worker script
  globalThis.eval(script);
  // Errors are caught only from here on: a worker script that fails must end the process, with its reason.
  process.on('uncaughtException', (error) => console.error('Uncaught', error));
  process.on('unhandledRejection', (reason) => console.error('Uncaught', reason));
}
