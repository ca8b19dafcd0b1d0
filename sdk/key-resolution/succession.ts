import { type KeySuccessionLink, MAX_KEY_SUCCESSION, type User } from '../data/users/users';
import type { AnchorDocument, AnchorKeyEntry } from '../identity/anchor-document';
import { findSuccession } from '../identity/key-succession';
import { type AnchorOutcome, anchorsToAsk, askAnchors } from './anchor-hooks';

/** The profile's chain of keys with these hand-overs at its end. The oldest links make room. */
export function extendSuccession(
  { keySuccession = [] }: User,
  ...handOvers: AnchorKeyEntry[]
): KeySuccessionLink[] {
  const links = handOvers.flatMap(({ authorizedBy, issuedAt }) =>
    authorizedBy ? { ...authorizedBy, issuedAt } : [],
  );
  return [...keySuccession, ...links].slice(-MAX_KEY_SUCCESSION);
}

/** The profile's chain of keys, in the form in which anchors show it. */
export function handOversOf({ publicKey, keySuccession = [] }: User): AnchorKeyEntry[] {
  return keySuccession.map(({ issuedAt, ...authorizedBy }, index) => ({
    publicKey: keySuccession[index + 1]?.publicKey ?? publicKey,
    issuedAt,
    authorizedBy,
  }));
}

/** The chain that leads from the record's key to `publicKey`, if an anchor shows those hand-overs. */
export async function fetchSuccessionTo(
  publicKey: string,
  record: User,
  outcomes?: readonly AnchorOutcome[],
): Promise<KeySuccessionLink[] | undefined> {
  const { userId, publicKey: recordPublicKey } = record;
  const successionIn = ({ keys, handOvers }: AnchorDocument) =>
    keys
      .filter((entry) => entry.publicKey === publicKey)
      .map((entry) => findSuccession({ userId, recordPublicKey, entry, handOvers }));
  const succession = (outcomes ?? (await askAnchors(anchorsToAsk(record), userId)))
    .flatMap((answer) => (answer.outcome === 'document' ? successionIn(answer.document) : []))
    .find((found) => found !== undefined);
  return succession && extendSuccession(record, ...succession);
}
