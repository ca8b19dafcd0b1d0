import { observable } from '../../events/observable';

/** Read by a call without an argument, written by a call with one. Absent until first loaded. */
export interface ConsumerObservable<Value = unknown> {
  (): Value | undefined;
  (value: Value): Value | undefined;
  subscribe(handler: (value: Value) => void): { dispose(): void };
  notifySubscribers(): void;
  subscriberCount(): number;
}

export interface MirroredObservable {
  accessor: ConsumerObservable;
  /** Takes a value from the provider, which is not sent back to it. */
  apply(value: unknown): void;
}

/** The local copy of a provider's value. A write shows at once and is handed to `send`. */
export function mirroredObservable(
  assertWritable: () => void,
  send: (value: unknown) => void,
): MirroredObservable {
  const local = observable<unknown>(undefined);

  function access(...args: unknown[]): unknown {
    if (args.length === 0) return local();
    assertWritable();
    // The provider hears of the value before the subscribers here: what they write in turn must reach it later.
    if (args[0] !== local()) send(args[0]);
    return local(args[0]);
  }

  return {
    accessor: Object.assign(access, {
      subscribe: (handler: (value: unknown) => void) => local.subscribe(handler),
      subscriberCount: () => local.subscriberCount(),
      /** Announces a change made in place, which the provider has to learn too. */
      notifySubscribers() {
        send(local());
        local.notifySubscribers();
      },
    }),
    apply: (value) => void local(value),
  };
}
