import 'ses';

const TYPED_ARRAYS = [
  Int8Array,
  Uint8Array,
  Uint8ClampedArray,
  Int16Array,
  Uint16Array,
  Int32Array,
  Uint32Array,
  Float32Array,
  Float64Array,
  BigInt64Array,
  BigUint64Array,
];

/** Freezes the built-ins that the worker shares with its package, once for the worker's life. */
export function ensureSandboxLockdown(): void {
  if (isLockedDown()) return;
  normalizeBinaryBuiltIns();
  const { Error: PlatformError, TextDecoder } = globalThis;
  // The library would give the real decoder to every compartment, also to one that a package makes.
  // Its native handle can be swapped for any object, which is then read as raw memory.
  Reflect.deleteProperty(globalThis, 'TextDecoder');
  try {
    lockdown({
      errorTaming: 'unsafe', // stack traces stay
      consoleTaming: 'unsafe',
      // Lets a package make a record with a field named "constructor".
      overrideTaming: 'severe',
      domainTaming: 'unsafe',
      legacyRegeneratorRuntimeTaming: 'unsafe-ignore',
      // Keeps the library from ending the process at the first error of an event listener.
      errorTrapping: 'none',
      unhandledRejectionTrapping: 'none',
    });
  } catch (error) {
    if (!/already locked down/i.test(String(error)) || !isLockedDown()) throw error;
  } finally {
    Object.assign(globalThis, { TextDecoder });
  }
  // The freeze replaces the global `Error`, but the platform's own errors still lead to the old one. Its stack trace
  // hook would hand a package the frames of the worker, with their functions.
  harden(PlatformError);
}

function isLockedDown(): boolean {
  return typeof harden === 'function' && typeof Compartment === 'function';
}

/** Gives the binary built-ins the bases of this realm. Some platforms hand a worker those of another one. */
function normalizeBinaryBuiltIns(): void {
  const TypedArray = Object.getPrototypeOf(Uint8Array);
  const roots = [ArrayBuffer, DataView, globalThis.SharedArrayBuffer, TypedArray].filter(Boolean);
  for (const root of roots) {
    adoptFunction(root);
    Reflect.setPrototypeOf(root.prototype, Object.prototype);
  }
  for (const kind of TYPED_ARRAYS) {
    Reflect.setPrototypeOf(kind, TypedArray);
    Reflect.setPrototypeOf(kind.prototype, TypedArray.prototype);
  }
  for (const owner of [...roots, ...TYPED_ARRAYS].flatMap((kind) => [kind, kind.prototype])) {
    for (const key of Reflect.ownKeys(owner)) {
      if (key === 'constructor') continue; // has its base already, and a typed array's is another
      const { value, get, set } = Object.getOwnPropertyDescriptor(owner, key)!;
      for (const member of [value, get, set]) adoptFunction(member);
    }
  }
}

function adoptFunction(value: unknown): void {
  if (typeof value === 'function' && typeof Object.getPrototypeOf(value) === 'function') {
    Reflect.setPrototypeOf(value, Function.prototype);
  }
}
