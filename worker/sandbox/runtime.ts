import type { GuestRuntime } from '../bridge';
import { createSandboxGlobals } from './globals';
import { ensureSandboxLockdown } from './lockdown';

export interface SandboxRuntime extends GuestRuntime {
  readonly compartment: Compartment;
}

/** A global object of the package's own over frozen built-ins, with nothing but what is put here. */
export function createIsolatedSandboxRuntime(endowments: object): SandboxRuntime {
  ensureSandboxLockdown();
  const sandboxGlobals = createSandboxGlobals();
  const compartment = new Compartment({
    __options__: true,
    // A compartment's own `Date` and `Math` know neither the time nor a random number.
    globals: harden({ Date, Math, ...sandboxGlobals.globals, ...endowments }),
  });
  const globalObject = compartment.globalThis;
  const alias = { value: globalObject, writable: true, configurable: true };
  Object.defineProperties(globalObject, { self: alias, global: alias });

  let isDisposed = false;
  return {
    compartment,
    globalObject,
    evalCode(source) {
      if (isDisposed) throw new Error('Sandbox runtime disposed');
      return compartment.evaluate(source);
    },
    dispose() {
      isDisposed = true;
      sandboxGlobals.dispose();
    },
  };
}
