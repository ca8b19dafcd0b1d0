import { resultOr } from '../sdk/util/errors';
import {
  cutOutputLine,
  errorEnvelope,
  INIT_ERROR_ID,
  type IsolationEnvelope,
  parseBrowserInit,
  ISOLATION_PROTOCOL_VERSION as v,
} from './protocol';
import { startProviderWorkerSession, type WorkerSessionOptions } from './session';

/** The globals of a browser's worker that a worker script needs of whoever runs it. */
export interface WorkerScope {
  postMessage(envelope: IsolationEnvelope): void;
  addEventListener(type: 'message', listener: (event: { data: unknown }) => void): void;
}

const STREAMS_BY_METHOD = [
  ['log', 'stdout'],
  ['info', 'stdout'],
  ['debug', 'stdout'],
  ['warn', 'stderr'],
  ['error', 'stderr'],
  ['trace', 'stderr'],
] as const;

/** Sends the console to the host, and begins a session when the host's first message arrives. */
export function startWorker(createBridge: WorkerSessionOptions['createBridge']): void {
  const scope = globalThis as unknown as WorkerScope;
  for (const [method, stream] of STREAMS_BY_METHOD) {
    console[method] = (...args: unknown[]) => {
      for (const line of args
        .map(toText)
        .join(' ')
        .split(/\r\n|\r|\n/)) {
        scope.postMessage({ v, kind: 'output', stream, line: cutOutputLine(line) });
      }
    };
  }

  const transport: WorkerSessionOptions['transport'] = {
    postMessage: (envelope) => scope.postMessage(envelope),
    onMessage: (listener) => scope.addEventListener('message', ({ data }) => listener(data)),
  };
  let isFirst = true;
  transport.onMessage((message) => {
    if (!isFirst) return;
    isFirst = false;
    try {
      startProviderWorkerSession({
        transport,
        codecLimits: parseBrowserInit(message),
        createBridge,
      });
    } catch (error) {
      transport.postMessage(errorEnvelope(INIT_ERROR_ID, error));
    }
  });
}

/** Uncaught errors are reported through here, so it must not throw one of its own. */
function toText(value: unknown): string {
  return resultOr('[unprintable]', () => String(value));
}
