/*
 * Answers four calls, a start and a finish for binding a passkey and the same for opening a
 * session with one. A start stores a challenge together with the user and origin it was made for;
 * the finish takes it out again and verifies the browser's answer against what was stored, not
 * against what the answer claims. Binding also stores the key that signed the request, since its
 * finish carries no signature. Both finishes save the changed record before they open a session.
 * Challenges live in memory, so a restart ends those still waiting.
 */
import {
  type AuthenticationResponseJSON,
  generateAuthenticationOptions,
  generateRegistrationOptions,
  type RegistrationResponseJSON,
  verifyAuthenticationResponse,
  verifyRegistrationResponse,
} from '@simplewebauthn/server';
import {
  decodeAttestationObject,
  decodeClientDataJSON,
  isoBase64URL,
} from '@simplewebauthn/server/helpers';
import { z } from 'zod';
import { decodeBase64, encodeBase64 } from '../../sdk/crypto/base64url';
import { verifyPasskeyRegister } from '../../sdk/identity/account-statements';
import {
  PASSKEY_BIND_FINISH_CALL,
  PASSKEY_BIND_START_CALL,
  PASSKEY_SESSION_FINISH_CALL,
  PASSKEY_SESSION_START_CALL,
} from '../../sdk/services/registry';
import { BoundedMap } from '../../sdk/util/bounded-map';
import { errorMessage, Refusal } from '../../sdk/util/errors';
import { rateLimit } from '../rate-limit';
import type { Service } from '../service';
import { listSetting, parseSettings } from '../settings';
import type { Registry } from './registry';

/** A challenge that is waiting for the browser's answer. */
interface Ceremony {
  userId: string;
  origin: string;
  /**
   * In milliseconds since the epoch.
   */
  endsAt: number;
  /** The key that asked for a new passkey. Absent when one is being used. */
  bindingKey?: string;
}

const CEREMONY_MS = 5 * 60_000;
const MAX_PASSKEYS = 16;
/**
 * Counted in characters of the passkey's JSON, with its id and site.
 */
const MAX_PASSKEY_LENGTH = 4096;

const settingsSchema = z.object({ PASSKEY_ORIGINS: listSetting(z.string().url()) });
/**
 * Counted in encoded characters: 16,384 of them hold 12,288 bytes.
 */
const encodedSchema = z.string().max(16 * 1024);
// The schema covers what is read here or costly to decode; the library checks the rest.
const responseSchema = z.object({
  id: z.string(),
  response: z.object({
    clientDataJSON: encodedSchema,
    attestationObject: encodedSchema.optional(),
    authenticatorData: encodedSchema.optional(),
  }),
});
/**
 * Serves only as a test. The parsed value would lack the fields that the schema does not list,
 * such as the signature, which the library needs.
 */
const isResponse = (value: unknown) => responseSchema.safeParse(value).success;
const registrationSchema = z.custom<RegistrationResponseJSON>(isResponse);
const assertionSchema = z.custom<AuthenticationResponseJSON>(isResponse);

/** The user's key binds a passkey, which then opens the same session as a mailed code. */
export function servePasskeys({ links, environment }: Service, registry: Registry): void {
  const { PASSKEY_ORIGINS } = parseSettings(environment, settingsSchema);
  const origins = PASSKEY_ORIGINS.map((url) => new URL(url).origin);
  const ceremoniesByChallenge = new BoundedMap<string, Ceremony>(10_000);
  const limitCeremonies = rateLimit(60, 'hour');

  // The host name leaves out the port, so allowed origins that differ only in port share their
  // passkeys.
  function siteOf(origin: string): string {
    if (origins.includes(origin)) return new URL(origin).hostname;
    throw new Refusal(`This service takes no passkeys from ${origin}: see its PASSKEY_ORIGINS`);
  }

  function begin(options: { challenge: string }, ceremony: Omit<Ceremony, 'endsAt'>) {
    ceremoniesByChallenge.set(options.challenge, { ...ceremony, endsAt: Date.now() + CEREMONY_MS });
    return { options: { ...options } };
  }

  /** A challenge is answered once, rightly or not. */
  function end(userId: string, clientDataJSON: string) {
    // Nothing is verified yet: the challenge only serves to find the ceremony, and the library
    // compares the rest later.
    const { challenge } = decodeClientDataJSON(clientDataJSON);
    const ceremony = ceremoniesByChallenge.get(challenge);
    ceremoniesByChallenge.delete(challenge);
    // With no ceremony the user ID is undefined and differs too, so an unknown challenge, another
    // user's and a late one all get the same answer.
    if (ceremony?.userId !== userId || Date.now() > ceremony.endsAt) {
      throw new Error('the request has expired');
    }
    const { origin, bindingKey } = ceremony;
    const site = siteOf(origin);
    const expected = { expectedChallenge: challenge, expectedOrigin: origin, expectedRPID: site };
    return { site, bindingKey, expected };
  }

  const passkeysAt = (site: string, userId: string) =>
    registry.find(userId)?.passkeys.filter((passkey) => passkey.site === site) ?? [];

  links.answer(PASSKEY_BIND_START_CALL, async (request, { address }) => {
    const { userId, origin, signed } = request;
    const site = siteOf(origin);
    // Comes before the signature check, so that requests with a bad signature count as well.
    await limitCeremonies(address);
    registry.signedFor(request, verifyPasskeyRegister);
    // The passkeys already bound at this site are excluded, so that an authenticator that holds
    // one does not make a second.
    const options = await generateRegistrationOptions({
      rpName: 'Orvel',
      rpID: site,
      userName: userId,
      userID: new TextEncoder().encode(userId),
      excludeCredentials: passkeysAt(site, userId).map(({ id }) => ({ id })),
      authenticatorSelection: { residentKey: 'preferred', userVerification: 'required' },
    });
    return begin(options, { userId, origin, bindingKey: signed.publicKey });
  });

  links.answer(PASSKEY_BIND_FINISH_CALL, async ({ userId, response: given }) => {
    const { passkey, bindingKey } = await orRefusal(async () => {
      const response = registrationSchema.parse(given);
      const { site, bindingKey, expected } = end(userId, response.response.clientDataJSON);
      if (!bindingKey) throw new Error('no new passkey was asked for');
      // Must come before the library's verification, which is where a named address would be
      // fetched.
      refuseCertificates(response);
      const { registrationInfo } = await verifyRegistrationResponse({ response, ...expected });
      if (!registrationInfo) throw new Error('it does not verify');
      const { id, publicKey, counter } = registrationInfo.credential;
      return { passkey: { id, publicKey: encodeBase64(publicKey), counter, site }, bindingKey };
    });
    // The record is read after the verification has been awaited, as it may have changed since the
    // start. Nothing is awaited from here to the save, so no other request can come between them.
    const record = registry.managedBy(userId, bindingKey);
    if (
      record.passkeys.length >= MAX_PASSKEYS ||
      JSON.stringify(passkey).length > MAX_PASSKEY_LENGTH
    ) {
      throw new Refusal('This account has no room for that passkey');
    }
    registry.save({ ...record, passkeys: [...record.passkeys, passkey] });
    return registry.openSession(record);
  });

  links.answer(PASSKEY_SESSION_START_CALL, async ({ userId, origin }, { address }) => {
    const site = siteOf(origin);
    await limitCeremonies(address);
    const allowCredentials = passkeysAt(site, userId).map(({ id }) => ({ id }));
    // An empty list would not mean "none" to the browser: it would offer whichever passkeys it
    // holds for the site.
    if (allowCredentials.length === 0) throw new Refusal('This account has no passkey');
    const options = await generateAuthenticationOptions({
      rpID: site,
      allowCredentials,
      userVerification: 'required',
    });
    return begin(options, { userId, origin });
  });

  links.answer(PASSKEY_SESSION_FINISH_CALL, async ({ userId, response: given }) => {
    const used = await orRefusal(async () => {
      const response = assertionSchema.parse(given);
      const { site, expected } = end(userId, response.response.clientDataJSON);
      // The passkey must belong to this user and to the site of the ceremony, whatever id the
      // answer names.
      const passkey = passkeysAt(site, userId).find(({ id }) => id === response.id);
      if (!passkey) throw new Error('it does not belong to this account');
      const credential = { ...passkey, publicKey: new Uint8Array(decodeBase64(passkey.publicKey)) };
      const result = await verifyAuthenticationResponse({ response, credential, ...expected });
      if (!result.verified) throw new Error('it does not verify');
      return { ...passkey, counter: result.authenticationInfo.newCounter };
    });
    // The passkey was found in this user's record above. It is read again because verification was
    // awaited, and an older copy would undo changes saved meanwhile.
    const record = registry.find(userId)!;
    // Only the used passkey gets its new counter, say from 1 to 2, against which its next answer
    // is checked.
    const passkeys = record.passkeys.map((passkey) => (passkey.id === used.id ? used : passkey));
    registry.save({ ...record, passkeys });
    return registry.openSession(record);
  });
}

/** Refuses certificates, for which we do not ask: the library would fetch any revocation list that one names. */
function refuseCertificates({ response }: RegistrationResponseJSON): void {
  const attestation = decodeAttestationObject(isoBase64URL.toBuffer(response.attestationObject));
  const format = attestation.get('fmt');
  // A "packed" statement without a certificate list is signed with the new passkey's own key, and
  // so names no address.
  const isSelfAttested = format === 'packed' && !attestation.get('attStmt').get('x5c');
  if (format !== 'none' && !isSelfAttested) throw new Error('no attestation was asked for');
}

/** Checks the browser's answer, and tells the caller of any failure: it is of their making. */
function orRefusal<Result>(check: () => Promise<Result>): Promise<Result> {
  return check().catch((error) => {
    // A schema error's own message is a long list of issues, so a short phrase stands in for it.
    const reason = error instanceof z.ZodError ? 'it is malformed' : errorMessage(error);
    throw new Refusal(`The passkey was not accepted: ${reason}`);
  });
}
