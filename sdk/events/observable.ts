export interface ObservableSubscription {
  dispose(): void;
}

export interface Subscribable<Value = unknown> {
  (): Value;
  subscribe(subscriber: (value: Value) => unknown): ObservableSubscription;
  /** Tells of a value that was changed in place, which a write does not count as a change. */
  notifySubscribers(): void;
  subscriberCount(): number;
}

/** Reads when called without an argument, writes when called with one. */
export interface Observable<Value = unknown> extends Subscribable<Value> {
  (value: Value): Value;
  (): Value;
}

export interface ComputedOptions<Value> {
  read(): Value;
  write?(value: Value): unknown;
}

/** What each computed has read, while its first run lasts. */
const captures: Set<Subscribable>[] = [];

export function observable<Value>(initial: Value): Observable<Value>;
export function observable<Value = undefined>(): Observable<Value | undefined>;
export function observable(initial?: unknown): Observable {
  let value = initial;
  // Replaced and never changed, so that a subscriber may come or go during a notification.
  let subscribers: readonly ((value: unknown) => unknown)[] = [];

  function access(...args: unknown[]): unknown {
    for (const capture of captures) capture.add(self);
    if (args.length > 0 && args[0] !== value) {
      value = args[0];
      notifySubscribers();
    }
    return value;
  }

  function notifySubscribers(): void {
    for (const subscriber of subscribers) subscriber(value);
  }

  function subscribe(subscriber: (value: unknown) => unknown): ObservableSubscription {
    subscribers = [...subscribers, subscriber];
    let isDisposed = false;
    return {
      dispose() {
        if (isDisposed) return;
        isDisposed = true;
        subscribers = subscribers.toSpliced(subscribers.indexOf(subscriber), 1);
      },
    };
  }

  const self: Observable = Object.assign(access, {
    subscribe,
    notifySubscribers,
    subscriberCount: () => subscribers.length,
  });
  return self;
}

/** Follows the observables that its first run touches; a branch not taken then is never followed. */
export function computed<Value>(source: (() => Value) | ComputedOptions<Value>): Observable<Value> {
  const { read, write }: ComputedOptions<Value> =
    typeof source === 'function' ? { read: source } : source;
  const dependencies = new Set<Subscribable>();
  const inner = observable(captureInto(dependencies, read));
  let isStale = false;

  function recompute(): Value {
    isStale = true; // stays stale if the read fails
    const value = read();
    isStale = false;
    return inner(value);
  }

  function access(value?: Value): Value {
    if (value === undefined) return isStale ? recompute() : inner();
    if (!write) throw new Error('Computed value is readonly');
    write(value);
    return recompute();
  }

  for (const dependency of dependencies) {
    dependency.subscribe(() => {
      if (inner.subscriberCount() === 0) isStale = true;
      else recompute();
    });
  }
  const { subscribe, notifySubscribers, subscriberCount } = inner;
  return Object.assign(access, { subscribe, notifySubscribers, subscriberCount });
}

function captureInto<Value>(dependencies: Set<Subscribable>, read: () => Value): Value {
  captures.push(dependencies);
  try {
    return read();
  } finally {
    captures.pop();
  }
}

export function isSubscribable<Value = unknown>(value: unknown): value is Observable<Value> {
  return typeof value === 'function' && 'subscribe' in value && 'notifySubscribers' in value;
}

export function unwrapObservable<Value>(value: Value | Subscribable<Value>): Value;
export function unwrapObservable(value: unknown): unknown {
  return isSubscribable(value) ? value() : value;
}

/** Keeps the two in step from the next write on. */
export function linkObservables<Value>(
  a: Observable<Value>,
  b: Observable<Value>,
): ObservableSubscription {
  const subscriptions = [copyChanges(a, b), copyChanges(b, a)];
  return {
    dispose() {
      for (const subscription of subscriptions) subscription.dispose();
    },
  };
}

function copyChanges<Value>(from: Observable<Value>, to: Observable<Value>) {
  // NaN differs from itself under `!==`, and would bounce between the two for ever.
  return from.subscribe((value) => Object.is(value, to()) || to(value));
}
