/**
 * Wraps the platform's crypto so that the package handles hardened records while the real keys
 * stay in a module-wide WeakMap. Each wrapped operation swaps records for keys by argument
 * position, runs the platform's method, and turns any keys it made into new records. The map goes
 * by identity, so a copy of a record is worth nothing.
 */
type PlatformCrypto = typeof globalThis.crypto;
type PlatformKey = Parameters<PlatformCrypto['subtle']['sign']>[1];

/** The operations of `subtle`, each with the positions of its arguments that are keys. */
const KEY_POSITIONS_BY_OPERATION: Record<string, number[]> = {
  encrypt: [1],
  decrypt: [1],
  sign: [1],
  verify: [1],
  digest: [],
  generateKey: [],
  deriveKey: [1],
  deriveBits: [1],
  importKey: [],
  exportKey: [1],
  wrapKey: [1, 2],
  unwrapKey: [2],
};
const KEY_MAKERS = ['generateKey', 'deriveKey', 'importKey', 'unwrapKey'];
/**
 * These hold a second key inside their first argument, as its `public` field, which the positions
 * can't express.
 */
const DERIVATIONS = ['deriveKey', 'deriveBits'];

const keysByRecord = new WeakMap<object, PlatformKey>();

/** A real key leads to the platform's native handles, so the package gets a record in its place. */
export function createCryptoFacade(crypto: PlatformCrypto) {
  return {
    getRandomValues: (array: Uint8Array<ArrayBuffer>) => crypto.getRandomValues(array),
    ...(typeof crypto.randomUUID === 'function' && { randomUUID: () => crypto.randomUUID() }),
    ...(crypto.subtle && { subtle: createSubtleFacade(crypto.subtle) }),
  };
}

function createSubtleFacade(subtle: object) {
  const facade: Record<string, (...args: unknown[]) => Promise<unknown>> = {};
  for (const [operation, keyPositions] of Object.entries(KEY_POSITIONS_BY_OPERATION)) {
    const run = Reflect.get(subtle, operation);
    // An operation that the platform lacks is left out of the facade.
    if (typeof run !== 'function') continue;
    facade[operation] = async (...args) => {
      // Inside the async function a bad record gives a rejected promise and not a throw. A missing
      // argument is refused likewise.
      for (const position of keyPositions) args[position] = realKeyOf(args[position]);
      if (DERIVATIONS.includes(operation)) args[0] = withRealPublicKey(args[0]);
      const result = await run.apply(subtle, args);
      return KEY_MAKERS.includes(operation) ? toRecords(result) : result;
    };
  }
  return facade;
}

function realKeyOf(record: unknown): PlatformKey {
  const key = keysByRecord.get(Object(record));
  if (!key) throw new TypeError('Expected a CryptoKey created by this sandbox');
  return key;
}

function withRealPublicKey(algorithm: unknown): unknown {
  if (typeof algorithm !== 'object' || algorithm === null || !('public' in algorithm)) {
    return algorithm;
  }
  // Rebuilt with just these two fields. An algorithm without `public` is passed on as it came.
  return { name: Reflect.get(algorithm, 'name'), public: realKeyOf(algorithm.public) };
}

function toRecords(made: PlatformKey | { publicKey: PlatformKey; privateKey: PlatformKey }) {
  if (!('publicKey' in made)) return toRecord(made);
  return { publicKey: toRecord(made.publicKey), privateKey: toRecord(made.privateKey) };
}

function toRecord(key: PlatformKey): object {
  const record = harden({
    type: key.type,
    extractable: key.extractable,
    // Cloned at each read, so a package that changes the result alters only its own copy.
    get algorithm() {
      return structuredClone(key.algorithm);
    },
    usages: [...key.usages],
    [Symbol.toStringTag]: 'CryptoKey',
  });
  keysByRecord.set(record, key);
  return record;
}
