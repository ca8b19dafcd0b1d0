import type { DataContext } from '../../context/data-context';
import { signedByKey } from '../../crypto/signatures';
import { ASKED } from '../../orm/unasked';
import { followerOf } from '../authority/followers';
import { authorityTables } from '../authority/tables';
import { isSignedByUser } from '../users/signing';
import type { Group } from './groups';
import { pastVersionsOf } from './versions-source';

/**
 * Opens the group to strangers only as far as others had, once the owner of this key has no say any more. Whoever was
 * removed would read on as a stranger, and no screen shows that.
 */
export async function takeBackPublicRole(
  group: DataContext,
  userId: string,
  publicKey: string,
): Promise<void> {
  const { groups } = authorityTables(group);
  const stored = await groups.get(group.dataContextId);
  if (!stored?.publicRole) return;
  const { userRows } = await followerOf(group).current();
  const { inGroup, record } = userRows.get(userId) ?? {};
  const isTheirs = (version: Group) =>
    signedByKey(version) === publicKey ||
    [inGroup, record].some((user) => isSignedByUser(version, user));
  const versions = await pastVersionsOf(groups, group.dataContextId);
  const byOthers = openingsAmong(versions).findLast((version) => !isTheirs(version));
  if (byOthers?.publicRole === stored.publicRole) return;
  await groups.signAndSave(opened(stored, byOthers), ASKED);
}

/**
 * The versions by which somebody has opened the group to strangers, or closed it, earliest first. Whoever changes the name
 * only carries that on.
 */
export function openingsAmong(versions: readonly Group[]): Group[] {
  return versions
    .toSorted((a, b) => (a.signedAt ?? 0) - (b.signedAt ?? 0))
    .filter(({ publicRole }, at, sorted) => publicRole !== sorted[at - 1]?.publicRole);
}

/** The group, as far open as in the other version. */
export function opened({ publicRole: _, ...group }: Group, as: Group | undefined): Group {
  return as?.publicRole ? { ...group, publicRole: as.publicRole } : group;
}
