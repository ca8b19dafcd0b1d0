/*
 * Builds and checks the signed statements with which a user asks something of the account service.
 * Each signing function completes a request with its purpose, passes it through a zod schema and
 * signs what the schema returns. Its verifying counterpart gives isStatementSignedBy the key on
 * record, the same schema and the values that the caller expects. Statements without content of
 * their own come in pairs from statementFor, while the email bind and the anchor change carry one
 * more member and so have their own schemas.
 */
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

/**
 * The purpose may be any string here, so the schema alone does not tell one kind of statement from
 * another: each verifier has to pass the purpose it expects.
 */
const accountStatementSchema = z.object({
  purpose: z.string(),
  userId: zodPeerId,
  issuedAt: z.unknown(),
});
/**
 * Zod drops members that a schema does not list, so under the base schema the email would be gone
 * before signing.
 */
const emailBindSchema = accountStatementSchema.extend({ email: z.string() });
const anchorChangeSchema = accountStatementSchema.extend({ anchorsHash: z.string() });

export function signEmailBind(request: AccountRequest & { email: string }, secretKey: string) {
  // The purpose follows the spread, so it overrides one that the request happens to carry.
  const statement = emailBindSchema.parse({ ...request, purpose: ACCOUNT_EMAIL_BIND_PURPOSE });
  return signObjectWithSecretKey(statement, secretKey);
}

export function verifyEmailBind(check: AccountStatementCheck & { email: string }): boolean {
  const { signed, recordPublicKey, userId, email } = check;
  const expected = { purpose: ACCOUNT_EMAIL_BIND_PURPOSE, userId, email };
  return isStatementSignedBy(recordPublicKey, signed, emailBindSchema, expected);
}

export const { sign: signEmailStatus, verify: verifyEmailStatus } = statementFor(
  ACCOUNT_EMAIL_STATUS_PURPOSE,
);
export const { sign: signEmailUnbind, verify: verifyEmailUnbind } = statementFor(
  ACCOUNT_EMAIL_UNBIND_PURPOSE,
);
export const { sign: signPasskeyRegister, verify: verifyPasskeyRegister } = statementFor(
  ACCOUNT_PASSKEY_REGISTER_PURPOSE,
);
export const { sign: signSessionRequest, verify: verifySessionRequest } =
  statementFor('orvel-account-session');
/** A new key's own word that it is to be this user's. */
export const { sign: signKeyClaim, verify: verifyKeyClaim } =
  statementFor('orvel-account-key-claim');

export function signAnchorChange(request: AccountRequest, anchors: AnchorRef[], secretKey: string) {
  const change = { purpose: ACCOUNT_ANCHORS_PURPOSE, anchorsHash: hashObject({ anchors }) };
  return signObjectWithSecretKey(anchorChangeSchema.parse({ ...request, ...change }), secretKey);
}

/**
 * The statement holds only a hash of the list, so the caller brings the list itself and it is
 * hashed again here.
 */
export function verifyAnchorChange(check: AccountStatementCheck, anchors: AnchorRef[]): boolean {
  const { signed, recordPublicKey, userId } = check;
  const change = { purpose: ACCOUNT_ANCHORS_PURPOSE, anchorsHash: hashObject({ anchors }) };
  return isStatementSignedBy(recordPublicKey, signed, anchorChangeSchema, { ...change, userId });
}

/** Signs and verifies statements that say nothing but what they are for. */
function statementFor(purpose: string) {
  // Both functions close over one purpose, so a pair cannot drift apart.
  return {
    sign: (request: AccountRequest, secretKey: string) =>
      signObjectWithSecretKey(accountStatementSchema.parse({ ...request, purpose }), secretKey),
    verify: ({ signed, recordPublicKey, userId }: AccountStatementCheck) =>
      isStatementSignedBy(recordPublicKey, signed, accountStatementSchema, { purpose, userId }),
  };
}
