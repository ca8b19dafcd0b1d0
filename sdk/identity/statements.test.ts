/*
 * Checks the anchor lists of an account and the statements that its keys sign. The succession and
 * contest tests first make one statement that verifies, then spread one change at a time over the
 * same arguments, so that a refusal can be traced to that change. The account test runs each kind
 * of statement past all four verifiers. The ids and keys are made once, shared by the tests and
 * never altered.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { ZodError } from 'zod';
import { newKeys } from '../crypto/keys';
import { newid } from '../util/ids';
import * as account from './account-statements';
import { buildAnchorDocument } from './anchor-document';
import { type AnchorRef, normalizeAnchorList, sameAnchorList } from './anchors';
import { signKeyContest, verifyKeyContest } from './key-contest';
import { signSuccession, verifySuccession } from './key-succession';

const userId = newid();
/**
 * `record` signs as the key that the verifiers are given as the user's present one, `next` is to
 * take its place, and `stranger` has no tie to the user.
 */
const [record, next, stranger] = [newKeys(), newKeys(), newKeys()];
const recordPublicKey = record.publicKey;
const issuedAt = '2026-01-01T00:00:00.000Z';
const own = (url: string): AnchorRef => ({ type: 'https', url });
const service = (url: string): AnchorRef => ({ type: 'orvel-services', url });

test('an anchor list is freed of repeats and sorted', () => {
  const [a, b] = ['https://a.example', 'https://b.example'];
  const list = [service(a), own(b), own(a), { ...own(b), extra: 1 }, service('http://c.example')];
  const normal = normalizeAnchorList(list);
  assert.deepEqual(normal, [own(a), own(b), service('http://c.example'), service(a)]);
  assert.ok(sameAnchorList(normal, normal.toReversed()) && sameAnchorList(undefined, []));
  assert.ok(!sameAnchorList([own(a)], [service(a)]) && !sameAnchorList([own(a)], normal));
});

test('anchors are few and reached safely', () => {
  const nine = Array.from({ length: 9 }, (_, index) => own(`https://${index}.example`));
  // Eight anchors are the limit: the same list with its ninth one throws.
  assert.equal(normalizeAnchorList(nine.slice(1)).length, 8);
  assert.throws(() => normalizeAnchorList(nine), ZodError);
  assert.throws(() => normalizeAnchorList([own('no url')]), ZodError);
  // Plain http is refused for an own anchor only; the list in the test above has a service that
  // uses it.
  assert.throws(() => normalizeAnchorList([own('http://a.example')]), /must use https$/);
  for (const anchor of [own, service]) {
    assert.throws(() => normalizeAnchorList([anchor('ftp://a.example')]), /use http or https$/);
  }
});

test('a published succession holds for its user, key and time, from the key on record only', () => {
  const purpose = 'orvel-key-succession';
  // Signs the hand-over with the given key, then takes the entry out of a built document, so that
  // the verifier sees what an anchor would publish.
  const publish = (secretKey: string) => {
    const key = { publicKey: next.publicKey, issuedAt };
    const currentKey = {
      ...key,
      authorizedBy: signSuccession({ purpose, userId, ...key }, secretKey),
    };
    return buildAnchorDocument({ userId, currentKey, anchors: [] }).keys[0]!;
  };
  const entry = publish(record.secretKey);
  assert.ok(verifySuccession({ userId, recordPublicKey, entry }));
  // Each change comes last in the spread below and so replaces the valid argument. The signature
  // covers the user, the new key and the time, hence altering any of them after signing breaks it.
  for (const change of [
    { userId: newid() },
    { entry: publish(stranger.secretKey) },
    { entry: { ...entry, publicKey: stranger.publicKey } },
    { entry: { ...entry, issuedAt: 'later' } },
    { entry: { ...entry, authorizedBy: undefined } },
    { entry: { ...entry, authorizedBy: { publicKey: recordPublicKey, signature: '!' } } },
  ]) {
    assert.equal(verifySuccession({ userId, recordPublicKey, entry, ...change }), false);
  }
  // A signer throws on a malformed statement, where a verifier would answer `false`.
  const malformed = { purpose, userId: 'x', publicKey: next.publicKey, issuedAt } as const;
  assert.throws(() => signSuccession(malformed, record.secretKey), ZodError);
});

test('a contest holds against the one key it names', () => {
  const pendingKey = next.publicKey;
  // The key that is named and the key that signs are separate parameters, so that the cases below
  // can set them at odds.
  const contest = (publicKey: string, secretKey: string) =>
    signKeyContest(
      { purpose: 'orvel-key-contest', userId, publicKey, pendingKey, at: issuedAt },
      secretKey,
    );
  const signed = contest(recordPublicKey, record.secretKey);
  const check = { signed, userId, recordPublicKey, pendingKey };
  assert.ok(verifyKeyContest(check));
  // `JSON.parse` returns `any`, which gets a null past the type checker: even that must give
  // `false` and not an exception.
  for (const change of [
    { pendingKey: stranger.publicKey },
    { userId: newid() },
    { signed: contest(recordPublicKey, stranger.secretKey) },
    { signed: contest(stranger.publicKey, record.secretKey) },
    { signed: JSON.parse('null') },
  ]) {
    assert.equal(verifyKeyContest({ ...check, ...change }), false);
  }
});

test('an account statement verifies for its own purpose, user and address only', () => {
  const kinds = [
    ['orvel-account-email-bind', account.signEmailBind, account.verifyEmailBind],
    ['orvel-account-email-status', account.signEmailStatus, account.verifyEmailStatus],
    ['orvel-account-email-unbind', account.signEmailUnbind, account.verifyEmailUnbind],
    ['orvel-account-passkey-register', account.signPasskeyRegister, account.verifyPasskeyRegister],
  ] as const;
  const email = 'me@mail.example';
  for (const [purpose, sign, verify] of kinds) {
    const signed = sign({ userId, email, issuedAt: 'any text' }, record.secretKey);
    // Only the bind statement carries the address. The other signers are handed it too, but leave
    // it out of what they sign.
    const members = sign === account.signEmailBind ? { email } : {};
    assert.deepEqual(signed.contents, { purpose, userId, issuedAt: 'any text', ...members });
    const check = { signed, recordPublicKey, userId, email };
    // All four verifiers judge the same statement, and only the one for its purpose may accept it.
    // Otherwise a signed status request, say, could pass as an unbind.
    const accepting = kinds.filter(([, , other]) => other(check)).map(([name]) => name);
    assert.deepEqual(accepting, [purpose]);
    assert.ok(!verify({ ...check, userId: newid() }));
    assert.ok(!account.verifyEmailBind({ ...check, email: 'thief@mail.example' }));
  }
});
