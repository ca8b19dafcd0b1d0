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
  const read = [...given.slice(0, 2), new Date('2027-01-31T08:00:00.000Z'), new Uint8Array([1])];
  const fields = [{ name: 'note', type: 'any' as const }];
  assert.deepEqual(readPlainTexts(fields, { note: { given } }), { note: { given: read } });
});
