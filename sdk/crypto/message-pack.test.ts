/*
 * Exercises the pass that walks a packed payload before the library decodes it: it must step over
 * each format exactly, stop at truncated input, notice byte order marks and count values against
 * the sender's limit.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { ExtData, encode } from '@msgpack/msgpack';
import { decodeMessagePack } from './message-pack';
import { txDecode, txEncode } from './payload';

const ENDS_EARLY = /Payload ends before all its values/;

test('every kind of value is stepped over exactly', () => {
  // The sizes fall on both sides of the format limits, such as 15 and 16 for lists, or 300 and
  // 70,000 for one-, two- and four-byte lengths.
  const sizes = [0, 1, 2, 3, 4, 8, 15, 16, 40, 300, 70_000];
  const values = [
    ...[null, true, 1.5, 5, -5, 200, -100, 6e4, -3e4, 4e9, -2e9, 2 ** 50, -(2 ** 50)],
    ...sizes.flatMap((size) => [
      'x'.repeat(size),
      new Uint8Array(size),
      new ExtData(1, new Uint8Array(size)),
      Array(size).fill(0),
      Object.fromEntries(Array.from({ length: size }, (_, index) => [`k${index}`, 0])),
    ]),
  ];
  for (const value of values) {
    const packed = encode([value, 0]);
    decodeMessagePack(packed);
    // The cut removes just the final 0. Stepping too far would fail the whole payload above;
    // stepping too short would let this one pass.
    assert.throws(() => decodeMessagePack(packed.subarray(0, -1)), ENDS_EARLY);
  }
});

test('a payload that only announces long lists is refused before room is made for them', () => {
  // A list header with a four-byte length: 0x01c9c380 is 30,000,000.
  const thirtyMillion = [0xdd, 0x01, 0xc9, 0xc3, 0x80];
  assert.throws(() => txDecode(Uint8Array.of(0, ...thirtyMillion, ...thirtyMillion)), ENDS_EARLY);
});

test('a text keeps its byte order mark, however long it is', () => {
  // With the mark, the texts take 3, 83, 603 and 140,003 bytes, one for each text format.
  for (const length of [0, 40, 300, 70_000]) {
    const text = `\ufeff${'é'.repeat(length)}`;
    const value = { files: [{ text }], bytes: Uint8Array.of(1), buffer: Buffer.of(2), n: 3 };
    assert.deepEqual(txDecode(txEncode(value, { binaryBytes: true })), value);
  }
});

test('a small payload that unpacks to very many values is refused, and of others to many', () => {
  const ofMillions = txEncode(Array(2_000_000).fill(0));
  assert.ok(ofMillions.length < 100_000);
  assert.throws(() => txDecode(ofMillions), /more than 2000000 values/);
  // No list here exceeds 65,536, but nested they make 1 + 300 + 90,000 values, since the repeated
  // list is counted each time.
  const shared = Array(300).fill(0);
  for (const value of [Array(70_000).fill(0), Array(300).fill(shared)]) {
    const payload = txEncode(value);
    assert.deepEqual(txDecode(payload), value);
    assert.throws(() => txDecode(payload, { sender: 'member' }), /more than 65536 values/);
  }
});
