/*
 * Encrypts and decrypts frames with Node's ChaCha20-Poly1305, with the tag as the last piece on
 * the way out and the last bytes on the way in.
 */
import { createCipheriv, createDecipheriv } from 'node:crypto';
import type { Aead } from '../../sdk/device-links/wire/aead';
import { FRAME_CIPHER_TAG_BYTES } from '../../sdk/device-links/wire/frame-cipher';

const ALGORITHM = 'chacha20-poly1305';
const OPTIONS = { authTagLength: FRAME_CIPHER_TAG_BYTES };

/** The frame cipher on Node's own ChaCha20-Poly1305. */
export const hostAead: Aead = {
  encrypt({ key, nonce, associatedData }, pieces) {
    const cipher = createCipheriv(ALGORITHM, key, nonce, OPTIONS);
    const plaintextLength = pieces.reduce((sum, piece) => sum + piece.length, 0);
    cipher.setAAD(associatedData, { plaintextLength });
    const sealed = pieces.map((piece) => cipher.update(piece));
    // The tag can be read only after final, which yields no bytes here.
    cipher.final();
    return [...sealed, cipher.getAuthTag()];
  },

  decrypt({ key, nonce, associatedData }, sealed) {
    const plaintextLength = sealed.length - FRAME_CIPHER_TAG_BYTES;
    const decipher = createDecipheriv(ALGORITHM, key, nonce, OPTIONS);
    decipher.setAAD(associatedData, { plaintextLength });
    decipher.setAuthTag(sealed.subarray(plaintextLength));
    const plain = decipher.update(sealed.subarray(0, plaintextLength));
    // Throws if the tag does not match, so plain never leaves unchecked.
    decipher.final();
    return plain;
  },
};
