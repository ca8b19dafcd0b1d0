/*
 * Pins down how credential records are read, given a database key, rotated and written back. The
 * expected values are spelled out as literals or computed with node's own crypto, so a change to
 * the stored form or to the derivation of the old database key fails here.
 */
import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import { test } from 'node:test';
import { MIN_ID } from '../util/ids';
import {
  completeCredentialRewrap,
  normalizeCredentialRecord,
  parseCredentialRecord,
  rotateCredentialRecord,
  serializeCredentialRecord,
} from './credential-record';

const legacy = (secretKey: string) => ({
  userId: 'u',
  secretKey,
  dbSecret: createHash('sha256').update(secretKey).digest('base64url'),
});

test('both stored forms are read, and damaged optional members fall away', () => {
  // The extra note must survive: the schema for previous keys only decides which entries stay and
  // does not rebuild them.
  const kept = { publicKey: 'p', replacedAt: 't', note: 1 };
  const json = (members: object) => JSON.stringify({ userId: 'u', secretKey: 'k', ...members });
  // The first separator splits the old form, so 'u::k::l' gives user 'u' and secret 'k::l'.
  const cases: [string, object][] = [
    [' u::k\n', legacy('k')],
    ['u::k::l', legacy('k::l')],
    [json({ dbSecret: '', previousPublicKeys: [], rewrapFrom: { publicKey: 'p' } }), legacy('k')],
    [json({ dbSecret: 1, previousPublicKeys: 'p', rewrapFrom: null }), legacy('k')],
    [
      json({ dbSecret: 'd', previousPublicKeys: [null, { publicKey: 'q' }, kept] }),
      { userId: 'u', secretKey: 'k', dbSecret: 'd', previousPublicKeys: [kept] },
    ],
  ];
  for (const [text, record] of cases) assert.deepEqual(parseCredentialRecord(text), record);
  // '{u::k' is null because a leading brace commits the text to JSON, with no second try as the
  // old form.
  for (const text of [undefined, '', '::k', 'u::', 'u:k', '{u::k', json({ secretKey: '' })]) {
    assert.equal(parseCredentialRecord(text), null, text);
  }
});

test('a fresh database key never replaces one that exists', () => {
  const fresh = (dbSecret: string) =>
    normalizeCredentialRecord({ ...legacy('k'), dbSecret }, { freshDbSecret: true }).dbSecret;
  assert.equal(fresh('d'), 'd');
  // Two calls differ because each draws a new token; a key derived from the secret would come out
  // equal.
  assert.notEqual(fresh(''), fresh(''));
});

test('rotations keep the database key, list every retired key and hold the last pair', () => {
  const at = new Date(0);
  const first = { userId: MIN_ID, secretKey: 'k1' };
  const second = rotateCredentialRecord(first, { secretKey: 'k2', oldPublicKey: 'p1', at });
  const rotation = { secretKey: 'k3', oldPublicKey: 'p2', at, reason: 'lost' };
  const third = rotateCredentialRecord(second, rotation);

  const time = '"replacedAt":"1970-01-01T00:00:00.000Z"';
  // Compared as text, so member order counts too. After two rotations dbSecret still derives from
  // k1, since each rotation settles it before swapping the secret.
  const settled = `"userId":"${MIN_ID}","secretKey":"k3","dbSecret":"${legacy('k1').dbSecret}","previousPublicKeys":[{"publicKey":"p1",${time}},{"publicKey":"p2",${time},"reason":"lost"}]`;
  const text = serializeCredentialRecord(third);
  assert.equal(text, `{${settled},"rewrapFrom":{"publicKey":"p2","secretKey":"k2"}}`);
  assert.deepEqual(parseCredentialRecord(text), third);
  assert.equal(serializeCredentialRecord(completeCredentialRewrap(third)), `{${settled}}`);
  // Parsing accepts the user id 'u', but rotating demands a well-formed one, hence MIN_ID above.
  assert.throws(() => rotateCredentialRecord(legacy('k'), rotation), {
    message: 'Credential record has an invalid userId: u',
  });
});
