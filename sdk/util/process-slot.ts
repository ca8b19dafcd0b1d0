export interface ProcessSlot<Value> {
  get(): Value | undefined;
  set(value: Value | undefined): void;
}

/** A variable that every copy of the library in one process shares; a package may bring its own copy. */
export function processSlot<Value>(key: `@orvel-app/orvel-sdk/${string}`): ProcessSlot<Value> {
  const symbol = Symbol.for(key);
  const slots = globalThis as Record<symbol, Value | undefined>;
  return {
    get: () => slots[symbol],
    set: (value) => {
      slots[symbol] = value;
    },
  };
}

/** State that all copies of the library in one process share: the first copy to ask creates it. */
export function processState<State extends object>(
  key: `@orvel-app/orvel-sdk/${string}`,
  create: () => State,
): State {
  const slot = processSlot<State>(key);
  const state = slot.get() ?? create();
  slot.set(state);
  return state;
}
