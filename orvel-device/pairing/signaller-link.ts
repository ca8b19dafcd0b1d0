import type { Socket } from 'socket.io-client';
import {
  DEVICE_PAIRING_SIGNALING_NAMESPACE,
  DEVICE_PAIRING_SIGNALING_PATH,
  DEVICE_PAIRING_SIGNALING_EVENTS as EVENTS,
} from '../../sdk/pairing/constants';
import type { PairingSignaller, SignallerVisitor } from '../../sdk/pairing/signaller';
import { type PairingSignal, pairingSignalSchema } from '../../sdk/pairing/signals';
import { hangUp } from '../net/vet-listener';
import { openSocketIO } from '../net/web-socket';
import { Inbox } from './inbox';
import { TEXTS } from './texts';
import type { Resource } from './types';

/** A device's connection to a signaller. Answers are not checked yet, and of signals only the form. */
export interface SignallerLink extends Resource {
  /** Closed when the other device leaves or the connection is lost. */
  readonly events: Inbox<SignallerEvent>;
  request(event: string, payload?: object): Promise<unknown>;
}

export type SignallerEvent = PairingSignal | 'peer joined';

const ANSWER_TIMEOUT_MS = 5000;
// The other device makes at most 70. Each costs its parsing, and any program may be a signaller.
const MAX_EVENTS = 128;

export function connectToSignaller(origin: string): Promise<SignallerLink> {
  const options = { path: DEVICE_PAIRING_SIGNALING_PATH, timeoutMs: ANSWER_TIMEOUT_MS };
  return openSocketIO(origin + DEVICE_PAIRING_SIGNALING_NAMESPACE, options, linkOver);
}

function linkOver(socket: Socket): SignallerLink {
  const events = new Inbox<SignallerEvent>();
  let eventCount = 0;
  socket.onAny((name, signal) => {
    if (++eventCount <= MAX_EVENTS) deliver(events, name, signal);
    else hangUp(socket);
  });
  socket.on('disconnect', () => events.close(new Error(TEXTS.linkLost)));
  return {
    events,
    request: (event, payload) =>
      socket
        .timeout(ANSWER_TIMEOUT_MS)
        .emitWithAck(event, payload)
        .catch(() => Promise.reject(new Error(TEXTS.linkLost))),
    dispose: () => void socket.disconnect(),
  };
}

/** The link to a signaller in this very process. */
export function visitSignaller(signaller: PairingSignaller): SignallerLink {
  const events = new Inbox<SignallerEvent>();
  const visitor: SignallerVisitor = {
    address: 'self',
    mayCreateRoom: true,
    emit: (name, signal) => deliver(events, name, signal),
  };
  return {
    events,
    request: async (event, payload) => signaller.answer(visitor, event, payload),
    dispose() {
      signaller.leave(visitor);
      events.close(new Error(TEXTS.linkLost));
    },
  };
}

function deliver(events: Inbox<SignallerEvent>, name: string, unparsed: unknown): void {
  if (name === EVENTS.peerLeft) events.close(new Error(TEXTS.peerLeft));
  else if (name === EVENTS.peerJoined) events.put('peer joined');
  else if (name === EVENTS.signal) {
    const { data: signal, error } = pairingSignalSchema.safeParse(unparsed);
    if (signal) events.put(signal);
    else events.close(error);
  }
}
