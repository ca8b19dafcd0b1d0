import type { PersistentVar } from '../sdk/data/settings/persistent-var';

/** A value set before the load would be dropped, and the load waits until somebody is signed in. */
export async function storeOnceLoaded<Value>(
  setting: PersistentVar<Value>,
  value: Value,
): Promise<void> {
  await setting.loadingPromise.catch(() => {}); // an earlier write's failure is not ours
  setting(value);
}
