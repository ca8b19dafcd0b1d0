/*
 * Runs the shared cryptography suite on the codecs that installHostCodecs puts in place, then
 * calls them directly and compares with the noble curves library.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { ed25519, x25519 } from '@noble/curves/ed25519.js';
import { decodeBase64 } from '../../sdk/crypto/base64url';
import { getNativeCodecs } from '../../sdk/crypto/codecs';
import { newKeys } from '../../sdk/crypto/keys';
import { testCryptography } from '../../test/support/cryptography-suite';
import { installHostCodecs } from './codecs';

installHostCodecs();
testCryptography();

// The libraries stand in silently for a codec that declines, at a twentieth of the speed.
test('the native codecs answer for themselves', () => {
  const codecs = getNativeCodecs()!;
  const secretKey = decodeBase64(newKeys().secretKey);
  // The secret key is the 32-byte seed followed by its public key.
  const [seed, publicKey] = [secretKey.subarray(0, 32), secretKey.subarray(32)];
  const message = Uint8Array.of(1, 2, 3);
  const signature = ed25519.sign(message, seed);
  // Ed25519 signatures are deterministic, so both sides must give the same bytes.
  assert.deepEqual(codecs.sign(message, secretKey), signature);
  assert.ok(codecs.verify(message, signature, publicKey));
  const peer = x25519.keygen().publicKey;
  assert.deepEqual(codecs.x25519?.(seed, peer), x25519.getSharedSecret(seed, peer));
});
