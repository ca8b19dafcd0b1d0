/*
 * Exercises the messages of a pairing after the key agreement: signals, SDP fingerprints, endpoint
 * schemas, confirmations, credentials and receipts. The tests share one set of derived keys, one
 * transcript hash and three devices, the third standing for an outsider. Most start with a message
 * that passes, then change one expectation or member at a time and match the error text, which
 * also pins down the order in which the checks run.
 */
import assert from 'node:assert/strict';
import { createHmac } from 'node:crypto';
import { test } from 'node:test';
import { newToken } from '../crypto/keys';
import { Device } from '../device-links/device';
import { createPairingConfirmation, verifyPairingConfirmation } from './confirmation';
import { createPairingCredentialEnvelope, openPairingCredentialEnvelope } from './credentials';
import {
  pairingIceServerSchema,
  pairingServiceOriginSchema,
  pairingWebSocketUrlSchema,
} from './elements';
import {
  createSignedPairingInstallationReceipt,
  verifySignedPairingInstallationReceipt,
} from './receipt';
import { derivePairingSessionKeys } from './session-keys';
import { createPairingPakeSignal, signPairingSignal, verifyPairingSignal } from './signals';
import { extractSha256SdpFingerprint } from './transcript';

/**
 * A fixed key of the length CPace yields, so these tests need no key agreement of their own.
 */
const sessionKey = new Uint8Array(64).fill(7);
const { signalingKey, confirmKey } = derivePairingSessionKeys(sessionKey);
/**
 * A random token serves as the hash, since the schemas check just its alphabet and its length of
 * 43. Further calls to newToken below give values that differ from it.
 */
const transcriptHash = newToken();
const [source, destination, stranger] = [new Device(), new Device(), new Device()];
const infoOf = (device: Device) => device.getDeviceInfo().contents;

test('a signal is taken only in its turn, from the other role, under the MAC of its sorted JSON', () => {
  const position = { nameplate: 7, senderRole: 'source', sequence: 2 } as const;
  const expected = { nameplate: 7, senderRole: 'source', nextSequence: 2 } as const;
  const signal = signPairingSignal(
    { version: 3, ...position, kind: 'candidate', payload: { candidate: 'c' } },
    signalingKey,
  );
  // The key and MAC are rebuilt with Node's own HMAC, so the test fixes the wire format and does
  // not merely check the code against itself. The text has its keys sorted at both levels, no
  // spaces, and no mac member.
  const key = createHmac('sha256', sessionKey).update('orvel-pairing-signaling-v3').digest();
  const text =
    '{"kind":"candidate","nameplate":7,"payload":{"candidate":"c"},"senderRole":"source","sequence":2,"version":3}';
  assert.equal(signal.mac, createHmac('sha256', key).update(text).digest('base64url'));
  assert.deepEqual(verifyPairingSignal(signal, signalingKey, expected), signal);

  // The signal has sequence 2, so expecting 3 stands for a repeated signal and expecting 1 for a
  // skipped one. Both are refused, as are another room and the wrong sender.
  for (const other of [
    { nextSequence: 1 },
    { nextSequence: 3 },
    { nameplate: 8 },
    { senderRole: 'destination' },
  ] as const) {
    assert.throws(
      () => verifyPairingSignal(signal, signalingKey, { ...expected, ...other }),
      /out of order/,
    );
  }
  // An altered payload fails on its MAC, but an extra member or an offer that contains an answer
  // is reported as a schema error, although the MAC no longer fits those either. The shape is
  // therefore checked first.
  for (const [received, usedKey, message] of [
    [signal, undefined, /before authentication completed/],
    [signal, confirmKey, /authentication failed/],
    [{ ...signal, payload: { candidate: 'd' } }, signalingKey, /authentication failed/],
    [{ ...signal, extra: 1 }, signalingKey, /unrecognized_keys/],
    [
      { ...signal, kind: 'offer', payload: { type: 'answer', sdp: 'v' } },
      signalingKey,
      /invalid_literal/,
    ],
  ] as const) {
    assert.throws(() => verifyPairingSignal(received, usedKey, expected), message);
  }
  // The PAKE signal passes without a key, because its share is what the keys are later derived
  // from.
  const pake = createPairingPakeSignal({ ...position, share: newToken() });
  assert.deepEqual(verifyPairingSignal(pake, undefined, expected), pake);
});

test('the binding holds each whole SHA-256 fingerprint once, in upper case and in order', () => {
  const print = (byte: string, count = 32) => Array(count).fill(byte).join(':');
  // Of the five lines, "AB" and "ab" are the same fingerprint once in upper case, and those of 31
  // and 33 bytes are not SHA-256 values. That leaves two, which come out sorted although "cd" is
  // first in the SDP.
  const lines = [print('cd'), print('AB'), print('ab'), print('ef', 31), print('ef', 33)];
  const sdp = lines.map((line) => `a=fingerprint:SHA-256 ${line} \r\n`).join('');
  assert.equal(extractSha256SdpFingerprint(sdp), `${print('AB')},${print('CD')}`);
  assert.throws(
    () => extractSha256SdpFingerprint(`a=fingerprint:sha-1 ${print('ab', 20)}`),
    /did not contain a SHA-256 fingerprint/,
  );
});

test('origins, URLs and ICE servers are refused with their own texts', () => {
  // The first two values are valid URLs and fail just because they are not written as a bare
  // origin: one has a trailing slash, the other spells out the default port.
  for (const [schema, value, message] of [
    [pairingServiceOriginSchema, 'https://a.example/', /Expected an HTTP\(S\) origin/],
    [pairingServiceOriginSchema, 'https://a.example:443', /Expected an HTTP\(S\) origin/],
    [pairingWebSocketUrlSchema, 'file:///etc/passwd', /Expected an http\(s\) or ws\(s\) URL/],
    [pairingIceServerSchema, { urls: ['http://a'] }, /Expected a STUN or TURN URL/],
    [pairingIceServerSchema, { urls: 'turn:a', username: 'u' }, /must be supplied together/],
  ] as const) {
    assert.throws(() => schema.parse(value), message);
  }
});

test('a confirmation proves the code first, then the ceremony, then the device', () => {
  const expected = { role: 'source', transcriptHash, device: infoOf(source) } as const;
  const confirmation = createPairingConfirmation({ ...expected, presentation: {} }, confirmKey);
  assert.deepEqual(verifyPairingConfirmation(confirmation, confirmKey, expected), confirmation);
  // The first case has both a wrong key and a wrong role, and the error must name the code. This
  // fixes the order of the checks: the MAC comes before the comparison with the ceremony.
  for (const [key, other, message] of [
    [signalingKey, { role: 'destination' }, /Pairing code did not match/],
    [confirmKey, { role: 'destination' }, /does not match this ceremony/],
    [confirmKey, { transcriptHash: newToken() }, /does not match this ceremony/],
    [confirmKey, { device: { ...infoOf(source), publicBoxKey: newToken() } }, /identity mismatch/],
  ] as const) {
    assert.throws(
      () => verifyPairingConfirmation(confirmation, key, { ...expected, ...other }),
      message,
    );
  }
});

test('credentials open for one device, from one device, in one ceremony, until they expire', () => {
  const credentials = { userId: source.userId, secretKey: source.keys.secretKey };
  const envelope = createPairingCredentialEnvelope(
    source,
    destination,
    credentials,
    transcriptHash,
    1000,
  );
  // The time equals the expiry, so the successful opening below tests the last valid millisecond,
  // and 1001 in the table tests the first invalid one.
  const expected = {
    sourcePublicBoxKey: source.publicBoxKey,
    sourcePublicKey: source.publicKey,
    transcriptHash,
    now: 1000,
  };
  const opened = openPairingCredentialEnvelope(destination, envelope, expected);
  assert.deepEqual(opened, { ...credentials, version: 3, transcriptHash, expiresAt: 1000 });
  // The stranger has the right expectations but not the key the envelope was boxed for, so
  // unboxing itself fails. The other cases use the right recipient and change one expectation
  // each.
  for (const [opener, other, message] of [
    [stranger, {}, /Message was null or verification failed/],
    [destination, { sourcePublicBoxKey: stranger.publicBoxKey }, /came from an unexpected device/],
    [destination, { sourcePublicKey: stranger.publicKey }, /signed by an unexpected device/],
    [destination, { transcriptHash: newToken() }, /do not match this ceremony/],
    [destination, { now: 1001 }, /have expired/],
  ] as const) {
    assert.throws(
      () => openPairingCredentialEnvelope(opener, envelope, { ...expected, ...other }),
      message,
    );
  }
  // The additional member must cause an error at the source, before anything is signed or boxed.
  const withDatabaseKey = { ...credentials, dbSecret: 'stays here' };
  assert.throws(
    () => createPairingCredentialEnvelope(source, destination, withDatabaseKey, transcriptHash, 1),
    /unrecognized_keys/,
  );
});

test("a receipt counts only under the destination's temporary key, for this ceremony", () => {
  const receipt = createSignedPairingInstallationReceipt(
    destination,
    transcriptHash,
    infoOf(source),
  );
  const expected = { temporaryDestinationPublicKey: destination.publicKey, transcriptHash };
  assert.deepEqual(verifySignedPairingInstallationReceipt(receipt, expected), infoOf(source));
  // Only the time inside the contents changes while the signature stays, so the key comparison
  // passes and the signature check has to catch it.
  const forged = { ...receipt, contents: { ...receipt.contents, installedAt: 1 } };
  for (const [received, other, message] of [
    [receipt, { temporaryDestinationPublicKey: stranger.publicKey }, /unexpected device/],
    [receipt, { transcriptHash: newToken() }, /does not match this ceremony/],
    [forged, {}, /Signature verification failed/],
  ] as const) {
    assert.throws(
      () => verifySignedPairingInstallationReceipt(received, { ...expected, ...other }),
      message,
    );
  }
});
