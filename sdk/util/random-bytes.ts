/** Fills the first `length` places of `bytes` with secure random bytes. */
export type RandomSource = (bytes: Uint8Array, length: number) => void;

// One call to the platform costs as much as several ids do, so it is asked for many at a time.
const pool = new Uint8Array(4096);
let poolOffset = pool.length;
let source: RandomSource = fillFromPlatform;

export function randomBytes(length: number): Uint8Array<ArrayBuffer> {
  const bytes = new Uint8Array(length);
  source(bytes, length);
  return bytes;
}

/** Replaces the source of every key, nonce, token and id. Without one, the platform's is back. */
export function setPRNG(fill: RandomSource = fillFromPlatform): void {
  source = fill;
}

function fillFromPlatform(bytes: Uint8Array, length: number): void {
  for (let index = 0; index < length; index++) {
    if (poolOffset === pool.length) {
      crypto.getRandomValues(pool);
      poolOffset = 0;
    }
    bytes[index] = pool[poolOffset]!;
    pool[poolOffset++] = 0; // wiped, since the byte may be part of a secret key now
  }
}
