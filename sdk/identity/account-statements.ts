import { z } from 'zod';
import { hashObject } from '../crypto/hashes';
import { type SignedObject, signObjectWithSecretKey } from '../crypto/signatures';
import { zodPeerId } from '../orm/schema/field-schemas';
import type { AnchorRef } from './anchors';
import { isStatementSignedBy } from './signed-statement';

export const ACCOUNT_EMAIL_BIND_PURPOSE = 'orvel-account-email-bind';
export const ACCOUNT_EMAIL_STATUS_PURPOSE = 'orvel-account-email-status';
export const ACCOUNT_EMAIL_UNBIND_PURPOSE = 'orvel-account-email-unbind';
export const ACCOUNT_PASSKEY_REGISTER_PURPOSE = 'orvel-account-passkey-register';
const ACCOUNT_SESSION_PURPOSE = 'orvel-account-session';
const ACCOUNT_KEY_CLAIM_PURPOSE = 'orvel-account-key-claim';
const ACCOUNT_ANCHORS_PURPOSE = 'orvel-account-anchors';

/** What a user asks of the account service. Whether it is recent enough, the service judges. */
export interface AccountRequest {
  userId: string;
  issuedAt: string | number;
}

export interface AccountStatementCheck {
  signed: SignedObject;
  recordPublicKey: string;
  userId: string;
}

const accountStatementSchema = z.object({
  purpose: z.string(),
  userId: zodPeerId,
  issuedAt: z.unknown(),
});
const emailBindSchema = accountStatementSchema.extend({ email: z.string() });
const anchorChangeSchema = accountStatementSchema.extend({ anchorsHash: z.string() });

export function signEmailBind(request: AccountRequest & { email: string }, secretKey: string) {
  const statement = emailBindSchema.parse({ ...request, purpose: ACCOUNT_EMAIL_BIND_PURPOSE });
  return signObjectWithSecretKey(statement, secretKey);
}

export function verifyEmailBind(check: AccountStatementCheck & { email: string }): boolean {
  const { signed, recordPublicKey, userId, email } = check;
  const expected = { purpose: ACCOUNT_EMAIL_BIND_PURPOSE, userId, email };
  return isStatementSignedBy(recordPublicKey, signed, emailBindSchema, expected);
}

export function signEmailStatus(request: AccountRequest, secretKey: string) {
  return signFor(ACCOUNT_EMAIL_STATUS_PURPOSE, request, secretKey);
}

export function verifyEmailStatus(check: AccountStatementCheck): boolean {
  return verifyFor(ACCOUNT_EMAIL_STATUS_PURPOSE, check);
}

export function signEmailUnbind(request: AccountRequest, secretKey: string) {
  return signFor(ACCOUNT_EMAIL_UNBIND_PURPOSE, request, secretKey);
}

export function verifyEmailUnbind(check: AccountStatementCheck): boolean {
  return verifyFor(ACCOUNT_EMAIL_UNBIND_PURPOSE, check);
}

export function signPasskeyRegister(request: AccountRequest, secretKey: string) {
  return signFor(ACCOUNT_PASSKEY_REGISTER_PURPOSE, request, secretKey);
}

export function verifyPasskeyRegister(check: AccountStatementCheck): boolean {
  return verifyFor(ACCOUNT_PASSKEY_REGISTER_PURPOSE, check);
}

export function signSessionRequest(request: AccountRequest, secretKey: string) {
  return signFor(ACCOUNT_SESSION_PURPOSE, request, secretKey);
}

export function verifySessionRequest(check: AccountStatementCheck): boolean {
  return verifyFor(ACCOUNT_SESSION_PURPOSE, check);
}

/** A new key's own word that it is to be this user's. */
export function signKeyClaim(request: AccountRequest, secretKey: string) {
  return signFor(ACCOUNT_KEY_CLAIM_PURPOSE, request, secretKey);
}

export function verifyKeyClaim(check: AccountStatementCheck): boolean {
  return verifyFor(ACCOUNT_KEY_CLAIM_PURPOSE, check);
}

export function signAnchorChange(request: AccountRequest, anchors: AnchorRef[], secretKey: string) {
  const change = { purpose: ACCOUNT_ANCHORS_PURPOSE, anchorsHash: hashObject({ anchors }) };
  return signObjectWithSecretKey(anchorChangeSchema.parse({ ...request, ...change }), secretKey);
}

export function verifyAnchorChange(check: AccountStatementCheck, anchors: AnchorRef[]): boolean {
  const { signed, recordPublicKey, userId } = check;
  const change = { purpose: ACCOUNT_ANCHORS_PURPOSE, anchorsHash: hashObject({ anchors }) };
  return isStatementSignedBy(recordPublicKey, signed, anchorChangeSchema, { ...change, userId });
}

function signFor(purpose: string, request: AccountRequest, secretKey: string) {
  return signObjectWithSecretKey(accountStatementSchema.parse({ ...request, purpose }), secretKey);
}

function verifyFor(purpose: string, { signed, recordPublicKey, userId }: AccountStatementCheck) {
  return isStatementSignedBy(recordPublicKey, signed, accountStatementSchema, { purpose, userId });
}
