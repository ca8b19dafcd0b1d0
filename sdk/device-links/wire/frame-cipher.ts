/*
 * Seals and opens the frames of a link with whichever AEAD `getAead` answers at the time of the
 * call. A sealed frame is the mark byte followed by what the AEAD made. The nonce is not sent:
 * sealer and opener each raise a counter of their own from zero, so frames must be opened in the
 * order in which they were sealed.
 */
import { type AeadParameters, getAead } from './aead';
import type { RoleFrameKeys } from './frame-keys';
import { joinBytes } from './join-bytes';

/** The first byte of every sealed frame. */
export const FRAME_ENC = 32;
export const FRAME_CIPHER_TAG_BYTES = 16;
export const FRAME_CIPHER_OVERHEAD = 1 + FRAME_CIPHER_TAG_BYTES;
export const FRAME_CIPHER_KEY_BYTES = 32;

const NONCE_BYTES = 12;
const SEALED_MARK = Uint8Array.of(FRAME_ENC);

/** One direction of a link. Both ends count the nonces, so a dropped, repeated or moved frame does not open. */
abstract class FrameCipherState {
  readonly #key: Uint8Array;
  readonly #associatedData: Uint8Array;
  readonly #counter = new Uint8Array(NONCE_BYTES);
  #count = 0;

  constructor(key: Uint8Array, associatedData: string) {
    if (key.length !== FRAME_CIPHER_KEY_BYTES) throw new Error('Frame cipher key must be 32 bytes');
    // Kept without copying: the caller must leave the array alone, and `destroy` wipes it for
    // everybody who holds it.
    this.#key = key;
    this.#associatedData = new TextEncoder().encode(associatedData);
  }

  /** How many nonces have been used. */
  get count(): number {
    return this.#count;
  }

  nextNonce(): Uint8Array {
    const nonce = this.#counter.slice();
    // The last byte that can still grow takes the carry: a counter ending in 00 ff raises index 10
    // and clears index 11, which gives 01 00.
    const raised = nonce.findLastIndex((byte) => byte !== 0xff);
    // Wrapping round to zero would use a nonce twice under one key.
    if (raised < 0) throw new Error('Frame cipher nonce counter exhausted');
    this.#counter[raised] = nonce[raised]! + 1;
    this.#counter.fill(0, raised + 1);
    this.#count++;
    return nonce;
  }

  destroy(): void {
    this.#key.fill(0);
  }

  protected nextParameters(): AeadParameters {
    return { key: this.#key, nonce: this.nextNonce(), associatedData: this.#associatedData };
  }
}

export class FrameSealer extends FrameCipherState {
  /** Seals one frame, given whole or in pieces. */
  seal(...frame: Uint8Array[]): Uint8Array {
    return joinBytes([SEALED_MARK, ...getAead().encrypt(this.nextParameters(), frame)]);
  }
}

export class FrameOpener extends FrameCipherState {
  open(sealed: Uint8Array): Uint8Array | undefined {
    if (sealed.length < FRAME_CIPHER_OVERHEAD || sealed[0] !== FRAME_ENC) return undefined;
    // Taken before decryption, so a frame that fails to open still moves the counter, while one
    // turned away above does not.
    const parameters = this.nextParameters();
    try {
      return getAead().decrypt(parameters, sealed.subarray(1));
    } catch {
      return undefined;
    }
  }
}

export function createFrameCiphers(
  keys: RoleFrameKeys,
  associatedData: string,
): { sealer: FrameSealer; opener: FrameOpener } {
  return {
    sealer: new FrameSealer(keys.sendKey, associatedData),
    opener: new FrameOpener(keys.receiveKey, associatedData),
  };
}
