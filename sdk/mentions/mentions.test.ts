/*
 * Checks how mentions are written, read, shortened and offered: as links, as inline tokens and as
 * sources that a package declares. Links are written and read back, which holds both sides to one
 * format. Cuts are compared with plain slices of the text, previews with fixed words. The source
 * tests start from one valid declaration and change it, so that a failure points at the changed
 * setting.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { cutBetweenMentions } from './cut';
import { mentionKindFilterMatches } from './kinds';
import { formatMentionLink, mentionUrl, parseMentionLink, parseMentionUrl } from './links';
import { mentionPreviewText } from './preview';
import { mentionSourceRoute, validateMentionSource } from './sources';
import { getAllMentions } from './tokens';
import { mentionTriggersInUse } from './triggers';

// Parentheses in the id are percent-encoded too, since a bare `)` would end the link early. The
// label comes back trimmed, with its line break as a space, and a mention without a label shows
// its kind.
test('any id and label survive a link', () => {
  const mention = { kind: 'note', id: 'a b(1)é😀', label: ' [x]\n*y* \\ ' };
  const link = formatMentionLink(mention);
  assert.equal(link, String.raw`[\[x\] \*y\* \\](orvel://note/a%20b%281%29%C3%A9%F0%9F%98%80)`);
  assert.deepEqual(parseMentionLink(link), { ...mention, label: '[x] *y* \\' });
  assert.equal(formatMentionLink({ kind: 'user', id: 'a' }), '[user](orvel://user/a)');
});

test('what is no mention is neither written nor read', () => {
  assert.throws(() => mentionUrl({ kind: 'A', id: 'a' }), { message: `"A" isn't a mention kind` });
  assert.throws(
    () => mentionUrl({ kind: 'note', id: 'a'.repeat(201) }),
    /an id of 1-200 characters/,
  );
  // `%E0%A4` is a UTF-8 sequence cut short and `%` is no escape at all. Both make
  // `decodeURIComponent` throw, yet the parsers must answer undefined.
  for (const id of ['', 'a b', '%E0%A4', '%', 'a'.repeat(201)]) {
    assert.equal(parseMentionUrl(`orvel://note/${id}`), undefined, id);
    assert.equal(parseMentionLink(`[a](orvel://note/${id})`), undefined, id);
  }
  assert.equal(parseMentionLink('[a](orvel://note/a) and more'), undefined);
});

test('inline tokens are found with and without an id', () => {
  const id = 'a'.repeat(25);
  // The third token fails as a whole: what follows the last colon is either exactly 25 characters
  // or nothing.
  assert.deepEqual(getAllMentions(`<@user:Ada_L:${id}> <$tool:x:> <@user:y:short>`), [
    { kind: 'user', name: 'Ada L', id },
    { kind: 'tool', name: 'x', id: undefined },
  ]);
});

test('a preview keeps only the words, and never half a character', () => {
  // In the last case the text has 7 UTF-16 units and may keep 5. One goes to the ellipsis, and the
  // fourth would be the first half of 😀, so it is dropped, and then the space before it.
  const cases: [string, string, number?][] = [
    ['# Plan\n- [x] ask [Ada \\[1\\]](orvel://user/a)\n2) <@user:Bo_B:>', 'Plan ask Ada [1] Bo B'],
    ['> **a** ![b](c.png) ~~c~~\n```ts\n`d` \\*\n```', 'a b c d *'],
    ['x'.repeat(300), `${'x'.repeat(279)}…`],
    ['ab 😀😀', 'ab…', 5],
  ];
  for (const [text, preview, max] of cases) assert.equal(mentionPreviewText(text, max), preview);
});

test('a text of brackets is cut as quickly as any other', () => {
  const startedAt = performance.now();
  for (let row = 0; row < 100; row++) cutBetweenMentions('['.repeat(20_000), 5000);
  assert.ok(performance.now() - startedAt < 2000);
});

test('a cut leaves out a mention that it would split, and nothing else', () => {
  const link = formatMentionLink({ kind: 'user', id: 'é'.repeat(200), label: 'Di [1] <b>' });
  for (const mention of [link, `<@user:Di_B:${'a'.repeat(25)}>`]) {
    // Two backslashes are one escaped backslash, so the bracket after them still opens a link.
    const text = `[ ] a < b \\\\${mention} and ${mention}`;
    const start = text.indexOf(mention);
    const end = start + mention.length;
    // The second mention begins at `end + 5`, so these lengths can split the first one only. A cut
    // exactly at `start` or `end` splits nothing.
    for (let length = 0; length < end + 5; length++) {
      const isSplit = length > start && length < end;
      assert.equal(cutBetweenMentions(text, length), text.slice(0, isSplit ? start : length));
    }
  }
  // Each link takes 44 characters, and a space follows. The preview cuts at 4 * 280 = 1120, inside
  // the 25th link (1080 to 1124), and no piece of that link may show.
  const many = Array.from({ length: 30 }, () => `[Di](orvel://user/${'a'.repeat(25)})`).join(' ');
  assert.match(mentionPreviewText(many), /^(Di ?)+$/);
});

test('typed kinds match in the plural, and only declared triggers join the built-in ones', () => {
  // The empty kind in the list must not be met by '' or by 's', which would be its plural.
  const filters = [' Boxes ', 'stories', 'notes', 'note', '', 's', 'not'];
  assert.deepEqual(
    filters.filter((filter) => mentionKindFilterMatches(filter, ['box', ' Story', 'note', ''])),
    filters.slice(0, 4),
  );
  assert.deepEqual(mentionTriggersInUse(['!', '#', '#']), ['@', '<', '#']);
  assert.deepEqual(mentionTriggersInUse([]), ['@', '<']);
});

const fields = [
  { name: 'title', type: 'string' },
  { name: 'tags', type: 'string', isArray: true },
];
const source = { kind: 'task', label: 'Tasks', titleField: 'title', route: 'app?itemId={id}' };

test('a mention source is refused by the first rule it breaks', () => {
  const cases: [object, string][] = [
    [{ color: 1 }, '.color is not a mention source setting'],
    [{ kind: 'T' }, '.kind must be 2-24 lowercase'],
    [{ kind: 'user' }, '.kind "user" is kept by the system'],
    [{ trigger: '@' }, '.trigger must be "#"; leave it out'],
    [{ label: ' ' }, '.label must be 1-40 characters'],
    [{ iconClassName: '"><' }, '.iconClassName must be CSS class names'],
    [{ titleField: undefined }, ".titleField must name one of the table's fields"],
    [{ previewField: 'tags' }, '.previewField "tags" must be a string field'],
    [{ doneValues: [] }, '.doneValues needs statusField'],
    [{ statusField: 'title', doneValues: [1] }, '.doneValues must be at most 20 strings'],
    ...['../{id}', 'a/..?{id}', '/{id}', 'app'].map((route): [object, string] => [
      { route },
      '.route must be a path in the package',
    ]),
  ];
  for (const [change, message] of cases) {
    assert.throws(
      () => validateMentionSource({ ...source, ...change }, fields, 'T'),
      (error: Error) => error.message.startsWith(`T${message}`),
      message,
    );
  }
  assert.throws(() => validateMentionSource([], fields, 'T'), { message: 'T must be an object' });
});

test('the settings of a newer build can be ignored, and a route opens the row', () => {
  const full = { ...source, trigger: '#', statusField: 'title', doneValues: ['done'] };
  assert.deepEqual(validateMentionSource(full, fields, 'T'), full);
  const newer = { ...source, color: 1, trigger: '@' };
  assert.deepEqual(
    validateMentionSource(newer, fields, 'T', { ignoreUnknownSettings: true }),
    source,
  );
  // In a replacement string `$&` stands for the matched text, so the id has to be encoded before
  // it is put in.
  assert.equal(mentionSourceRoute('p', 'a/{id}?b={id}', '$&'), 'package-nav/p/a/%24%26?b=%24%26');
});
