import { z } from 'zod';
import { type SignedObject, signObjectWithSecretKey } from '../crypto/signatures';
import { zodPeerId } from '../orm/schema/field-schemas';
import type { AnchorKeyEntry } from './anchor-document';
import { isStatementSignedBy } from './signed-statement';

export const KEY_SUCCESSION_PURPOSE = 'orvel-key-succession';

/** The old key's word that the identity now belongs to `publicKey`. */
export const keySuccessionStatementSchema = z.object({
  purpose: z.literal(KEY_SUCCESSION_PURPOSE),
  userId: zodPeerId,
  publicKey: z.string().min(1),
  issuedAt: z.string().min(1),
});
export type KeySuccessionStatement = z.infer<typeof keySuccessionStatementSchema>;

export function signSuccession(
  statement: KeySuccessionStatement,
  oldSecretKey: string,
): SignedObject<KeySuccessionStatement> {
  return signObjectWithSecretKey(keySuccessionStatementSchema.parse(statement), oldSecretKey);
}

/** The entry by which an anchor shows that the old key handed over to `publicKey`. */
export function handOverEntry(
  { userId, publicKey, issuedAt }: Omit<KeySuccessionStatement, 'purpose'>,
  oldSecretKey: string,
): Required<Omit<AnchorKeyEntry, 'reason'>> {
  const statement = { purpose: KEY_SUCCESSION_PURPOSE, userId, publicKey, issuedAt } as const;
  const { contents: _statement, ...authorizedBy } = signSuccession(statement, oldSecretKey);
  return { publicKey, issuedAt, authorizedBy };
}

/** Whether the key on record handed the user's identity over to the entry's key. */
export function verifySuccession({
  userId,
  recordPublicKey,
  entry,
}: {
  userId: string;
  recordPublicKey: string;
  entry: AnchorKeyEntry;
}): boolean {
  if (!entry?.authorizedBy) return false;
  // An entry keeps the signature only, so the statement is put together again.
  const { publicKey, issuedAt } = entry;
  const contents = { purpose: KEY_SUCCESSION_PURPOSE, userId, publicKey, issuedAt };
  const signed = { ...entry.authorizedBy, contents };
  return isStatementSignedBy(recordPublicKey, signed, keySuccessionStatementSchema, {});
}
