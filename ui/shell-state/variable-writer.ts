import type { PersistentVar } from '../../sdk/data/settings/persistent-var';

/**
 * Changes a variable at once if it has loaded, and otherwise as soon as it has: a value that is
 * set earlier would be replaced by the stored one.
 */
export function variableWriter<Value>(variable: PersistentVar<Value>) {
  let hasLoaded = false;
  const loaded = variable.loadingPromise.then(() => {
    hasLoaded = true;
  });
  return (change: (value: Value) => Value): void => {
    const write = () => variable(change(variable()));
    if (hasLoaded) write();
    else void loaded.then(write);
  };
}
