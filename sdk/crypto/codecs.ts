import { processSlot } from '../util/process-slot';

/** Faster forms of what the libraries do, with the same results. Only the host has them. */
export interface NativeCodecs {
  gzip(bytes: Uint8Array, level: number): Uint8Array;
  /** Fails as soon as the result would be longer than `maxBytes`. */
  gunzip(bytes: Uint8Array, maxBytes: number): Uint8Array;
  /** A detached Ed25519 signature by the 64-byte key, or nothing to leave it to the library. */
  sign(message: Uint8Array, secretKey: Uint8Array): Uint8Array | undefined;
  verify(message: Uint8Array, signature: Uint8Array, publicKey: Uint8Array): boolean;
  /** The raw shared secret, or nothing to leave it, and its errors, to the library. */
  x25519?(secretKey: Uint8Array, publicKey: Uint8Array): Uint8Array | undefined;
}

const nativeCodecs = processSlot<NativeCodecs>('@orvel-app/orvel-sdk/native-codecs');

export function installNativeCodecs(codecs: NativeCodecs): void {
  nativeCodecs.set(codecs);
}

export function getNativeCodecs(): NativeCodecs | undefined {
  return nativeCodecs.get();
}
