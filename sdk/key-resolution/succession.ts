import { type KeySuccessionLink, MAX_KEY_SUCCESSION, type User } from '../data/users/users';
import type { AnchorDocument, AnchorKeyEntry } from '../identity/anchor-document';
import { type AnchorOutcome, anchorsToAsk, askAnchors } from '../identity/anchor-hooks';
import { findSuccession, lineageOf } from '../identity/key-succession';

interface KeySearch {
  readonly publicKey: string;
  readonly record: User;
  /** What the anchors have answered already. */
  readonly outcomes?: readonly AnchorOutcome[];
}

/** The profile's chain of keys with these hand-overs at its end. The oldest links make room. */
export function extendSuccession(
  { keySuccession = [] }: Pick<User, 'keySuccession'>,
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

/** The chain that leads from the known key to `publicKey`, if another profile of the user shows it. */
export function successionOnRecord(
  publicKey: string,
  known: User,
  record: User,
): KeySuccessionLink[] | undefined {
  const { userId, publicKey: recordPublicKey } = known;
  const handOvers = handOversOf(record);
  const entry = handOvers.find((each) => each.publicKey === publicKey);
  const succession = entry && findSuccession({ userId, recordPublicKey, entry, handOvers });
  return succession && extendSuccession(known, ...succession);
}

/** The chain that leads from the key on record to `publicKey`, if one of the user's anchors shows it. */
export async function fetchSuccessionTo(
  publicKey: string,
  record: User,
  outcomes?: readonly AnchorOutcome[],
): Promise<KeySuccessionLink[] | undefined> {
  const { userId, publicKey: recordPublicKey } = record;
  const succession = await findAtAnchors({ publicKey, record, outcomes }, (entry, handOvers) =>
    findSuccession({ userId, recordPublicKey, entry, handOvers }),
  );
  return succession && extendSuccession(record, ...succession);
}

/** The hand-overs that led to `publicKey` since the account was recovered. None of them begins at the key on record. */
export async function fetchLaterSuccessionTo(
  publicKey: string,
  record: User,
  outcomes?: readonly AnchorOutcome[],
): Promise<KeySuccessionLink[]> {
  const lineage = await findAtAnchors({ publicKey, record, outcomes }, lineageOf);
  return extendSuccession({}, ...(lineage ?? []));
}

async function findAtAnchors<Found>(
  { publicKey, record, outcomes }: KeySearch,
  find: (entry: AnchorKeyEntry, handOvers: readonly AnchorKeyEntry[]) => Found | undefined,
): Promise<Found | undefined> {
  const foundIn = ({ keys, handOvers = [] }: AnchorDocument) =>
    keys.filter((entry) => entry.publicKey === publicKey).map((entry) => find(entry, handOvers));
  return (outcomes ?? (await askAnchors(anchorsToAsk(record), record.userId)))
    .flatMap((answer) => (answer.outcome === 'document' ? foundIn(answer.document) : []))
    .find((found) => found !== undefined);
}
