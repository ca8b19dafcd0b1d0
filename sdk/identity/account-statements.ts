import { z } from 'zod';
import { type SignedObject, signObjectWithSecretKey } from '../crypto/signatures';
import { zodPeerId } from '../orm/schema/field-schemas';
import { isStatementSignedBy } from './signed-statement';

export const ACCOUNT_EMAIL_BIND_PURPOSE = 'orvel-account-email-bind';
export const ACCOUNT_EMAIL_STATUS_PURPOSE = 'orvel-account-email-status';
export const ACCOUNT_EMAIL_UNBIND_PURPOSE = 'orvel-account-email-unbind';
export const ACCOUNT_PASSKEY_REGISTER_PURPOSE = 'orvel-account-passkey-register';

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

function signFor(purpose: string, request: AccountRequest, secretKey: string) {
  return signObjectWithSecretKey(accountStatementSchema.parse({ ...request, purpose }), secretKey);
}

function verifyFor(purpose: string, { signed, recordPublicKey, userId }: AccountStatementCheck) {
  return isStatementSignedBy(recordPublicKey, signed, accountStatementSchema, { purpose, userId });
}
