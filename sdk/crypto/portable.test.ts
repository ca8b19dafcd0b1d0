/*
 * Runs the shared cryptography suite, then pins down which base64 texts are read and which are
 * refused.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { testCryptography } from '../../test/support/cryptography-suite';
import { decodeBase64, encodeBase64 } from './base64url';

testCryptography();

test('base64 is written for URLs and read in both alphabets, and nothing else passes', () => {
  const bytes = Uint8Array.of(251, 255);
  assert.equal(encodeBase64(bytes), '-_8');
  for (const text of ['-_8', '+/8=']) assert.deepEqual(decodeBase64(text), bytes);
  // Refused in turn: five characters, padding inside the text, padding after a full group, a space
  // and a line break.
  for (const text of ['AAAAA', 'AA=A', 'AAAA=', 'AA A', 'AAA\n']) {
    assert.throws(() => decodeBase64(text), { message: 'invalid encoding' });
  }
  assert.throws(() => decodeBase64(JSON.parse('1')), {
    message: 'decodeBase64 expected a string but received number',
  });
});
