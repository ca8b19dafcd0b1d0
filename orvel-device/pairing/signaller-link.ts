import type { Socket } from 'socket.io-client';
import {
  DEVICE_PAIRING_SIGNALING_NAMESPACE,
  DEVICE_PAIRING_SIGNALING_PATH,
  DEVICE_PAIRING_SIGNALING_EVENTS as EVENTS,
} from '../../sdk/pairing/constants';
import type { PairingSignaller, SignallerVisitor } from '../../sdk/pairing/signaller';
import { openSocketIO } from '../net/web-socket';
import { Inbox } from './inbox';
import { TEXTS } from './texts';
import type { Resource } from './types';

/** A device's connection to a signaller. Neither answers nor signals are checked yet. */
export interface SignallerLink extends Resource {
  /** Closed when the other device leaves or the connection is lost. */
  readonly events: Inbox<SignallerEvent>;
  request(event: string, payload?: object): Promise<unknown>;
}

export interface SignallerEvent {
  name: string;
  signal?: unknown;
}

const ANSWER_TIMEOUT_MS = 5000;

export function connectToSignaller(origin: string): Promise<SignallerLink> {
  const options = { path: DEVICE_PAIRING_SIGNALING_PATH, timeoutMs: ANSWER_TIMEOUT_MS };
  return openSocketIO(origin + DEVICE_PAIRING_SIGNALING_NAMESPACE, options, linkOver);
}

function linkOver(socket: Socket): SignallerLink {
  const events = new Inbox<SignallerEvent>();
  socket.onAny((name, signal) => deliver(events, { name, signal }));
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
    emit: (name, signal) => deliver(events, { name, signal }),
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

function deliver(events: Inbox<SignallerEvent>, event: SignallerEvent): void {
  if (event.name === EVENTS.peerLeft) events.close(new Error(TEXTS.peerLeft));
  else if (event.name === EVENTS.peerJoined || event.name === EVENTS.signal) events.put(event);
}
