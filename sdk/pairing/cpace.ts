// CPace over X25519 and SHA-512, as the CFRG describes it. Two parties who share a weak password
// agree on a strong key. An eavesdropper learns nothing to test guesses against, and whoever takes
// part without the password has one guess.
import { mod, pow } from '@noble/curves/abstract/modular.js';
import { bytesToNumberLE, numberToBytesLE } from '@noble/curves/utils.js';
import { concatBytes } from '@noble/hashes/utils.js';
import { KEY_BYTES, scalarMult } from '../crypto/curves';
import { textToBytes } from '../crypto/utf8';
import { randomBytes } from '../util/random-bytes';
import { sha512 } from '../util/sha2';

export interface CpaceInputs {
  password: Uint8Array;
  channelId: Uint8Array;
  sessionId?: Uint8Array;
  initiatorAd?: Uint8Array;
  responderAd?: Uint8Array;
}

export interface CpaceSession {
  readonly share: Uint8Array;
  /** Answers the 64-byte session key. It runs once, whether it succeeds or not. */
  finish(peerShare: Uint8Array): Uint8Array;
}

const FIELD_PRIME = 2n ** 255n - 19n;
const MONTGOMERY_A = 486_662n;
const DOMAIN = textToBytes('CPace255');
const SESSION_KEY_LABEL = textToBytes('CPace255_ISK');
const HASH_BLOCK_BYTES = 128;
const EMPTY: Uint8Array = new Uint8Array(0);

/** The session owns `scalar`, and wipes it when it finishes. */
export function cpaceStart(
  role: 'initiator' | 'responder',
  { password, channelId, sessionId = EMPTY, initiatorAd = EMPTY, responderAd = EMPTY }: CpaceInputs,
  scalar: Uint8Array = randomBytes(KEY_BYTES),
): CpaceSession {
  const generator = cpaceCalculateGenerator(password, channelId, sessionId);
  const share = cpaceScalarMultVerify(scalar, generator);
  let isFinished = false;

  function finish(peerShare: Uint8Array): Uint8Array {
    if (isFinished) throw new Error('CPace session already finished');
    isFinished = true;
    let sharedPoint: Uint8Array | undefined;
    try {
      sharedPoint = cpaceScalarMultVerify(scalar, peerShare);
      const transcript =
        role === 'initiator'
          ? cpaceTranscript(share, initiatorAd, peerShare, responderAd)
          : cpaceTranscript(peerShare, initiatorAd, share, responderAd);
      return cpaceDeriveIsk(sharedPoint, sessionId, transcript);
    } finally {
      for (const secret of [scalar, generator, sharedPoint]) secret?.fill(0);
    }
  }
  return { share, finish };
}

export function cpaceCalculateGenerator(
  password: Uint8Array,
  channelId: Uint8Array,
  sessionId = EMPTY,
): Uint8Array {
  const digest = sha512(cpaceGeneratorString(password, channelId, sessionId));
  return cpaceElligator2(BigInt.asUintN(255, bytesToNumberLE(digest.subarray(0, KEY_BYTES))));
}

/** The padding keeps everything but the password out of the hash's first block. */
export function cpaceGeneratorString(
  password: Uint8Array,
  channelId: Uint8Array,
  sessionId: Uint8Array,
): Uint8Array {
  const paddingBytes = Math.max(0, HASH_BLOCK_BYTES - 1 - cpaceLvCat(DOMAIN, password).length);
  return cpaceLvCat(DOMAIN, password, new Uint8Array(paddingBytes), channelId, sessionId);
}

/** Maps a field element to the u-coordinate of a point, without a branch on the secret. */
export function cpaceElligator2(element: bigint): Uint8Array {
  const t = mod(-MONTGOMERY_A * invert(1n + 2n * element * element), FIELD_PRIME);
  const rightSide = mod(t * t * t + MONTGOMERY_A * t * t + t, FIELD_PRIME);
  const legendre = pow(rightSide, (FIELD_PRIME - 1n) / 2n, FIELD_PRIME);
  const u = legendre * t - (1n - legendre) * MONTGOMERY_A * invert(2n);
  return numberToBytesLE(mod(u, FIELD_PRIME), KEY_BYTES);
}

export function cpaceScalarMultVerify(scalar: Uint8Array, point: Uint8Array): Uint8Array {
  if (scalar.length !== KEY_BYTES || point.length !== KEY_BYTES) {
    throw new Error(`CPace shares must be ${KEY_BYTES} bytes`);
  }
  try {
    return scalarMult(scalar, point);
  } catch (cause) {
    // With the lengths right, an all-zero result is all that X25519 refuses.
    throw new Error('CPace received a low-order point', { cause });
  }
}

export function cpaceTranscript(
  initiatorShare: Uint8Array,
  initiatorAd: Uint8Array,
  responderShare: Uint8Array,
  responderAd: Uint8Array,
): Uint8Array {
  return cpaceLvCat(initiatorShare, initiatorAd, responderShare, responderAd);
}

export function cpaceDeriveIsk(
  sharedPoint: Uint8Array,
  sessionId: Uint8Array,
  transcript: Uint8Array,
): Uint8Array {
  return sha512(concatBytes(cpaceLvCat(SESSION_KEY_LABEL, sessionId, sharedPoint), transcript));
}

export function cpaceLvCat(...pieces: Uint8Array[]): Uint8Array {
  return concatBytes(...pieces.map(cpacePrependLength));
}

/** The length is written in LEB128. */
export function cpacePrependLength(bytes: Uint8Array): Uint8Array {
  const prefix: number[] = [];
  let rest = bytes.length;
  for (; rest >= 0x80; rest >>>= 7) prefix.push((rest & 0x7f) | 0x80);
  return concatBytes(Uint8Array.of(...prefix, rest), bytes);
}

function invert(element: bigint): bigint {
  return pow(mod(element, FIELD_PRIME), FIELD_PRIME - 2n, FIELD_PRIME);
}
