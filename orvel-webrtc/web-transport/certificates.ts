// A browser accepts a self-signed certificate by its hash, if it is ECDSA P-256 and valid for at
// most 14 days. Ours follow from the key and the week alone (the signatures are deterministic), so
// a restart keeps the published hashes, and next week's hash can be published today.
import {
  createHash,
  createPrivateKey,
  createPublicKey,
  generateKeyPairSync,
  type KeyObject,
  X509Certificate,
} from 'node:crypto';
import { chmodSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { p256 } from '@noble/curves/nist.js';

export interface Certificate {
  pem: string;
  /** SHA-256, in base64url. */
  hash: string;
}

const DAY_MS = 86_400_000;
const WEEK_MS = 7 * DAY_MS;
// How much longer than its week a certificate is valid, at each end, for a browser whose clock is off.
const MARGIN_MS = 3 * DAY_MS;
const OWNER_ONLY = 0o600;

const TAG = {
  integer: 2,
  bits: 3,
  octets: 4,
  oid: 6,
  text: 12,
  time: 23,
  sequence: 48,
  set: 49,
  version: 160,
  extensions: 163,
};
const ECDSA_WITH_SHA256 = Buffer.from('2a8648ce3d040302', 'hex');
const BASIC_CONSTRAINTS = Buffer.from('551d13', 'hex');
const COMMON_NAME = Buffer.from('550403', 'hex');

/** A key that is missing or damaged is replaced: that costs nothing but new hashes. */
export function loadOrCreateKey(file: string): KeyObject {
  try {
    const key = createPrivateKey(readFileSync(file));
    chmodSync(file, OWNER_ONLY);
    if (key.asymmetricKeyDetails?.namedCurve === 'prime256v1') return key;
  } catch {
    // replaced below
  }
  const { privateKey } = generateKeyPairSync('ec', { namedCurve: 'prime256v1' });
  mkdirSync(dirname(file), { recursive: true });
  rmSync(file, { force: true }); // the mode counts only for a new file
  writeFileSync(file, keyToPem(privateKey), { mode: OWNER_ONLY });
  return privateKey;
}

export function keyToPem(key: KeyObject): Buffer {
  return Buffer.from(key.export({ type: 'pkcs8', format: 'pem' }));
}

export function weekOf(time: number): number {
  return Math.floor(time / WEEK_MS);
}

export function certificateOfWeek(key: KeyObject, week: number): Certificate {
  const algorithm = der(TAG.sequence, der(TAG.oid, ECDSA_WITH_SHA256));
  const commonName = der(
    TAG.sequence,
    der(TAG.oid, COMMON_NAME),
    der(TAG.text, Buffer.from('orvel')),
  );
  const name = der(TAG.sequence, der(TAG.set, commonName));
  const noAuthority = der(
    TAG.sequence,
    der(TAG.oid, BASIC_CONSTRAINTS),
    der(TAG.octets, der(TAG.sequence)),
  );
  const validity = [week * WEEK_MS - MARGIN_MS, (week + 1) * WEEK_MS + MARGIN_MS].map(derTime);
  const contents = der(
    TAG.sequence,
    der(TAG.version, der(TAG.integer, Uint8Array.of(2))),
    der(TAG.integer, Uint8Array.of(1, week >> 8, week)),
    algorithm,
    name,
    der(TAG.sequence, ...validity),
    name,
    createPublicKey(key).export({ type: 'spki', format: 'der' }),
    der(TAG.extensions, der(TAG.sequence, noAuthority)), // browsers refuse one without extensions
  );
  const secret = Buffer.from(key.export({ format: 'jwk' }).d ?? '', 'base64url');
  const signature = p256.sign(contents, secret, { format: 'der' });
  const signed = der(TAG.sequence, contents, algorithm, der(TAG.bits, Uint8Array.of(0), signature));
  return {
    pem: new X509Certificate(signed).toString(),
    hash: createHash('sha256').update(signed).digest('base64url'),
  };
}

function der(tag: number, ...parts: Uint8Array[]): Buffer {
  const body = Buffer.concat(parts);
  const { length } = body;
  const size =
    length < 128 ? [length] : length < 256 ? [0x81, length] : [0x82, length >> 8, length];
  return Buffer.concat([Uint8Array.of(tag, ...size), body]);
}

function derTime(time: number): Buffer {
  const digits = new Date(time).toISOString().replace(/\D/g, '').slice(2, 14);
  return der(TAG.time, Buffer.from(`${digits}Z`));
}
