import type { PersistentVar } from '../../sdk/data/settings/persistent-var';

/** Changes a variable as soon as it has loaded: the stored value would replace one that is set earlier. */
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
