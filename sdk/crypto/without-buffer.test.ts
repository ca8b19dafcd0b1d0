/*
 * Loads the base64 and JSON helpers without a global `Buffer` and compares their results with the
 * host's.
 */
import assert from 'node:assert/strict';
import { randomBytes } from 'node:crypto';
import { test } from 'node:test';

test('the window, which has no Buffer, writes and reads the same base64 as the host', async () => {
  const hostBuffer = Buffer;
  // This must precede the imports, and they must be dynamic: static ones would load while `Buffer`
  // still exists.
  Reflect.deleteProperty(globalThis, 'Buffer');
  const { decodeBase64, encodeBase64 } = await import('./base64url');
  const { fromJSON, toJSON } = await import('../util/serial-json');
  globalThis.Buffer = hostBuffer;

  for (const length of [0, 1, 2, 300_000]) {
    const buffer = randomBytes(length);
    const bytes = new Uint8Array(buffer);
    assert.equal(encodeBase64(bytes), buffer.toString('base64url'));
    assert.equal(toJSON(bytes), `__UINT8ARRAY ${buffer.toString('base64')}`);
    assert.deepEqual(decodeBase64(buffer.toString('base64url')), bytes);
    assert.deepEqual(fromJSON(`__BUFFER ${buffer.toString('base64')}`), bytes);
  }
  // The space and `!` are skipped, and the leftover fifth character adds no byte.
  assert.deepEqual(fromJSON('__UINT8ARRAY AQ ID!A'), Uint8Array.of(1, 2, 3));
});
