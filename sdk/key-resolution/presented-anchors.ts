import type { DataContext } from '../context/data-context';
import { Users, writeResolvedUserKey } from '../data/users/users';
import { type AnchorRef, sameAnchorList } from '../identity/anchors';
import { askAnchors, getAnchorFetcher } from './anchor-hooks';
import { type AnchorListVerdict, resolvePresentedAnchors } from './anchor-verdicts';

/** Only the anchors on record can name their successors: a stolen key alone must not swap them. */
export async function evaluatePresentedAnchors({
  dataContext,
  userId,
  recordAnchors,
  presentedAnchors,
}: {
  dataContext: DataContext;
  userId: string;
  recordAnchors: AnchorRef[] | undefined;
  presentedAnchors: AnchorRef[] | undefined;
}): Promise<AnchorListVerdict> {
  if (sameAnchorList(recordAnchors, presentedAnchors)) return 'confirmed';
  if (!recordAnchors?.length || !getAnchorFetcher()) return 'vetoed';
  const outcomes = await askAnchors(recordAnchors, userId);
  const verdict = resolvePresentedAnchors({ userId, presented: presentedAnchors, outcomes });
  if (verdict !== 'confirmed') return verdict;
  const stored = await Users(dataContext).get(userId);
  if (stored?.publicKey) {
    await writeResolvedUserKey(dataContext, { ...stored, anchors: presentedAnchors });
  }
  return verdict;
}
