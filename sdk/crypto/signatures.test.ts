import assert from 'node:assert/strict';
import { test } from 'node:test';
import { ed25519 } from '@noble/curves/ed25519.js';
import { fromJSONString, toJSONString } from '../util/serial-json';
import { decodeBase64, encodeBase64 } from './base64url';
import { canonicalJSONString } from './canonical-json';
import { installNativeCodecs } from './codecs';
import { newKeys } from './keys';
import {
  addSignatureToObject,
  openSignedObject,
  signedByKey,
  signMessageWithSecretKey,
  signObjectWithSecretKey,
  verifyObjectSignature,
} from './signatures';

const { publicKey, secretKey } = newKeys();

test('the canonical text is the same by the short way and the long one', () => {
  const shared = { z: null, y: -0 };
  const row = {
    b: [null, shared, shared],
    a: undefined,
    10: new Date(0),
    9: Uint8Array.of(1),
    B: '__NAN',
  };
  // Members are sorted as text, so 10 precedes 9, though JavaScript lists integer keys by number.
  // The undefined member is dropped, and the shared object is written out twice.
  const members =
    '"10":"__DATE 1970-01-01T00:00:00.000Z","9":"__UINT8ARRAY AQ==","B":"__NAN","b":[null,{"y":0},{"y":0}]';
  assert.equal(canonicalJSONString(row), `{${members}}`);
  assert.equal(
    canonicalJSONString({ ...row, c: [undefined, NaN, -Infinity] }),
    `{${members},"c":["__UNDEFINED","__NAN",null]}`,
  );
  // Sorting goes by the name as written: `$in` would precede `A`, but an underscore falls between
  // `A` and `a`.
  assert.equal(canonicalJSONString({ $in: 1, A: 2, a: 3 }), '{"A":2,"__DOLLAR_in":1,"a":3}');
});

test('whatever is signed still verifies after it has travelled', () => {
  // The sample with `__isNull` and a second member must come back whole, since only a marker
  // standing alone turns back into null.
  const samples = [null, undefined, 0, '', '\ud800', { __isNull: true, n: 1 }, [new Date(0)]];
  for (const contents of samples) {
    const travelled = toJSONString(signObjectWithSecretKey(contents, secretKey));
    assert.deepEqual(openSignedObject(fromJSONString(travelled)), contents);
  }
  assert.deepEqual(signObjectWithSecretKey(null, secretKey).contents, { __isNull: true });
  // A bare message reaches `textToBytes` unescaped, while contents are written as JSON first,
  // which escapes the surrogate.
  assert.throws(() => signMessageWithSecretKey('\ud800', secretKey), TypeError);
});

test('a small value that unfolds to a huge one is refused before it is written out', () => {
  let doubling: unknown[] = [];
  // Eighteen doublings take few arrays in memory but unfold to 2^18 = 262,144 empty lists.
  for (let level = 0; level < 18; level++) doubling = [doubling, doubling];
  const ring: unknown[] = [];
  ring.push(ring);
  for (const [hostile, message] of [
    [doubling, /repeats too much/],
    [Array(100).fill({ text: 'x'.repeat(100_000) }), /repeats too much/],
    [ring, /circular/],
  ] as const) {
    const contents = fromJSONString(toJSONString(hostile));
    assert.throws(() => openSignedObject({ contents, signature: '', publicKey }), message);
  }
  assert.ok(canonicalJSONString(['x'.repeat(5e6), Array(1000).fill({ role: 20 })]));
});

test('a changed, unsigned or badly signed row has no signer', () => {
  const row = addSignatureToObject({ role: 20 }, secretKey);
  assert.equal(signedByKey(row), publicKey);
  const raised = { ...row, role: 100 };
  assert.throws(() => verifyObjectSignature(raised), { message: 'Signature verification failed' });
  assert.throws(() => verifyObjectSignature({}), { message: 'Object has no signature to verify' });
  // The first three name no key. The last two do, with a signature of 3 bytes and one that is no
  // base64, and must yield undefined instead of throwing.
  const signatures = [undefined, 7, ':', `${publicKey}:AQID`, `${publicKey}:!`];
  for (const forged of [raised, ...signatures.map((signature) => ({ ...row, signature }))]) {
    assert.equal(signedByKey(forged), undefined);
  }
});

test('a signature over the members in their own order holds, even after a reordered copy', () => {
  const seed = decodeBase64(secretKey).subarray(0, 32);
  const detached = ed25519.sign(Buffer.from('{"b":1,"a":null}'), seed);
  const signature = `${publicKey}:${encodeBase64(detached)}`;
  const reordered = { a: null, b: 1, signature };
  const original = { b: 1, a: null, signature };
  // The reordered copy goes first on purpose. Its failure is remembered for the text with `a`
  // first, which is also the canonical text of the original, so the original passes only through
  // its own order, remembered separately.
  assert.deepEqual([signedByKey(reordered), signedByKey(original)], [undefined, publicKey]);
});

test('the library stands in for codecs that decline, and a row is verified once', (t) => {
  const verify = t.mock.fn(() => false);
  installNativeCodecs({ gzip: (b) => b, gunzip: (b) => b, sign: () => undefined, verify });
  const row = addSignatureToObject({ n: 1 }, secretKey);
  // The copy is another object with the same text, so its verdict comes from memory.
  assert.deepEqual([signedByKey(row), signedByKey({ ...row })], [publicKey, publicKey]);
  assert.equal(verify.mock.callCount(), 1);
});
