/*
 * Fixes the text form of values that plain JSON loses, such as dates, bytes, `undefined` and
 * shared or circular references, and checks that it reads back. Values go there and back through
 * `toJSONString` and `fromJSONString`, or through `toJSON` and `fromJSON`, which stop short of the
 * final text. Some tests feed in hand-made markers and expect an empty value, the plain text or an
 * error. `stableStringify`, which writes key-sorted text without markers, is tested beside them.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { fromJSON, fromJSONString, toJSON, toJSONKeepingBytes, toJSONString } from './serial-json';
import { stableStringify } from './stable-stringify';

const shared = { n: 1 };
const sharedList = [1];
/**
 * Contains itself between two other keys, which shows where `__this_ref` is written: at the point
 * where the object is first met again.
 */
const loop: Record<string, unknown> = { before: 1 };
loop.self = loop;
loop.after = 2;
const ring: unknown[] = ['a'];
ring.push(ring, ring);

test('each value has its fixed text, and reads back from it', () => {
  // Containers are numbered from 1 in the order they are met: the root is 1, `skipped` 2 and
  // `shared` 3, hence `obj_3`. The byte view must give only its own two bytes, 251 and 255, as
  // `+/8=`.
  const cases: [unknown, string][] = [
    [[NaN, Infinity, undefined, null, '__x'], '["__NAN","__INFINITY","__UNDEFINED",null,"__x"]'],
    [{ absent: undefined }, '{"absent":"__UNDEFINED"}'],
    [new Date('2024-01-02T03:04:05.678Z'), '"__DATE 2024-01-02T03:04:05.678Z"'],
    [/a\/b/gi, '"__REGEXP /a\\\\/b/gi"'],
    [/C:\\Program/, '"__REGEXP /C:\\\\\\\\Program/"'],
    [Uint8Array.of(0, 251, 255, 0).subarray(1, 3), '"__UINT8ARRAY +/8="'],
    [Buffer.from([1, 2, 3]), '"__BUFFER AQID"'],
    [{ $gt: '$gt', a$: 1 }, '{"__DOLLAR_gt":"$gt","a$":1}'],
    [
      { skipped: [], a: shared, b: shared },
      '{"skipped":[],"a":{"n":1,"__this_ref":"__duplicate_ref_obj_3"},"b":"__duplicate_ref_obj_3"}',
    ],
    [[sharedList, sharedList], '[["__this_ref:__duplicate_ref_ary_2",1],"__duplicate_ref_ary_2"]'],
    [
      loop,
      '{"before":1,"__this_ref":"__duplicate_ref_obj_1","self":"__duplicate_ref_obj_1","after":2}',
    ],
    [
      ring,
      '["__this_ref:__duplicate_ref_ary_1","a","__duplicate_ref_ary_1","__duplicate_ref_ary_1"]',
    ],
  ];
  for (const [value, text] of cases) {
    assert.equal(toJSONString(value), text);
    assert.deepEqual(fromJSONString(text), value);
    // `deepEqual` would accept two equal copies in place of one shared object; writing the value
    // again tells them apart.
    assert.equal(toJSONString(fromJSONString(text)), text, 'what was shared is shared again');
  }
});

test('what is nested too deeply to be read back is not written either', () => {
  for (const isList of [true, false]) {
    let value: unknown = 1;
    for (let depth = 0; depth < 100_000; depth++) value = isList ? [value] : { value };
    assert.throws(() => toJSONString(value), RangeError);
  }
});

test('a reference that comes before its target is filled in', () => {
  const read = fromJSONString<{ a: object; b: object }>(
    '{"b":"__duplicate_ref_obj_2","a":{"n":1,"__this_ref":"__duplicate_ref_obj_2"}}',
  );
  assert.equal(read.a, read.b);
  assert.deepEqual(read.b, { n: 1 });
});

test('a reference without a target of its kind reads as empty and warns once', (t) => {
  const warn = t.mock.method(console, 'warn', () => {});
  // The object is marked with the number of a list, so it does not serve as the target and the
  // reference becomes `[]`.
  const converted = ['__duplicate_ref_ary_7', { n: 1, __this_ref: '__duplicate_ref_ary_7' }];
  assert.deepEqual(fromJSON(converted), [[], { n: 1 }]);
  fromJSON(converted);
  const warnings = () => warn.mock.calls.map((call) => String(call.arguments[0]));
  assert.deepEqual(warnings(), [
    '[serial-json] shared-reference marker __duplicate_ref_ary_7 has no target in the decoded value, so it decodes empty',
  ]);
  fromJSON(`__duplicate_ref_${'x'.repeat(1000)}`); // another device can choose the text
  assert.ok(warnings()[1]!.length < 400);
});

test('a text that could be taken for something else comes back as it was', () => {
  const texts = [
    '__NAN',
    '__INFINITY',
    '__UNDEFINED',
    '__REGEXP /a/',
    '__DATE of birth__: 1 May',
    '__ERROR handling__ matters',
    '__BUFFER x',
    '__UINT8ARRAY x',
    '__duplicate_ref_obj_1',
    '__this_ref:__duplicate_ref_ary_1',
    '__TEXT __NAN',
  ];
  for (const text of texts) {
    for (const value of [text, [text], { text }]) {
      assert.deepEqual(fromJSONString(toJSONString(value)), value);
      assert.deepEqual(fromJSON(toJSONKeepingBytes(value)), value);
    }
  }
  // Near misses of the markers, and `__FUNCTION`, which is not read back as a function, are
  // written unchanged.
  const others = ['__NAN!', '__bold__', '__TEXT', '__TEXT message__', '__FUNCTION x'];
  assert.deepEqual(toJSON(others), others);
});

test('"__proto__" never becomes a prototype, in either direction', () => {
  // `JSON.parse` makes `__proto__` an own key, where an object literal would set the prototype.
  const hostile = JSON.parse('{"__proto__":{"isAdmin":true},"n":1}');
  assert.deepEqual(fromJSON(hostile), { n: 1 });
  assert.deepEqual(toJSON(hostile), { n: 1 });
});

test('the values that do not come back whole', () => {
  const error = new Error('boom');
  const read = fromJSON<Error>(toJSON(error));
  assert.deepEqual([read.message, read.stack], ['', error.stack]);
  assert.equal(toJSONString([-Infinity, new Map([[1, 2]])]), '[null,{}]');
  // At the root NaN stays a number, unlike inside a list; the strict `assert.equal` takes NaN as
  // equal to itself.
  assert.equal(toJSON(NaN), NaN);
  assert.deepEqual(fromJSON('__REGEXP /open'), /(?:)/);
  const slowToCompile = ['__REGEXP /\\p{L}/u', `__REGEXP /${'a'.repeat(1000)}/`];
  assert.deepEqual(fromJSON(slowToCompile), slowToCompile);
  assert.throws(() => toJSON(new Date(NaN)), RangeError);
});

test('what only a page has is written as text, and stays text', (t) => {
  class Element {
    outerHTML = '<p>a</p>';
  }
  const window = new (class Window {})();
  Object.assign(globalThis, { Element, window });
  // Takes the fake page away again, so that later tests run without one.
  t.after(() => ['Element', 'window'].map((name) => Reflect.deleteProperty(globalThis, name)));
  assert.deepEqual(fromJSON(toJSON([Math.max, new Element(), window])), [
    `__FUNCTION ${Math.max}`,
    '__HTML <p>a</p>',
    '__WINDOW',
  ]);
});

test('binary encoders get and give the bytes themselves', () => {
  const bytes = Uint8Array.of(1);
  assert.equal(fromJSON<unknown[]>(toJSONKeepingBytes([bytes]))[0], bytes);
});

test('key-sorted text sorts by code unit, and refuses only true cycles', () => {
  // Keys sort as text: `10` before `9`, and `B` before `b`. `undefined` is dropped as a property
  // but becomes null in a list.
  const value = { b: [undefined, NaN, 1e21], 9: new Date(0), 10: '\ud800', B: null, a: undefined };
  assert.equal(
    stableStringify(value),
    '{"10":"\\ud800","9":"1970-01-01T00:00:00.000Z","B":null,"b":[null,null,1e+21]}',
  );
  assert.equal(stableStringify([shared, shared]), '[{"n":1},{"n":1}]');
  assert.throws(() => stableStringify(loop), TypeError);
});

test('a text of a few bytes that stands for a trillion values is refused', () => {
  let shared: unknown = [];
  // Each level doubles what is written out, so 40 levels stand for 2^40 values while the text
  // grows by a few markers a level.
  for (let level = 0; level < 40; level++) shared = [shared, shared];
  const text = toJSONString(shared);
  assert.ok(text.length < 5000);
  assert.throws(() => fromJSONString(text), /repeats too much/);
  // One row shared 1000 times stands for 500,000 numbers and is still accepted.
  const grid = Array(1000).fill(Array(500).fill(0));
  assert.deepEqual(fromJSONString(toJSONString(grid)), grid);
});
