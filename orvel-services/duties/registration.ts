/*
 * Lets a connected device prove that it holds its key, and gives it a signed token in return. The
 * device first asks for a nonce, then sends a signed statement that contains it. Once that is
 * checked, the registry records the key, letters move over from former keys that consented, and
 * the token is signed with the service's own key.
 */
import { createPrivateKey, type KeyObject } from 'node:crypto';
import { SignJWT } from 'jose';
import { z } from 'zod';
import { decodeBase64, encodeBase64 } from '../../sdk/crypto/base64url';
import { KEY_BYTES } from '../../sdk/crypto/curves';
import { type KeySet, newToken } from '../../sdk/crypto/keys';
import { isStatementSignedBy } from '../../sdk/identity/signed-statement';
import {
  REGISTER_CALL,
  REGISTRATION_NONCE_CALL,
  registrationStatement,
} from '../../sdk/services/calls';
import { MAIL_ARRIVED_CALL } from '../../sdk/services/mail';
import { Refusal } from '../../sdk/util/errors';
import type { Caller } from '../device-links';
import { rateLimit } from '../rate-limit';
import type { Service } from '../service';

const TOKEN_LIFETIME = '30d';

/** Binds a user id to its key, which gives the user a mailbox, and answers a token that says so. */
export function serveRegistration({
  links,
  registry,
  letters,
  settings: { origin },
  device,
}: Service): void {
  const signingKey = toSigningKey(device.keys);
  const noncesByCaller = new WeakMap<Caller, string>();
  const limitNewAccounts = rateLimit(60, 'hour');
  // A new key costs up to sixteen signatures to check.
  const limitNewKeys = rateLimit(60, 'hour');

  links.answer(REGISTRATION_NONCE_CALL, (_, caller) => {
    const nonce = newToken();
    // A second request replaces the first nonce, so only the latest one counts.
    noncesByCaller.set(caller, nonce);
    return nonce;
  });

  links.answer(REGISTER_CALL, async ({ handOvers = [], ...signed }, caller) => {
    const { userId, publicKey, address } = caller;
    const nonce = noncesByCaller.get(caller);
    // Removed before the check, so a nonce serves a single attempt even when that fails. Without
    // one, nothing is expected and the call is refused.
    noncesByCaller.delete(caller);
    const expected = nonce && registrationStatement(caller, origin, nonce);
    if (
      !expected ||
      !isStatementSignedBy(publicKey, signed, z.object({}).passthrough(), expected)
    ) {
      throw new Refusal(`The registration was not signed for this request at ${origin}`);
    }
    // Both limits come before the registry is touched. A known user who brings no hand-overs
    // passes neither.
    if (!registry.keyOf(userId)) await limitNewAccounts(address);
    else if (handOvers.length > 0 && !registry.isRegistered(caller)) await limitNewKeys(address);
    const { formerKeys } = registry.register(caller, handOvers);
    // Only a device whose letters have moved needs the notice. A failed notice does no harm to the
    // registration, as the letters stay stored.
    if (await letters.forward(caller, formerKeys)) {
      void caller.call(MAIL_ARRIVED_CALL, undefined).catch(() => {});
    }
    const token = await new SignJWT({ publicKey })
      .setProtectedHeader({ alg: 'EdDSA' })
      .setIssuer(origin)
      .setSubject(userId)
      .setIssuedAt()
      .setExpirationTime(TOKEN_LIFETIME)
      .sign(signingKey);
    return { token };
  });
}

function toSigningKey({ secretKey, publicKey }: KeySet): KeyObject {
  // The d of an Ed25519 JWK is the seed alone, so whatever follows the first KEY_BYTES of the
  // secret key is left out.
  const seed = encodeBase64(decodeBase64(secretKey).subarray(0, KEY_BYTES));
  const key = { kty: 'OKP', crv: 'Ed25519', d: seed, x: publicKey };
  return createPrivateKey({ format: 'jwk', key });
}
