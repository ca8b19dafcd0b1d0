import { beginOutage, endOutage } from './outages';
import { ReferenceCounts } from './reference-counts';
import { isRemoteClient, rpcServerCalls } from './rpc';

type Kind = 'event' | 'prefix';

const callsByKind = {
  event: { register: 'subscribeEvents', unregister: 'unsubscribeEvents' },
  prefix: { register: 'subscribePrefixes', unregister: 'unsubscribePrefixes' },
} as const;

let isLinkUp = false;

/** The names that this client wants forwarded. The host counts, so it is told each once. */
class HostRegistrations {
  readonly #kind: Kind;
  readonly #wanted = new ReferenceCounts();
  readonly #told = new Set<string>();

  constructor(kind: Kind) {
    this.#kind = kind;
  }

  /** Keeps the key registered until the answered function is called. */
  hold(key: string): () => void {
    if (!isRemoteClient()) return () => {};
    this.#wanted.raise(key);
    if (isLinkUp && !this.#told.has(key)) {
      this.#register([key], `Failed to register ${this.#kind} subscription with server: ${key}`);
    }
    let isHeld = true;
    return () => {
      if (!isHeld) return;
      isHeld = false;
      this.#wanted.lower(key);
      if (isLinkUp) this.#unregisterIfUnwanted(key);
    };
  }

  /** Tells the host what changed while there was no link. */
  catchUp(): void {
    for (const key of this.#told) this.#unregisterIfUnwanted(key);
    const waiting = [...this.#wanted.keys()].filter((key) => !this.#told.has(key));
    if (waiting.length === 0) return;
    this.#register(waiting, `Failed to register pending ${this.#kind} subscriptions with server`);
  }

  forgetWhatWasTold(): void {
    this.#told.clear();
  }

  #register(keys: string[], failureText: string): void {
    for (const key of keys) this.#told.add(key);
    rpcServerCalls[callsByKind[this.#kind].register](keys).catch((error) => {
      // Lost with the link, most likely. The next connection takes them along.
      for (const key of keys) this.#told.delete(key);
      console.error(failureText, error);
    });
  }

  #unregisterIfUnwanted(key: string): void {
    if (this.#wanted.has(key) || !this.#told.delete(key)) return;
    rpcServerCalls[callsByKind[this.#kind].unregister]([key]).catch((error) => {
      console.error(`Failed to unregister ${this.#kind} subscription with server: ${key}`, error);
    });
  }
}

export const nameRegistrations = new HostRegistrations('event');
const prefixRegistrations = new HostRegistrations('prefix');

/** Has the host forward every event whose name begins so. Hear them with a filter. */
export function subscribePrefix(prefix: string): () => void {
  return prefixRegistrations.hold(prefix);
}

/** Called by the link on every connection, once the remote calls are bound. */
export function notifyClientConnected(): void {
  isLinkUp = true;
  nameRegistrations.catchUp();
  prefixRegistrations.catchUp();
  endOutage();
}

/** Changes wait from here on: only the next connection shows which host they must be told to. */
export function notifyClientDisconnected(): void {
  isLinkUp = false;
  beginOutage();
}

/** Forgets what the host was told: one that has started anew knows none of our registrations. */
export function notifyHostRestarted(): void {
  nameRegistrations.forgetWhatWasTold();
  prefixRegistrations.forgetWhatWasTold();
}
