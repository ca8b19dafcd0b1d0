import type { AnchorDocument } from './anchor-document';
import type { AnchorRef } from './anchors';
import type { SignedKeyContest } from './key-contest';

/** What one anchor says about one user. An anchor that cannot answer abstains. */
export type AnchorOutcome =
  | { outcome: 'abstain' }
  | { outcome: 'veto' }
  | { outcome: 'document'; document: AnchorDocument; maxAgeSeconds?: number };

/** Must settle in bounded time: a handshake is waiting for it. A pull never does: see `askBeside`. */
export type AnchorFetcher = (anchor: AnchorRef, userId: string) => Promise<AnchorOutcome>;

/** The anchor to ask about a user who has none on record. */
export type RegistryAnchor = (userId: string) => AnchorRef | undefined;

export type ContestFetcher = (userId: string) => Promise<SignedKeyContest[]>;

let anchorFetcher: AnchorFetcher | undefined;
let registryAnchor: RegistryAnchor | undefined;
let contestFetcher: ContestFetcher | undefined;

export function setAnchorFetcher(fetcher: AnchorFetcher | undefined): void {
  anchorFetcher = fetcher;
}

export function getAnchorFetcher(): AnchorFetcher | undefined {
  return anchorFetcher;
}

export function setRegistryAnchor(hook: RegistryAnchor | undefined): void {
  registryAnchor = hook;
}

export function getRegistryAnchor(): RegistryAnchor | undefined {
  return registryAnchor;
}

export function setContestFetcher(fetcher: ContestFetcher | undefined): void {
  contestFetcher = fetcher;
}

/** A user's own anchors, or else the registry. */
export function anchorsToAsk(record: { userId: string; anchors?: AnchorRef[] }): AnchorRef[] {
  if (record.anchors?.length) return record.anchors;
  const registry = registryAnchor?.(record.userId);
  return registry ? [registry] : [];
}

/** Asks all at once. Without a fetcher, every one of them abstains. */
export function askAnchors(
  anchors: readonly AnchorRef[],
  userId: string,
): Promise<AnchorOutcome[]> {
  return Promise.all(anchors.map((anchor) => askAnchor(anchor, userId)));
}

export async function fetchContests(userId: string): Promise<SignedKeyContest[]> {
  try {
    return (await contestFetcher?.(userId)) ?? [];
  } catch {
    return [];
  }
}

async function askAnchor(anchor: AnchorRef, userId: string): Promise<AnchorOutcome> {
  try {
    return (await anchorFetcher?.(anchor, userId)) ?? { outcome: 'abstain' };
  } catch (error) {
    console.warn(`Anchor ${anchor.url} failed for ${userId}`, error);
    return { outcome: 'abstain' };
  }
}
