/*
 * Tests that the worker's and the guest's codecs share one payload format while each raises its
 * own kind of error. Values go through encoding and decoding, and hand-written JSON goes straight
 * to decoding, to reach forms that the writer does not produce. Expected errors stand in tables
 * whose cases a loop gives to both codecs, with separate checks where the two differ.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createGuestCodec } from '../guest/codec';
import { TAG_KEY } from './format';
import { decodeWirePayload, encodeWirePayload, encodeWireValue } from './wire-codec';

/**
 * Undefined is no usable limit, so this codec takes the default of 65,536 characters.
 */
const guest = createGuestCodec(undefined);
/**
 * A number inside this many lists: nested(2) is [[1]].
 */
const nested = (depth: number): unknown => (depth === 0 ? 1 : [nested(depth - 1)]);
const tagged = (...content: unknown[]) => JSON.stringify({ [TAG_KEY]: content });
const byte = new Uint8Array(1);

test('a payload has the agreed form, and both codecs read what the other writes', () => {
  // The record has the tag key as a member of its own, so the whole of it must be written in the
  // escaped form.
  const value = {
    at: new Date(0),
    files: [new Uint8Array([1]), new Uint8Array([2])],
    [TAG_KEY]: 1,
  };
  const entries = [
    ['at', { [TAG_KEY]: ['date', '1970-01-01T00:00:00.000Z'] }],
    ['files', [{ [TAG_KEY]: ['bytes', 0] }, { [TAG_KEY]: ['bytes', 1] }]],
    [TAG_KEY, 1],
  ];
  const payload = { json: tagged('object', entries), bytes: value.files };
  assert.deepEqual(encodeWirePayload(value), payload);
  assert.deepEqual(guest.encode(value), payload);
  assert.deepEqual(decodeWirePayload(payload.json, payload.bytes), value);
  assert.deepEqual(guest.decode(payload.json, payload.bytes), value);
});

test('a copy is plain data that shares nothing, whatever its keys are called', () => {
  class Point {
    x = 1;
  }
  // A Buffer is a subclass of Uint8Array, and 8.64e15 is the last moment that a Date can hold,
  // with a year of more than four digits in its text.
  const shared = { bytes: Buffer.from([1]), far: new Date(8.64e15) };
  const awkward = JSON.parse('{"__proto__":{"a":1},"constructor":2}');
  // The outermost list in deep lies at depth 1, so its number lies at depth 32, exactly the limit.
  // The same object twice side by side is no cycle.
  const value = { twice: [shared, shared], point: new Point(), awkward, deep: nested(31) };
  const plain = { bytes: new Uint8Array([1]), far: shared.far };
  const { json, bytes } = encodeWirePayload(value);
  const copies = [encodeWireValue(value), decodeWirePayload(json, bytes)];
  // Changed after both copies were made: a copy that still shared memory with the source or the
  // payload would show a 9.
  shared.bytes[0] = 9;
  bytes[0]![0] = 9;
  for (const copy of copies)
    assert.deepEqual(copy, { ...value, twice: [plain, plain], point: { x: 1 } });
});

test('the size limit is exact, and counts escapes and the base64 length of bytes', () => {
  const bytesOverhead = tagged('bytes', 0).length;
  // Room for the tagged record and four characters of base64: three bytes fit, but four bytes need
  // eight characters.
  const limits = { maxDepth: 1, maxChars: bytesOverhead + 4 };
  for (const encode of [encodeWireValue, encodeWirePayload]) {
    // The two quotes bring this to exactly 65,536.
    encode('x'.repeat(65_534));
    encode(new Uint8Array(3), limits);
    assert.throws(() => encode('x'.repeat(65_535)), /exceeds max chars of 65536$/);
    // JSON writes each of these characters as six, so 10,923 of them take 65,538 and the quotes
    // two more.
    assert.throws(() => encode('\0'.repeat(10_923)), /exceeds max chars/);
    assert.throws(() => encode(new Uint8Array(4), limits), /exceeds max chars/);
  }
  const tooLarge = () => decodeWirePayload(tagged('bytes', 0), [new Uint8Array(4)], limits);
  assert.throws(tooLarge, /Wire JSON exceeds max chars/);
  // Each row pairs a limit as given with the one that applies. 0 and 2 ** 26 + 1 are out of range
  // and give way to the default.
  for (const [endowed, maxChars] of [
    [10, 10],
    [0, 65_536],
    [2 ** 26 + 1, 65_536],
  ] as const) {
    const codec = createGuestCodec(endowed);
    assert.throws(() => codec.encode('x'.repeat(maxChars)), RegExp(`max chars of ${maxChars}$`));
    // Blank text would also fail to parse, so this message shows that the length is checked first.
    assert.throws(() => codec.decode(' '.repeat(maxChars + 1), []), /Wire JSON exceeds max chars/);
  }
});

test('each codec refuses what cannot cross, in its own words', () => {
  const cycle: unknown[] = [];
  cycle.push({ cycle });
  // A copy of it all would have a billion values.
  let doubled: unknown = null;
  // At 30 levels the depth limit does not stop it, so the count of values has to.
  for (let depth = 0; depth < 30; depth++) doubled = [doubled, doubled];
  const refusals: [unknown, string, string?][] = [
    [nested(33), 'Wire value exceeds max depth of 32'],
    [Number.NaN, 'Wire value rejects non-finite numbers', 'Value contains non-finite number'],
    [
      { a: undefined },
      'Wire value rejects type: undefined',
      'Value contains non-JSON type: undefined',
    ],
    [[() => {}], 'Wire value rejects type: function', 'Value contains non-JSON type: function'],
    [1n, 'Wire value rejects type: bigint', 'Value contains non-JSON type: bigint'],
    [cycle, 'Wire value rejects cyclic structures'],
    [doubled, 'Wire value exceeds max chars of 65536'],
    [new Date(Number.NaN), 'Wire value rejects invalid Date'],
    [new Map(), 'Wire value rejects non-plain objects'],
    [new Uint16Array(1), 'Wire value rejects non-plain objects'],
  ];
  for (const [value, message, guestMessage = message] of refusals) {
    assert.throws(() => encodeWireValue(value), { name: 'Error', message });
    assert.throws(() => guest.encode(value), { name: 'TypeError', message: guestMessage });
  }
});

test('a forged payload is refused', () => {
  const binary = 'Wire JSON contains invalid binary data';
  const forBoth: [string, unknown, string][] = [
    ['1', {}, 'Wire binary data must be an array'],
    ['1e400', [], 'Wire JSON contains an unsupported value'],
    [JSON.stringify(nested(33)), [], 'Wire value exceeds max depth of 32'],
    [
      JSON.stringify({ [TAG_KEY]: ['date', ''], a: 1 }),
      [],
      'Wire JSON contains an invalid tagged value',
    ],
    [tagged('date'), [], 'Wire JSON contains an invalid tagged value'],
    [tagged('date', '2020-01-01T00:00:00Z'), [], 'Wire JSON contains an invalid Date'],
    [tagged('date', null), [], 'Wire JSON contains an invalid Date'],
    [`[${tagged('bytes', 0)},${tagged('bytes', 0)}]`, [byte], binary],
    [tagged('bytes', 'length'), [byte], binary],
    [tagged('object', {}), [], 'Wire JSON contains an invalid escaped object'],
    [tagged('object', [[1, 2]]), [], 'Wire JSON contains an invalid escaped object entry'],
    [tagged('map', []), [], 'Wire JSON contains unknown tag: map'],
    ['null', [byte], 'Wire JSON leaves binary data unused'],
  ];
  for (const [json, bytes, message] of forBoth) {
    assert.throws(() => decodeWirePayload(json, bytes), { name: 'Error', message });
    assert.throws(() => guest.decode(json, bytes), { name: 'TypeError', message });
  }
  assert.throws(() => decodeWirePayload(1, []), { message: 'Wire JSON must be a string' });
  // One character of JSON cannot refer to two arrays, so this fails before the JSON is parsed.
  assert.throws(() => decodeWirePayload('1', [byte, byte]), { message: binary });
  const pretender = { [Symbol.toStringTag]: 'Uint8Array', length: 1 };
  assert.throws(() => decodeWirePayload(tagged('bytes', 0), [pretender]), { message: binary });
  assert.throws(() => decodeWirePayload('{', []), /Wire JSON parse failed: /);
  assert.throws(() => guest.decode('{', []), SyntaxError);
});
