export interface Deferred<Value> {
  readonly promise: Promise<Value>;
  /** Settles the promise. Later calls do nothing. */
  readonly resolve: (value: Value) => void;
}

/** A promise that is fulfilled from outside. It cannot fail, so it needs no failure handler. */
export function deferred<Value = void>(): Deferred<Value> {
  let resolve: (value: Value) => void = () => {};
  const promise = new Promise<Value>((fulfil) => {
    resolve = fulfil;
  });
  return { promise, resolve };
}
