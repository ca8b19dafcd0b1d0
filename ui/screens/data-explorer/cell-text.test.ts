/*
 * Checks that cellText cuts byte arrays after 256 entries and strings after 20000 characters,
 * adding the full length, and leaves shorter values whole.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { cellText } from './cell-text';

test('a value is shown whole, unless it is too long to draw', () => {
  for (const [value, expected] of [
    [0, /^0$/],
    [Uint8Array.of(7), /^\{\n {2}"0": 7\n\}$/],
    [new Uint8Array(300_000), /"255": 0\n\}… \(300000 bytes\)$/],
    ['x'.repeat(20_000), /^x{20000}$/],
    ['x'.repeat(5_000_000), /^x{20000}… \(5000000 characters\)$/],
  ] as const) {
    assert.ok(expected.test(cellText(value)), String(expected));
  }
});
