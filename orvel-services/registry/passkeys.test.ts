/*
 * Runs a test service that takes passkeys from one origin, and answers its challenges with an
 * authenticator written out byte by byte, so that a single part of an answer can be spoiled at a
 * time. Opening an account makes the user, the key pair and the credential id; binding has to come
 * before any session can open. Both helpers first ask the service for a challenge and then build
 * the answer to it. An assertion is handed back unsent, so that a test can alter it, send it twice
 * or send it to the wrong call.
 */
import assert from 'node:assert/strict';
import { createHash, generateKeyPairSync, randomBytes, sign, X509Certificate } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { type TestContext, test } from 'node:test';
import { isoCBOR } from '@simplewebauthn/server/helpers';
import { newKeys } from '../../sdk/crypto/keys';
import { signPasskeyRegister } from '../../sdk/identity/account-statements';
import * as calls from '../../sdk/services/registry';
import { newid } from '../../sdk/util/ids';
import { makeCertificate } from '../../test/support/certificate';
import { connectToService, startTestService } from '../../test/support/cloud-service';

type CBOR = Parameters<typeof isoCBOR.encode>[0];

const origin = 'https://app.example';
const PRESENT = 0x01;
const VERIFIED = 0x04;
const WITH_CREDENTIAL = 0x40;

const sha256 = (data: string | Buffer) => createHash('sha256').update(data).digest();
const toText = (bytes: Uint8Array) => Buffer.from(bytes).toString('base64url');
const newPair = () => generateKeyPairSync('ec', { namedCurve: 'P-256' });
/**
 * Makes 37 bytes: the 32-byte hash of the site, one byte of flags and a four-byte counter. Only
 * the counter's last byte is filled, so it must stay below 256.
 */
const authenticatorData = (site: string, flags: number, counter: number) =>
  Buffer.concat([sha256(site), Buffer.from([flags, 0, 0, 0, counter])]);

/** A user, and an authenticator that says whatever it is told to. */
async function openAccount(t: TestContext) {
  const cloud = await connectToService(t, await startTestService(t, { PASSKEY_ORIGINS: origin }));
  const [userId, keys, pair, rawId] = [newid(), newKeys(), newPair(), randomBytes(16)];
  const credential = { id: toText(rawId), rawId: toText(rawId), type: 'public-key' };
  // Goes up by one with each statement, so two made within the same millisecond still differ.
  let issuedAt = Date.now();

  async function bind(fmt = 'none', statement: [string, CBOR][] = []) {
    const signed = signPasskeyRegister({ userId, issuedAt: issuedAt++ }, keys.secretKey);
    const { options } = await cloud.call(calls.PASSKEY_BIND_START_CALL, { userId, signed, origin });
    const { x, y } = pair.publicKey.export({ format: 'jwk' });
    const coseKey = new Map<number, CBOR>([
      [1, 2],
      [3, -7],
      [-1, 1],
      [-2, Buffer.from(x!, 'base64url')],
      [-3, Buffer.from(y!, 'base64url')],
    ]);
    // A new credential follows the 37 bytes: 16 zero bytes for the authenticator's model, the id's
    // length in two bytes (0 and 16), the id, and the public key in CBOR.
    const authData = Buffer.concat([
      authenticatorData('app.example', PRESENT | VERIFIED | WITH_CREDENTIAL, 1),
      Buffer.alloc(16),
      Buffer.from([0, rawId.length]),
      rawId,
      isoCBOR.encode(coseKey),
    ]);
    const attestation = new Map(Object.entries({ fmt, attStmt: new Map(statement), authData }));
    const clientData = { type: 'webauthn.create', challenge: options.challenge, origin };
    const response = {
      clientDataJSON: toText(Buffer.from(JSON.stringify(clientData))),
      attestationObject: toText(isoCBOR.encode(attestation)),
    };
    return cloud.call(calls.PASSKEY_BIND_FINISH_CALL, {
      userId,
      response: { ...credential, response },
    });
  }

  // The defaults make a genuine answer. Its counter of 2 is above the 1 that was given at binding.
  async function makeAssertion({
    site = 'app.example',
    flags = PRESENT | VERIFIED,
    counter = 2,
    signer = pair,
    client = {},
  } = {}) {
    const { options } = await cloud.call(calls.PASSKEY_SESSION_START_CALL, { userId, origin });
    // The overrides are spread last, so that they can replace even the challenge.
    const clientData = { type: 'webauthn.get', challenge: options.challenge, origin, ...client };
    const clientBytes = Buffer.from(JSON.stringify(clientData));
    const data = authenticatorData(site, flags, counter);
    // The signature covers the authenticator data followed by the hash of the client data, so both
    // are final before it is made.
    const signature = sign('sha256', Buffer.concat([data, sha256(clientBytes)]), signer.privateKey);
    const response = {
      clientDataJSON: toText(clientBytes),
      authenticatorData: toText(data),
      signature: toText(signature),
    };
    return { userId, response: { ...credential, response } };
  }
  return { cloud, bind, makeAssertion };
}

test('only the passkey itself opens a session, once for each challenge', async (t) => {
  const { cloud, bind, makeAssertion } = await openAccount(t);
  await bind();
  // Each case spoils one thing and takes a fresh challenge, as a failed answer uses its challenge
  // up. A counter of 1 is refused because it does not exceed the stored 1.
  for (const [forgery, refusal] of [
    [{ signer: newPair() }, /does not verify/],
    [{ site: 'evil.example' }, /RP ID/],
    [{ flags: PRESENT }, /verification required/],
    [{ counter: 1 }, /counter/],
    [{ client: { origin: 'https://evil.example' } }, /origin/],
    [{ client: { type: 'webauthn.create' } }, /type/],
    [{ client: { challenge: 'mine' } }, /expired/],
  ] as const) {
    const forged = await makeAssertion(forgery);
    await assert.rejects(cloud.call(calls.PASSKEY_SESSION_FINISH_CALL, forged), refusal);
  }
  const asAnother = { ...(await makeAssertion()), userId: newid() };
  await assert.rejects(cloud.call(calls.PASSKEY_SESSION_FINISH_CALL, asAnother), /expired/);
  // A challenge given out for a session has no binding key with it, so it cannot be used to add a
  // passkey.
  await assert.rejects(cloud.call(calls.PASSKEY_BIND_FINISH_CALL, await makeAssertion()), /no new/);

  const genuine = await makeAssertion();
  await cloud.call(calls.PASSKEY_SESSION_FINISH_CALL, genuine);
  await assert.rejects(cloud.call(calls.PASSKEY_SESSION_FINISH_CALL, genuine), /expired/);
});

test("a new passkey's certificate cannot make the service fetch an address", async (t) => {
  const { bind } = await openAccount(t);
  const { certificatePath } = makeCertificate('crlDistributionPoints=URI:http://127.0.0.1/private');
  const { raw } = new X509Certificate(readFileSync(certificatePath));
  const fetched: unknown[] = [];
  // Notes each address asked for; the new length of the list serves as the body.
  t.mock.method(globalThis, 'fetch', async (url: unknown) => new Response(`${fetched.push(url)}`));
  await assert.rejects(bind('apple', [['x5c', [raw]]]), /not accepted/);
  // The refusal alone would not show this: it could have come after a fetch.
  assert.deepEqual(fetched, []);
});

test('an outsized response is refused before it is decoded', async (t) => {
  const { bind } = await openAccount(t);
  // 20,000 bytes become more than 26,000 characters of base64url, over the limit of 16,384.
  await assert.rejects(bind('none', [['padding', Buffer.alloc(20_000)]]), /malformed/);
});
