/*
 * Checks text and colour together at the limits and between them, including a missing size,
 * rounding (1536 bytes are 1.5 KB, so "2 KB") and a size beyond the largest unit.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { sizeClassName, sizeText } from './table-size';

test('a size is rounded in its largest unit, and coloured from each limit on', () => {
  const MB = 1024 ** 2;
  for (const [bytes, text, color] of [
    [undefined, '-', /secondary/],
    [0, '0 B', /secondary/],
    [1536, '2 KB', /secondary/],
    [10_240, '10 KB', /primary/],
    [10 * MB, '10 MB', /warning/],
    [100 * MB, '100 MB', /danger/],
    [2 * MB * MB, '2048 GB', /danger/],
  ] as const) {
    assert.equal(sizeText(bytes), text);
    assert.match(sizeClassName(bytes), color);
  }
});
