import { processSlot } from './process-slot';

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
