/*
 * Registers tests that compare keys, signatures, boxes, hashes and payloads with fixed vectors,
 * with Node's own hashing and compression, or with each other. Nothing is registered until
 * `testCryptography` is called, so a caller can first set up the codecs it wants tested. Tests
 * that need a repeatable result replace the random source through `fixRandomBytes`, which undoes
 * this when the test ends. Comparisons are strict, so a `Buffer` does not pass for a plain
 * `Uint8Array`.
 */
import assert from 'node:assert/strict';
import { createHash, randomBytes } from 'node:crypto';
import { type TestContext, test } from 'node:test';
import { deflateRawSync, deflateSync, gunzipSync, gzipSync } from 'node:zlib';
import { decodeBase64, encodeBase64 } from '../../sdk/crypto/base64url';
import {
  boxDataWithKeys,
  decryptData,
  encryptData,
  openBoxWithSecretKey,
} from '../../sdk/crypto/boxes';
import { hashBytes, hashObject, hashValue } from '../../sdk/crypto/hashes';
import {
  computeEphemeralSharedSecret,
  computeStaticSharedSecret,
  derivePublicBoxKey,
  hydrateKeys,
  newEphemeralBoxKeyPair,
  newKeys,
} from '../../sdk/crypto/keys';
import { txDecode, txEncode } from '../../sdk/crypto/payload';
import {
  addSignatureToObject,
  isObjectSignatureValid,
  openMessageWithPublicKey,
  signMessageWithSecretKey,
} from '../../sdk/crypto/signatures';
import { setPRNG } from '../../sdk/util/random-bytes';

// Made with libsodium, from seeds of all ones and all twos and a nonce of all sevens.
const alice = {
  secretKey:
    'AQEBAQEBAQEBAQEBAQEBAQEBAQEBAQEBAQEBAQEBAQGKiOPddAnxlf1S2y08ul1yymcJvx2UEhvzdIgBtA9vXA',
  publicKey: 'iojj3XQJ8ZX9UtstPLpdcspnCb8dlBIb83SIAbQPb1w',
  publicBoxKey: 'GxtY3VDqFLYNoXt5DNAnVNlwybq4ZOuzwPMBb-UdP1c',
};
const bob = {
  secretKey:
    'AgICAgICAgICAgICAgICAgICAgICAgICAgICAgICAgKBOXcOqH0XX1ajVGbDTH7My42KkbTuN6Jd9g9bj8mzlA',
  publicKey: 'gTl3Dqh9F19Wo1Rmw0x-zMuNipG07jeiXfYPW4_Js5Q',
  publicBoxKey: 'YDRufJEaX2uhVBKRdMr-dbKUrDu9VUljL0jOxiZvhBA',
};
const NONCE = 'BwcHBwcHBwcHBwcHBwcHBwcHBwcHBwcH';
const BOX = 'HeepryUwEAJJfgX1TpIQB8AP0o6S_A';
const SECRET_BOX = 'DX7dq9_Gi5n39PZuBMzgRq_KJ871hPnNcIdbBjPyDqorTqUd8zBrnF2KO3jbati9thQjZ2bQw2E';
const SIGNED_MESSAGE =
  'oheacF01FzV6nHoLjP11Wdm7FN5q-fkg-o5g_oFVnuvrJ2Z7MKz8ZcWJmZ4TUYPvc9i1XzYXSwSJY63H9EcNBmjDqWxsbw';
const ROW_SIGNATURE =
  'fqEO5hy86bKV9xSCLzpkGjuNMZ1l-a56bPw4mWgHnAi5Uc2KYCTsx5oOkSdEVyM4lRE2SknrjyObZ1lAt0RmBg';
const SHARED_SECRET = 'QYHXMCVXNCvbbQYcSx7r6oKOy2JcM2i3ERaAeTMHIgs';

/** What the libraries and the host's native codecs must both do, to the byte. */
export function testCryptography(): void {
  test('keys and shared secrets are those of NaCl', (t) => {
    // The secret key alone is enough to rebuild both public keys.
    assert.deepEqual(hydrateKeys(bob.secretKey), bob);
    assert.equal(derivePublicBoxKey(bob.publicKey), bob.publicBoxKey);
    const shared = computeStaticSharedSecret(alice.secretKey, bob.publicBoxKey);
    assert.equal(encodeBase64(shared), SHARED_SECRET);

    // Each side joins its own secret key with the other's public key, and both must reach the same
    // secret. The ephemeral pair is raw bytes, hence the encoding for the static side.
    const { publicKey, secretKey } = newEphemeralBoxKeyPair();
    assert.deepEqual(
      computeEphemeralSharedSecret(secretKey, bob.publicBoxKey),
      computeStaticSharedSecret(bob.secretKey, encodeBase64(publicKey)),
    );
    // With each random byte a one, the new seed is the one Alice was made from. This comes after
    // the ephemeral pair, which should not be made of ones.
    fixRandomBytes(t, 1);
    assert.deepEqual(newKeys(), alice);
  });

  test('what is no key, or a key that anybody can use, is refused', () => {
    // Makes 32 bytes: the given number first, then 31 zeros.
    const point = (y: number) => Uint8Array.of(y, ...new Uint8Array(31));
    // Three kinds of failure: text that is not base64, three bytes where a key has 32, and 32
    // bytes that encode no usable key.
    for (const text of ['not base64!', 'AQID', encodeBase64(point(2))]) {
      assert.equal(derivePublicBoxKey(text), null);
    }
    assert.throws(() => hydrateKeys(alice.publicKey));
    assert.throws(() => computeStaticSharedSecret(alice.secretKey, encodeBase64(point(0))));
    // Under the neutral point, this one signature fits every message.
    const forged = encodeBase64(Uint8Array.of(...point(1), ...point(0)));
    // A signature holds if S·B equals R + h·A. Here S is zero and both R and A are the neutral
    // point, so the two sides agree whatever the message hash h is. Only a check of the key itself
    // can refuse it.
    const signature = `${encodeBase64(point(1))}:${forged}`;
    assert.equal(isObjectSignatureValid({ signature }), false);
  });

  test('signatures are those of NaCl', () => {
    // The row already carries a signature, which must be replaced.
    const row = addSignatureToObject({ b: 'x', c: null, a: 1, signature: 'old' }, alice.secretKey);
    assert.equal(row.signature, `${alice.publicKey}:${ROW_SIGNATURE}`);
    assert.ok(isObjectSignatureValid(row));
    // The signature is unchanged but names Bob as its signer, so it must fail: key and signature
    // count only as a pair.
    assert.ok(!isObjectSignatureValid({ ...row, signature: `${bob.publicKey}:${ROW_SIGNATURE}` }));

    assert.equal(signMessageWithSecretKey('héllo', alice.secretKey), SIGNED_MESSAGE);
    assert.equal(openMessageWithPublicKey(SIGNED_MESSAGE, alice.publicKey), 'héllo');
    // The first text is whole but signed by another key; the second is three bytes, shorter than a
    // signature alone. Both must end in the same error.
    for (const text of [SIGNED_MESSAGE, 'AQID']) {
      assert.throws(() => openMessageWithPublicKey(text, bob.publicKey), /Failed to open message/);
    }
  });

  test('a box is that of NaCl, and opens for its recipient only', (t) => {
    // Each random byte is now a seven, so the nonce is known and the box can be compared with a
    // fixed one.
    fixRandomBytes(t, 7);
    const box = boxDataWithKeys({ hi: 1 }, bob.publicBoxKey, alice.secretKey);
    assert.deepEqual(box, { contents: BOX, nonce: NONCE, fromPublicKey: alice.publicBoxKey });
    assert.deepEqual(openBoxWithSecretKey(box, bob.secretKey), { hi: 1 });
    // The random source is still fixed, so these keys come from a seed of sevens: the same on each
    // run, yet neither Alice's nor Bob's.
    assert.throws(() => openBoxWithSecretKey(box, newKeys().secretKey), {
      message: 'Message was null or verification failed',
    });
  });

  test('a secret box is that of NaCl, and its failures show no secret', (t) => {
    fixRandomBytes(t, 7);
    const text = encryptData({ at: new Date(0) }, alice.secretKey);
    assert.equal(text, `${SECRET_BOX}~${NONCE}`);
    // The first 32 bytes of the secret key are its seed. What was encrypted with the whole key
    // must open with the seed alone.
    const seed = encodeBase64(decodeBase64(alice.secretKey).subarray(0, 32));
    assert.deepEqual(decryptData(text, seed), { at: new Date(0) });
    // The text is the ciphertext, then "~", then the nonce, so the preview quotes 24 characters of
    // ciphertext and nothing that was encrypted.
    assert.throws(() => decryptData(text, bob.secretKey), {
      message: `decryptString failed: base64 decode or secretbox failed. Preview: "${text.slice(0, 24)}…" | Original error: secretbox.open returned null (wrong key or corrupted ciphertext)`,
    });
    // Text without a "~" may be a plain secret passed by mistake, so the error must not repeat it.
    assert.throws(
      () => decryptData('hunter22', alice.secretKey),
      ({ message }: Error) => /does not look encrypted/.test(message) && !/hunter/.test(message),
    );
    // This has the separator but is very short, and the preview must leave out all of it.
    assert.throws(() => decryptData('hunter~2', alice.secretKey), /Preview: "…"/);
  });

  test('hashes are SHA-256 of the UTF-8 bytes', () => {
    // The keys are in sorted order here and reversed in the object below, so `hashObject` must
    // sort them and keep the null. The "é" takes two bytes in UTF-8, which shows up any other
    // encoding.
    const text = '{"a":null,"b":"é"}';
    const expected = createHash('sha256').update(text).digest('base64url');
    const hashes = [hashValue(text), hashBytes(Buffer.from(text)), hashObject({ b: 'é', a: null })];
    assert.deepEqual(hashes, [expected, expected, expected]);
  });

  test('a payload is compressed only where that pays', () => {
    // Copied out of the `Buffer`, because the decoded value is compared by type too.
    const noise = (length: number) => new Uint8Array(randomBytes(length));
    const noiseThenZeros = new Uint8Array(1_000_000);
    noiseThenZeros.set(noise(65_536));
    // Maps each value to the flag its payload must start with: 0 for plain, 1 for compressed. The
    // header of these strings takes three bytes, so 8189 letters make 8192 bytes and stay plain,
    // while 8190 make 8193 and are compressed.
    const flagsByValue = new Map<unknown, number>([
      ['a'.repeat(8189), 0], // 8192 bytes with its header
      ['a'.repeat(8190), 1],
      [noise(20_000), 0],
      [{ plain: new Uint8Array(200_000), buffer: Buffer.alloc(3) }, 1],
      [noiseThenZeros, 0], // judged by its start
    ]);
    for (const [value, flag] of flagsByValue) {
      const payload = txEncode(value, { binaryBytes: true });
      assert.equal(payload[0], flag);
      assert.deepEqual(txDecode(payload), value);
      // Unpacks the body by hand and puts the plain flag before it. This must decode to the same
      // value, so the body is gzip around the very bytes a plain payload holds.
      if (flag)
        assert.deepEqual(txDecode(Buffer.from([0, ...gunzipSync(payload.subarray(1))])), value);
    }
  });

  test('a payload has its fixed bytes, and is read from any deflate stream', () => {
    const value = [Uint8Array.of(1), Buffer.of(2), -Infinity];
    const packed = Buffer.from('93c40101d40102cbfff0000000000000', 'hex');
    assert.deepEqual(txEncode(value, { binaryBytes: true }), Uint8Array.of(0, ...packed));
    assert.deepEqual(txDecode(txEncode(value)), value);
    // All three formats travel under flag 1, so the reader has to tell them apart by their bytes.
    for (const compress of [gzipSync, deflateSync, deflateRawSync]) {
      assert.deepEqual(txDecode(Buffer.from([1, ...compress(packed)])), value);
    }
    assert.throws(() => txDecode(Uint8Array.of()), { message: 'Empty payload' });
    assert.throws(() => txDecode(Uint8Array.of(2, 0)), { message: 'Unknown tx flag: 2' });
  });

  test("a stranger's payload may be neither long nor unpack to much more than it is", () => {
    // Writes an encoded string by hand: a marker byte, its length as four big-endian bytes, then
    // the letters. A length of 500,000 makes 500,005 bytes.
    const packedText = (length: number) => {
      const header = Buffer.of(0xdb, 0, 0, 0, 0);
      header.writeUint32BE(length, 1);
      return Buffer.concat([header, Buffer.alloc(length, 'a')]);
    };
    // The first is too long as it stands. The others are short, since one repeated letter packs
    // very well, but unpack to half a million bytes.
    const refused = [
      Buffer.concat([Buffer.of(0), packedText(1_100_000)]),
      ...[gzipSync, deflateSync, deflateRawSync].map((compress) =>
        Buffer.concat([Buffer.of(1), compress(packedText(500_000))]),
      ),
    ];
    for (const payload of refused) {
      assert.throws(() => txDecode(payload, { sender: 'stranger' }), /larger than/);
      // The same payload opens when no sender is named, so the refusal comes from the stranger's
      // limit and not from a malformed payload.
      assert.match(txDecode(payload), /^a{500000}/);
    }
    assert.match(txDecode(refused[1]!, { sender: 'member' }), /^a{500000}/);
    // Ordinary data that is well above the size where compression starts must still pass the
    // stranger's limit.
    const ordinary = Array.from({ length: 2000 }, () => `item ${Math.random()}`);
    assert.deepEqual(txDecode(txEncode(ordinary), { sender: 'stranger' }), ordinary);
  });
}

/**
 * The random source is shared by the whole process. Left in place, it would give later tests the
 * same bytes again and again.
 */
function fixRandomBytes(t: TestContext, byte: number): void {
  setPRNG((bytes) => bytes.fill(byte));
  t.after(() => setPRNG());
}
