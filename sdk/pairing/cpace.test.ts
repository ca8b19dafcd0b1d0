/*
 * Checks the key agreement from the bottom up: CPace against a published vector, its length
 * prefixes, its refusal of bad shares, then the pairing layer built on it and the parsing of typed
 * codes. The CPace tests share one set of inputs, while the later ones start from a code's text
 * and go through parsePairingCode.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { bytesToHex, hexToBytes } from '@noble/hashes/utils.js';
import { textToBytes } from '../crypto/utf8';
import { formatPairingCode, generatePairingWords, parsePairingCode } from './code';
import { cpaceCalculateGenerator, cpacePrependLength, cpaceStart } from './cpace';
import { startPairingPake } from './pake';

const PUBLISHED = {
  password: textToBytes('Password'),
  channelId: hexToBytes('6f630b425f726573706f6e6465720b415f696e69746961746f72'),
  sessionId: hexToBytes('7e4b4791d6a8ef019b936c79fb7f2c57'),
  initiatorAd: textToBytes('ADa'),
  responderAd: textToBytes('ADb'),
};

test("generator, shares and session key are those of the CFRG's test vector", () => {
  const { password, channelId, sessionId } = PUBLISHED;
  const scalar = hexToBytes('21b4f4bd9e64ed355c3eb676a28ebedaf6d8f17bdc365995b319097153044080');
  const initiator = cpaceStart('initiator', PUBLISHED, scalar);
  const responder = cpaceStart(
    'responder',
    PUBLISHED,
    hexToBytes('848b0779ff415f0af4ea14df9dd1d3c29ac41d836c7808896c4eba19c51ac40a'),
  );
  const key =
    'a051ee5ee2499d16da3f69f430218b8ea94a18a45b67f9e86495b382c33d14a5' +
    'c38cecc0cc834f960e39e0d1bf7d76b9ef5d54eecc5e0f386c97ad12da8c3d5f';
  // The array holds a reference to the scalar, and both finish calls run before bytesToHex is
  // mapped over it. The last expected value is therefore 32 zero bytes, which shows that finishing
  // wiped the caller's own array.
  assert.deepEqual(
    [
      cpaceCalculateGenerator(password, channelId, sessionId),
      initiator.share,
      responder.share,
      initiator.finish(responder.share),
      responder.finish(initiator.share),
      scalar,
    ].map(bytesToHex),
    [
      '64e8099e3ea682cfdc5cb665c057ebb514d06bf23ebc9f743b51b82242327074',
      '1b02dad6dbd29a07b6d28c9e04cb2f184f0734350e32bb7e62ff9dbcfdb63d15',
      '20cda5955f82c4931545bcbf40758ce1010d7db4db2a907013d79c7a8fcf957f',
      key,
      key,
      '00'.repeat(32),
    ],
  );
});

test('lengths are written in LEB128', () => {
  // 127 is the largest length that fits one byte. For 300, the low seven bits are 0x2c, which
  // becomes 0xac with the continuation bit set, and 300 >>> 7 leaves 02.
  for (const [length, prefix] of [
    [0, '00'],
    [127, '7f'],
    [128, '8001'],
    [300, 'ac02'],
  ] as const) {
    const written = bytesToHex(cpacePrependLength(new Uint8Array(length)));
    assert.equal(written, prefix + '00'.repeat(length));
  }
});

test('a share of low order or of the wrong size is refused, and uses the session up', () => {
  // The encoding that starts with ed and ends with 7f is the field prime itself in little-endian
  // order, so it stands for zero just as the first entry does. The 31-byte share fails on length
  // before any multiplication.
  for (const [share, message] of [
    ['00'.repeat(32), 'CPace received a low-order point'],
    [`01${'00'.repeat(31)}`, 'CPace received a low-order point'],
    [
      'e0eb7a7c3b41b8ae1656e3faf19fc46ada098deb9c32b1fd866205165f49b800',
      'CPace received a low-order point',
    ],
    [`ed${'ff'.repeat(30)}7f`, 'CPace received a low-order point'],
    ['09'.repeat(31), 'CPace shares must be 32 bytes'],
  ] as const) {
    // Each share needs a fresh session, because finish marks the session as used before it looks
    // at the share. The second call fails for that reason, whatever share it is given.
    const session = cpaceStart('initiator', PUBLISHED);
    assert.throws(() => session.finish(hexToBytes(share)), { message });
    assert.throws(() => session.finish(session.share), /CPace session already finished/);
  }
});

test('two devices get the same keys only from the same words, room and origin', () => {
  const code = '7-aardvark-adroitness-absurd';
  // The destination keeps the same code and origin throughout; only the source's side varies.
  // Neither finish call throws on a mismatch, so disagreement shows up just as different confirm
  // keys.
  const agrees = (typed: string, origin: string) => {
    const source = startPairingPake('source', parsePairingCode(typed), origin);
    const destination = startPairingPake('destination', parsePairingCode(code), 'http://a');
    return (
      source.finish(destination.share).confirmKey === destination.finish(source.share).confirmKey
    );
  };
  assert.ok(agrees(code, 'http://a'));
  assert.ok(!agrees(code, 'http://b'));
  assert.ok(!agrees('8-aardvark-adroitness-absurd', 'http://a'));
  assert.ok(!agrees('7-aardvark-adviser-absurd', 'http://a'));
});

test('a code is read as people type it, and its first fault is named', () => {
  // The same number, 42, in ASCII with leading zeros and in four other digit scripts. The spaces,
  // tab, mixed case and trailing hyphen must not matter either.
  for (const number of ['0042', '۴۲', '٤٢', '४२', '４２']) {
    assert.deepEqual(parsePairingCode(`  ${number}  Aardvark - ADROITNESS\tabsurd-`), {
      nameplate: 42,
      words: ['aardvark', 'adroitness', 'absurd'],
    });
  }
  // Position matters: "adviser" is refused as word 1 and word 3, yet the test above parses it as
  // word 2.
  for (const [text, message] of [
    ['7-aardvark-adroitness', /must be a number followed by three words/],
    ['7-aardvark-adroitness-absurd-absurd', /must be a number followed by three words/],
    ['0-aardvark-adroitness-absurd', /invalid room number/],
    ['10000-aardvark-adroitness-absurd', /invalid room number/],
    ['1e2-aardvark-adroitness-absurd', /invalid room number/],
    ['7-adviser-nonsense-absurd', /word 1 is not recognized/],
    ['7-aardvark-adroitness-adviser', /word 3 is not recognized/],
  ] as const) {
    assert.throws(() => parsePairingCode(text), message);
  }
  const words = generatePairingWords();
  assert.deepEqual(parsePairingCode(formatPairingCode(9999, words)), { nameplate: 9999, words });
  assert.throws(() => formatPairingCode(1.5, words), /Invalid pairing nameplate/);
});
