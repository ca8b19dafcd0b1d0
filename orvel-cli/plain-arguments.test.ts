/*
 * Checks how `readPlainTexts` turns texts back into bytes and dates: by their tag where a field
 * takes any value, by the declared type elsewhere.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { readPlainTexts } from './plain-arguments';

test('where a tool takes any value, only the tags of bytes and dates are no texts', () => {
  const given = [
    '__NAN',
    '__ERROR handling__',
    '__DATE 2027-01-31T08:00:00.000Z',
    '__UINT8ARRAY AQ==',
  ];
  // `AQ==` is base64 for the single byte 1. Neither of the first two starts with a tag that `TAGS`
  // lists.
  const read = [...given.slice(0, 2), new Date('2027-01-31T08:00:00.000Z'), new Uint8Array([1])];
  const fields = [{ name: 'note', type: 'any' as const }];
  assert.deepEqual(readPlainTexts(fields, { note: { given } }), { note: { given: read } });
});

test('a date is read wherever one is declared, and left to the host to refuse if it is unclear', () => {
  const days = { name: 'days', type: 'Date' as const, isArray: true };
  const plan = { name: 'plan', type: 'object' as const, fields: [days] };
  const given = ['31 December 2026 UTC', '2026-12-31', '31 December', '3/1/2027', 'soon'];
  // The last three stay strings: '31 December', for one, lacks a year.
  const read = [new Date('2026-12-31'), new Date('2026-12-31'), ...given.slice(2)];
  assert.deepEqual(readPlainTexts([plan], { plan: { days: given } }), { plan: { days: read } });
});
