/*
 * Checks that only palette colours count as declared: 'cyan', '' and undefined fall back to the
 * hash of 'abc/notes', which picks 'slate'.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { resolveAppColor } from './app-colors';

test('a declared colour of the palette wins; else the names decide', () => {
  const colors = ['teal', 'cyan', '', undefined].map((color) =>
    resolveAppColor('abc', { name: 'notes', color }),
  );
  assert.deepEqual(colors, ['teal', 'slate', 'slate', 'slate']);
});
