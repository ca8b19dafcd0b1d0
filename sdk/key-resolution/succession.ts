import { type KeySuccessionLink, MAX_KEY_SUCCESSION, type User } from '../data/users/users';
import type { AnchorKeyEntry } from '../identity/anchor-document';
import { verifySuccession } from '../identity/key-succession';
import { anchorsToAsk, askAnchors } from './anchor-hooks';

/** The profile's chain of keys with the entry's hand-over at its end. The oldest links make room. */
export function extendSuccession(
  { keySuccession = [] }: User,
  { issuedAt, authorizedBy }: AnchorKeyEntry,
): KeySuccessionLink[] {
  if (!authorizedBy) return keySuccession;
  return [...keySuccession, { ...authorizedBy, issuedAt }].slice(-MAX_KEY_SUCCESSION);
}

/** The chain that leads from the record's key to `publicKey`, if an anchor shows that hand-over. */
export async function fetchSuccessionTo(
  publicKey: string,
  record: User,
): Promise<KeySuccessionLink[] | undefined> {
  const { userId, publicKey: recordPublicKey } = record;
  const handOver = (await askAnchors(anchorsToAsk(record), userId))
    .flatMap((answer) => (answer.outcome === 'document' ? answer.document.keys : []))
    .filter((entry) => entry.publicKey === publicKey)
    .find((entry) => verifySuccession({ userId, recordPublicKey, entry }));
  return handOver && extendSuccession(record, handOver);
}
