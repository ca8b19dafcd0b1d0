import { chacha20poly1305 } from '@noble/ciphers/chacha.js';
import { processSlot } from '../../util/process-slot';
import { joinBytes } from './join-bytes';

export interface AeadParameters {
  key: Uint8Array;
  nonce: Uint8Array;
  associatedData: Uint8Array;
}

/** ChaCha20-Poly1305. Texts come and go in pieces, so that a frame is put together only once. */
export interface Aead {
  /** The ciphertext, followed by the tag. */
  encrypt(parameters: AeadParameters, pieces: readonly Uint8Array[]): Uint8Array[];
  /** Fails when the tag is wrong. */
  decrypt(parameters: AeadParameters, sealed: Uint8Array): Uint8Array;
}

const nativeAead = processSlot<Aead>('@orvel-app/orvel-sdk/native-aead');

export const portableAead: Aead = {
  encrypt: ({ key, nonce, associatedData }, pieces) => [
    chacha20poly1305(key, nonce, associatedData).encrypt(joinBytes(pieces)),
  ],
  decrypt: ({ key, nonce, associatedData }, sealed) =>
    chacha20poly1305(key, nonce, associatedData).decrypt(sealed),
};

export function getAead(): Aead {
  return nativeAead.get() ?? portableAead;
}

/** Replaces the cipher by the host's own, which is six times as fast. */
export function installNativeAead(aead: Aead): void {
  nativeAead.set(aead);
}
