import type { PersistentVar } from './persistent-var';

/** Changes a variable once it has loaded, and fails if the new value could not be stored. */
export async function updateVariable<Value>(
  variable: PersistentVar<Value>,
  change: (value: Value) => Value,
): Promise<void> {
  await variable.ensureLoaded();
  const value = change(variable());
  // The variable still holds a value whose write failed, and setting it again is no change.
  if (variable() === value) variable.notifySubscribers();
  else variable(value);
  await variable.loadingPromise;
}
