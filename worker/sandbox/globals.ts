import { createSandboxConsole } from './console';
import { createCryptoFacade } from './crypto';
import { createSandboxTimers } from './timers';

/** The platform's globals that the sandbox gets, if the worker has them: all of these compute, and reach nothing. */
const PLATFORM_NAMES = [
  'URL',
  'URLSearchParams',
  'TextEncoder',
  'TextDecoder',
  'AbortController',
  'AbortSignal',
  'Event',
  'EventTarget',
  'DOMException',
  'Intl',
  'Float16Array',
  'Float32Array',
  'Float64Array',
  'atob',
  'btoa',
  'structuredClone',
];

export const SANDBOX_GLOBAL_NAMES: readonly string[] = [
  ...PLATFORM_NAMES,
  'crypto',
  'performance',
  'console',
  'setTimeout',
  'clearTimeout',
  'setInterval',
  'clearInterval',
  'queueMicrotask',
];

type Globals = Record<string, unknown>;

let sharedFacades: Globals | undefined;

/** Needs the built-ins frozen. Disposal cancels every timer. */
export function createSandboxGlobals(): { globals: Globals; dispose(): void } {
  sharedFacades ??= createSharedFacades();
  const sandboxConsole = createSandboxConsole(console);
  const { dispose, ...timers } = createSandboxTimers(sandboxConsole.error);
  const available: Globals = { ...sharedFacades, console: sandboxConsole, ...timers };
  const names = SANDBOX_GLOBAL_NAMES.filter((name) => available[name] !== undefined);
  // Hardened and not only frozen: `URL.prototype` and the like must be closed too.
  return {
    globals: harden(Object.fromEntries(names.map((name) => [name, available[name]]))),
    dispose,
  };
}

function createSharedFacades(): Globals {
  const { crypto, performance, TextDecoder } = globalThis;
  return {
    ...Object.fromEntries(PLATFORM_NAMES.map((name) => [name, Reflect.get(globalThis, name)])),
    TextDecoder: TextDecoder && createTextDecoderFacade(TextDecoder),
    crypto: crypto && createCryptoFacade(crypto),
    performance: performance && {
      now: () => performance.now(),
      timeOrigin: performance.timeOrigin,
    },
  };
}

/** A real decoder can carry handles of the platform, so the package never holds one. */
function createTextDecoderFacade(RealDecoder: typeof globalThis.TextDecoder) {
  type Real = InstanceType<typeof RealDecoder>;
  const decodersByFacade = new WeakMap<object, Real>();
  function realOf(facade: object): Real {
    const decoder = decodersByFacade.get(facade);
    if (!decoder) throw new TypeError('decode called on a value that is not a TextDecoder');
    return decoder;
  }
  return class TextDecoder {
    constructor(...args: ConstructorParameters<typeof RealDecoder>) {
      decodersByFacade.set(this, new RealDecoder(...args));
    }
    get encoding() {
      return realOf(this).encoding;
    }
    get fatal() {
      return realOf(this).fatal;
    }
    get ignoreBOM() {
      return realOf(this).ignoreBOM;
    }
    get [Symbol.toStringTag]() {
      return 'TextDecoder';
    }
    decode(...args: Parameters<Real['decode']>): string {
      return realOf(this).decode(...args);
    }
  };
}
