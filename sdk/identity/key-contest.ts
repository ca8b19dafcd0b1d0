/*
 * Defines, signs and verifies the statement by which the key on record objects to a pending key.
 * Signing checks the statement against the schema first, and verifying uses that same schema
 * together with the user and the two keys the caller has in mind.
 */
import { z } from 'zod';
import { type SignedObject, signObjectWithSecretKey } from '../crypto/signatures';
import { signedObjectMembersSchema } from '../crypto/signed-object-schema';
import { zodPeerId } from '../orm/schema/field-schemas';
import { parseInput } from '../orm/schema/parse-input';
import { isStatementSignedBy } from './signed-statement';

export const KEY_CONTEST_PURPOSE = 'orvel-key-contest';

/** The objection of the key on record, `publicKey`, to a recovery that goes on without it. */
export const keyContestStatementSchema = z.object({
  purpose: z.literal(KEY_CONTEST_PURPOSE),
  userId: zodPeerId,
  publicKey: z.string().min(1),
  pendingKey: z.string().min(1),
  at: z.string().min(1),
});
export type KeyContestStatement = z.infer<typeof keyContestStatementSchema>;

/**
 * The general signed object with its contents narrowed to a contest, for checking the shape of
 * one; the signature is left to verifyKeyContest.
 */
export const keyContestSignedSchema = signedObjectMembersSchema.extend({
  contents: keyContestStatementSchema,
});
export type SignedKeyContest = z.infer<typeof keyContestSignedSchema>;

export function signKeyContest(
  statement: KeyContestStatement,
  secretKey: string,
): SignedKeyContest {
  const checked = parseInput(keyContestStatementSchema, statement, 'Invalid key contest');
  return signObjectWithSecretKey(checked, secretKey);
}

export function verifyKeyContest({
  signed,
  userId,
  recordPublicKey,
  pendingKey,
}: {
  signed: SignedObject;
  userId: string;
  recordPublicKey: string;
  pendingKey: string;
}): boolean {
  // The purpose needs no expected value, as the schema admits only the one literal. The record key
  // serves twice: as the signer and as the publicKey named inside.
  return isStatementSignedBy(recordPublicKey, signed, keyContestStatementSchema, {
    userId,
    publicKey: recordPublicKey,
    pendingKey,
  });
}
