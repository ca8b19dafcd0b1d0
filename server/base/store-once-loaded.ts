import type { PersistentVar } from '../../sdk/data/settings/persistent-var';
import { updateVariable } from '../../sdk/data/settings/update-variable';

/** A value set before the load would be dropped, and the load waits until somebody is signed in. */
export async function storeOnceLoaded<Value>(
  setting: PersistentVar<Value>,
  value: Value,
): Promise<void> {
  await updateVariable(setting, () => value).catch(() => {}); // the variable has logged why
}
