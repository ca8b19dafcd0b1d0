import { z } from 'zod';
import { type SignedObject, signObjectWithSecretKey } from '../crypto/signatures';
import { zodPeerId } from '../orm/schema/field-schemas';
import type { AnchorKeyEntry } from './anchor-document';
import { isStatementSignedBy } from './signed-statement';

export const KEY_SUCCESSION_PURPOSE = 'orvel-key-succession';

/** How many of a user's rotations somebody may miss. A reader checks a signature for each. */
export const MAX_HAND_OVERS = 16;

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

/** The hand-overs from the key on record to the entry's key, oldest first. Nothing unless each key signed the next. */
export function findSuccession({
  userId,
  recordPublicKey,
  entry,
  handOvers = [],
}: {
  userId: string;
  recordPublicKey: string;
  entry: AnchorKeyEntry;
  handOvers?: readonly AnchorKeyEntry[];
}): AnchorKeyEntry[] | undefined {
  const lineage = lineageOf(entry, handOvers);
  const signers = lineage.map(({ authorizedBy }) => authorizedBy?.publicKey ?? '');
  const first = signers.lastIndexOf(recordPublicKey);
  if (first < 0) return undefined;
  const succession = lineage.slice(first);
  const isSigned = succession.every((each, index) =>
    verifySuccession({ userId, recordPublicKey: signers[first + index]!, entry: each }),
  );
  return isSigned ? succession : undefined;
}

/** The entry, after those of `handOvers` that led to it. Their signatures are not checked. */
export function lineageOf(
  entry: AnchorKeyEntry,
  handOvers: readonly AnchorKeyEntry[],
): AnchorKeyEntry[] {
  const lineage: AnchorKeyEntry[] = [];
  for (let each: AnchorKeyEntry | undefined = entry; each && lineage.length < MAX_HAND_OVERS; ) {
    lineage.unshift(each);
    const signer: string | undefined = each.authorizedBy?.publicKey;
    each = handOvers.find(({ publicKey }) => publicKey === signer);
  }
  return lineage;
}
