/*
 * Takes invite tokens from creation through text and links back to parsing. One signed contact
 * token serves most tests, and the others vary the offer it was made from. Damaged tokens are
 * encoded by hand, since `encodeInviteToken` would refuse some of them.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { newKeys } from '../crypto/keys';
import { signObjectWithSecretKey } from '../crypto/signatures';
import { newid } from '../util/ids';
import { clampInviteExpiry } from './lifetimes';
import {
  createInviteToken,
  encodeInviteToken,
  inviteDeepLink,
  inviteUrl,
  newInviteNonce,
  parseInviteToken,
} from './tokens';

const { secretKey, ...keys } = newKeys();
const [userId, nonce, expiresAt] = [newid(), newInviteNonce(), '2999-01-01T00:00:00Z'];
/**
 * The "ë" takes two bytes in UTF-8, so a token that was encoded byte for character would not
 * survive the round trip.
 */
const inviter = { displayName: 'Zoë', ...keys, userId };
/**
 * The fields are deliberately not in the order of the schema, which the fixed text below has to
 * restore.
 */
const offer = { uses: 1, epoch: 0, nonce, expiresAt, inviter, type: 'contact' } as const;
const group = { groupId: newid(), name: 'Team', ...keys, role: 40, mode: 'open' } as const;
const token = createInviteToken(offer, secretKey);
/**
 * Encodes any object without a schema check.
 */
const toText = (value: object) => Buffer.from(JSON.stringify(value)).toString('base64url');

test('a token has its fixed text, and is read from every link that carries it', () => {
  const text = encodeInviteToken(token);
  assert.equal(
    Buffer.from(text, 'base64url').toString(),
    `{"v":1,"type":"contact","inviter":{"userId":"${userId}","publicKey":"${keys.publicKey}","publicBoxKey":"${keys.publicBoxKey}","displayName":"Zoë"},"expiresAt":"${expiresAt}","nonce":"${nonce}","epoch":0,"uses":1,"signature":"${token.signature}"}`,
  );
  assert.equal(inviteDeepLink(token), `orvel://i#${text}`);
  const reordered = toText({ signature: token.signature, ...offer, v: 1 });
  for (const pasted of [`${inviteUrl(token)}?from=mail`, ` #invite=${text}&x`, text, reordered]) {
    assert.deepEqual(parseInviteToken(pasted), token);
  }
});

test('a token is read from what mail programs make of its link', () => {
  const link = inviteUrl(token);
  const lines = link.match(/.{1,72}/g)!;
  // The reader has to find where the token starts, pass over line breaks, quote signs and soft
  // breaks, and stop once the pieces parse. The "#" of "Song #3" must not be taken for the link's
  // own, which the last case even has as "%23".
  for (const pasted of [
    `Song #3, and our group:\n${lines.join('\r\n')}\nYours, Ann`,
    `> ${lines.join('\n> ')}`,
    lines.join('=\n'),
    `(see <${link}>).`,
    `https://links.example/?url=${encodeURIComponent(link)}&data=05`,
  ]) {
    assert.deepEqual(parseInviteToken(pasted), token);
  }
});

test('a damaged, forged, unexpected or expired token is refused with its reason', () => {
  // A contact token with group facts, properly signed by the inviter. Only the group rule can
  // refuse it, and that is reported as a bad signature because both checks share one `try`.
  const mismatched = { ...offer, v: 1, group };
  const { signature } = signObjectWithSecretKey(mismatched, secretKey);
  const cases: [string, string][] = [
    ['a'.repeat(15), 'Invite is not a valid Orvel invite'],
    [encodeInviteToken(token).slice(0, -8), 'Invite is not a valid Orvel invite'],
    [toText({ ...token, extra: 1 }), 'Invite is not a valid Orvel invite'],
    [toText({ ...token, uses: 'unlimited' }), 'Invite signature is not valid'],
    [toText({ ...mismatched, signature }), 'Invite signature is not valid'],
  ];
  for (const [text, message] of cases) assert.throws(() => parseInviteToken(text), { message });

  // `now` is the very instant of expiry, which must already be refused.
  const [link, now] = [inviteUrl(token), new Date(expiresAt)];
  assert.throws(() => parseInviteToken(link, { expectType: 'group' }), /Expected a group invite/);
  assert.throws(() => parseInviteToken(link, { now }), /Invite has expired/);
  assert.deepEqual(parseInviteToken(link, { now, allowExpired: true }), token);
});

test('only the inviter makes a token, with group facts exactly when it is for a group', () => {
  const groupToken = createInviteToken({ ...offer, type: 'group', group }, secretKey);
  assert.deepEqual(parseInviteToken(inviteUrl(groupToken), { expectType: 'group' }).group, group);
  // Group facts on a contact token, then a group token without them.
  for (const change of [{ group }, { type: 'group' as const }]) {
    assert.throws(() => createInviteToken({ ...offer, ...change }, secretKey), /carry group facts/);
  }
  assert.throws(() => createInviteToken(offer, newKeys().secretKey), /inviter's own key/);
});

test('a lifetime is the default when senseless, and never above the limit', () => {
  // Infinity becomes 7 and not 30, as only finite requests are held to the limit: 3 stays, 99
  // becomes 30.
  const requests = [undefined, 0, -5, NaN, Infinity, 3, 99];
  const lifetimes = requests.map((ms) => clampInviteExpiry(ms, { defaultMs: 7, maxMs: 30 }));
  assert.deepEqual(lifetimes, [7, 7, 7, 7, 7, 3, 30]);
});
