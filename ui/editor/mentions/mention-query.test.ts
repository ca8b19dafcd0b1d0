/*
 * Checks the pure functions behind the mention picker: finding a query before the caret, taking it
 * apart, choosing what to show of an answer, and finding the kinds that need a package name.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { MentionResult } from '../../../sdk/contracts/system/mentions-shape';
import { findMentionQuery, parseQuery, pickerOptions, sharedKinds } from './mention-query';

const result = (kind: string, more?: Partial<MentionResult>): MentionResult => ({
  ...{ kind, id: 'x', title: '', kindLabel: '', route: '', places: 1 },
  ...more,
});

test('a query is a trigger at the start of a word, and the words up to the caret', () => {
  // A row without a second entry expects no match. The two long rows stand on either side of the
  // limit of 75 units, where each letter here is one unit.
  for (const [text, query] of [
    ['<a', '<a'],
    ['see (@Ada L. Smith ', '@Ada L. Smith '],
    ['@bob and @émile', '@émile'],
    [`@${'a'.repeat(75)}`, `@${'a'.repeat(75)}`],
    [`@${'a'.repeat(76)}`],
    ['<'],
    ['a < b'],
    ['mail@host'],
    ['@two  spaces'],
    ['#undeclared'],
  ] as const) {
    // Only these two triggers are given, which is why "#undeclared" finds nothing.
    const match = findMentionQuery(text, ['@', '<']);
    assert.deepEqual(
      match && [match.matchingString, text.slice(match.leadOffset)],
      query ? [query, query] : null,
      text,
    );
  }
});

test('a word before the first colon narrows the kind', () => {
  // In "<:a" the word before the colon is empty, and in "<a b:c" it holds a space, so both keep
  // their colon as text.
  assert.deepEqual(['#to-do:call: back', '<:a', '<a b:c', '<task'].map(parseQuery), [
    { trigger: '#', kindFilter: 'to-do', text: 'call: back' },
    { trigger: '<', text: ':a' },
    { trigger: '<', text: 'a b:c' },
    { trigger: '<', text: 'task' },
  ]);
});

test('an id waits for its own answer, and is not picked for the user when several kinds have it', () => {
  const id = 'a'.repeat(25);
  const query = `<${id}`;
  const results = [result('task', { id }), result('note', { id })];
  // The answer still belongs to "<a", so nothing is shown. In the next check the answer fits: the
  // user with id "x" drops out, and two records remain, too many for an autoPick.
  assert.deepEqual(pickerOptions(query, { query: '<a', results }, null), { results: [] });
  assert.deepEqual(pickerOptions(query, { query, results: [...results, result('user')] }, null), {
    results,
  });
});

test('only a kind that comes from several packages is shared', () => {
  const results = [
    ...['a', 'b'].map((packageId) => result('note', { packageId })),
    ...['a', 'a', undefined].map((packageId) => result('task', { packageId })),
  ];
  // The tasks name one package twice and once none, which makes a single package.
  assert.deepEqual([...sharedKinds(results)], ['note']);
});
