/*
 * Checks key derivation and frame sealing against results worked out separately with
 * `node:crypto`. The cipher tests run once for each of the two AEAD implementations, which
 * `ciphersOf` installs before it makes a pair. Sealer and opener get the same key here, so that
 * one pair can read its own frames.
 */
import assert from 'node:assert/strict';
import { createCipheriv, hkdfSync, randomBytes } from 'node:crypto';
import { test } from 'node:test';
import { hostAead } from '../../../orvel-device/native/aead';
import { installNativeAead, portableAead } from './aead';
import { createFrameCiphers, FrameSealer } from './frame-cipher';
import { deriveFrameKeys, frameKeysForRole } from './frame-keys';

const input = {
  ephemeralSharedSecret: new Uint8Array(32).fill(1),
  staticSharedSecret: new Uint8Array(32).fill(2),
  connectionId: 'link',
  clientDeviceId: 'ab',
  serverDeviceId: 'é',
  timestamp: 0x0102_0304_0506,
};

test('frame keys are HKDF over the exact bytes that other devices use, crossed by role', () => {
  // After the label come 0002 and `ab`, then 0002 and c3a9, because `é` is one character but two
  // bytes in UTF-8, and then the timestamp in eight big-endian bytes.
  const info = Buffer.concat([
    Buffer.from('orvel-frame-v1'),
    Buffer.from('000261620002c3a90000010203040506', 'hex'),
  ]);
  const material = Buffer.concat([input.ephemeralSharedSecret, input.staticSharedSecret]);
  const expected = new Uint8Array(hkdfSync('sha256', material, 'link', info, 64));
  const [first, second] = [expected.slice(0, 32), expected.slice(32)];
  const keys = deriveFrameKeys(input);
  assert.deepEqual(frameKeysForRole(keys, 'client'), { sendKey: first, receiveKey: second });
  assert.deepEqual(frameKeysForRole(keys, 'server'), { sendKey: second, receiveKey: first });
});

test('unusable key material is refused', () => {
  const cases = [
    [{ staticSharedSecret: new Uint8Array(31) }, /requires two 32-byte X25519 shared secrets/],
    [{ connectionId: '' }, /requires connectionId and both device IDs/],
    [{ clientDeviceId: 'x'.repeat(65_536) }, /Key derivation input too long/],
    [{ timestamp: -1 }, /Invalid handshake timestamp for key derivation: -1/],
    [{ timestamp: 1.5 }, /Invalid handshake timestamp for key derivation: 1.5/],
  ] as const;
  for (const [change, message] of cases)
    assert.throws(() => deriveFrameKeys({ ...input, ...change }), message);
  assert.throws(() => new FrameSealer(new Uint8Array(16), ''), /Frame cipher key must be 32 bytes/);
});

for (const [name, aead] of Object.entries({ portableAead, hostAead })) {
  const ciphersOf = (key: Uint8Array, socketId = 'link') => {
    installNativeAead(aead);
    return createFrameCiphers({ sendKey: key, receiveKey: key }, socketId);
  };

  test(`${name} seals under a big-endian counter that carries`, () => {
    const key = randomBytes(32);
    const { sealer, opener } = ciphersOf(key);
    // Going past 255 makes the last counter byte carry into the one before it. The frame is as
    // long as the count, so the first round seals an empty frame.
    for (let count = 0; count < 300; count++) {
      const frame = randomBytes(count);
      const nonce = Buffer.alloc(12);
      nonce.writeUInt32BE(count, 8);
      const oracle = createCipheriv('chacha20-poly1305', key, nonce, { authTagLength: 16 });
      oracle.setAAD(Buffer.from('link'), { plaintextLength: count });
      const expected = Buffer.concat([
        Buffer.of(32),
        oracle.update(frame),
        oracle.final(),
        oracle.getAuthTag(),
      ]);
      // Sealing in two pieces must give the same bytes as the oracle gets from the whole frame.
      const sealed = sealer.seal(frame.subarray(0, 3), frame.subarray(3));
      assert.ok(expected.equals(sealed));
      assert.ok(frame.equals(opener.open(sealed)!));
    }
    sealer.destroy();
    // The sealer keeps the caller's array and not a copy, so the wiped key shows here.
    assert.ok(key.every((byte) => byte === 0));
  });

  test(`${name} opens no frame that is changed, repeated, short or from another socket`, () => {
    const key = randomBytes(32);
    const { sealer, opener } = ciphersOf(key);
    const sealed = sealer.seal(Uint8Array.of(1, 2, 3));
    for (let index = 0; index < sealed.length; index++) {
      // Each changed byte gets a fresh opener, since a failed decryption uses up a nonce.
      assert.equal(ciphersOf(key).opener.open(sealed.with(index, sealed[index]! ^ 1)), undefined);
    }
    assert.equal(ciphersOf(key, 'other').opener.open(sealed), undefined);
    // At 16 bytes the frame is one short of the overhead, so it is turned away before a nonce is
    // taken, and the whole frame still opens below.
    assert.equal(opener.open(sealed.subarray(0, 16)), undefined);
    assert.equal(opener.count, 0);
    assert.ok(opener.open(sealed));
    // The opener is at nonce 1 by now, while the frame was sealed under nonce 0.
    assert.equal(opener.open(sealed), undefined);
  });
}
