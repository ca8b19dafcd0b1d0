/*
 * Holds the worker's side of the conversation with the host. Each incoming message is parsed and
 * dispatched by kind, and a request is answered under its own id with a response or an error. Host
 * calls run the other way: the bridge gets members that post a hostCall envelope and wait in a
 * shared map until an envelope with the same id settles them. The bridge is made at the start, and
 * anew when a request needs one after disposal.
 */
import { nextTurn, sleep } from '../sdk/util/timers';
import type { Bridge, BridgeOptions, HostMember } from './bridge';
import type { CodecLimits, WireValue } from './codec/format';
import {
  type EnvelopeOf,
  errorEnvelope,
  INIT_ERROR_ID,
  type IsolationEnvelope,
  nextIsolationRequestId,
  parseIsolationMessage,
  UNHANDLED_ERROR_ID,
  ISOLATION_PROTOCOL_VERSION as v,
} from './protocol';
import { wireErrorToError } from './wire-error';

export interface WorkerSessionOptions {
  transport: {
    postMessage(envelope: IsolationEnvelope): void;
    onMessage(listener: (message: unknown) => void): void;
  };
  codecLimits: CodecLimits;
  /**
   * Called again after a disposal, so each call has to give a fresh bridge.
   */
  createBridge(options: BridgeOptions): Bridge;
}

interface WaitingCall {
  resolve(result: WireValue): void;
  reject(error: Error): void;
}

/** Answers the host's requests and forwards the package's host calls, until the worker ends. */
export function startProviderWorkerSession(options: WorkerSessionOptions): void {
  const { transport, codecLimits, createBridge } = options;
  const waitingCallsById = new Map<string, WaitingCall>();
  // Every name is sent on, for the host alone decides. With "then" this would pass for a promise.
  const hostContracts = new Proxy<BridgeOptions['hostContracts']>(
    {},
    {
      get: (_, name) =>
        typeof name === 'string' && name !== 'then' ? hostMember(name) : undefined,
    },
  );
  let liveBridge: Bridge | undefined;

  transport.onMessage((message) => {
    try {
      handle(parseIsolationMessage(message, codecLimits));
    } catch (error) {
      transport.postMessage(errorEnvelope(UNHANDLED_ERROR_ID, error));
    }
  });
  try {
    // Made before "ready" is posted, so that a bridge that cannot be built is reported as a failed
    // init and not at the first request.
    bridge();
    transport.postMessage({ v, kind: 'ready' });
  } catch (error) {
    transport.postMessage(errorEnvelope(INIT_ERROR_ID, error));
  }

  function bridge(): Bridge {
    liveBridge ??= createBridge({ hostContracts, codecLimits });
    return liveBridge;
  }

  function hostMember(member: string): HostMember {
    return (args, call) =>
      new Promise((resolve, reject) => {
        const id = nextIsolationRequestId('hc');
        // Stored before the envelope is posted, so an answer always finds its call.
        waitingCallsById.set(id, { resolve, reject });
        transport.postMessage({ v, kind: 'hostCall', id, member, args, ...call });
      });
  }

  function handle(envelope: IsolationEnvelope): void {
    switch (envelope.kind) {
      case 'eval':
        void answer(envelope.id, () => evaluate(envelope));
        break;
      case 'invoke': {
        const { id, member, args, callerUserId } = envelope;
        // The bridge is fetched inside the callback, so a failure to create it is answered under
        // this request's id.
        void answer(id, () => bridge().invoke(member, args, id, callerUserId));
        break;
      }
      case 'ping':
        transport.postMessage({ v, kind: 'response', id: envelope.id, result: null });
        break;
      case 'dispose':
        void answer(envelope.id, dispose);
        break;
      case 'response':
        takeWaitingCall(envelope.id)?.resolve(envelope.result);
        break;
      case 'error':
        takeWaitingCall(envelope.id)?.reject(wireErrorToError(envelope.error));
        break;
    }
  }

  async function answer(id: string, work: () => Promise<WireValue>): Promise<void> {
    try {
      // Posting is inside the try as well: a result that cannot be posted becomes an error answer.
      transport.postMessage({ v, kind: 'response', id, result: await work() });
    } catch (error) {
      transport.postMessage(errorEnvelope(id, error));
    }
  }

  /** Runs the package's source. Synchronous, so that a failure is reported before the ping that follows is answered. */
  function evaluate({ source, filename, deviceId }: EnvelopeOf<'eval'>): Promise<null> {
    // Kept for the later steps: after a disposal in between, bridge() would make a new one and
    // start that instead.
    const evaluatedIn = bridge();
    evaluatedIn.evalGuest(source, filename, { deviceId });
    return sleep(0) // what the source queued runs before the start hooks
      .then(nextTurn) // the ping is answered first, or a hook that fails would pass for the source
      .then(() => evaluatedIn.start())
      .then(() => null);
  }

  async function dispose(): Promise<null> {
    // Stop hooks run while host calls can still be answered; the waiting ones are rejected only
    // afterwards. A failing hook is logged and does not keep the bridge from being disposed.
    await liveBridge?.stop().catch((error) => console.error('Worker stop hooks failed', error));
    liveBridge?.dispose();
    liveBridge = undefined;
    for (const { reject } of waitingCallsById.values()) reject(new Error('Worker bridge disposed'));
    waitingCallsById.clear();
    return null;
  }

  function takeWaitingCall(id: string): WaitingCall | undefined {
    // An id is good for one answer. A second one, or one for an unknown id, finds undefined and is
    // dropped by the caller's "?.".
    const waiting = waitingCallsById.get(id);
    waitingCallsById.delete(id);
    return waiting;
  }
}
