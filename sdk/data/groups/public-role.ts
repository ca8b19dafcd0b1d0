import type { DataContext } from '../../context/data-context';
import { signedByKey } from '../../crypto/signatures';
import { ASKED, UNASKED } from '../../orm/unasked';
import { GroupMemberRole } from '../../system/levels';
import { followerOf } from '../authority/followers';
import { isSignedByMember } from '../authority/queries';
import { authorityTables } from '../authority/tables';
import type { GroupAuthority } from '../authority/types';
import { isSignedByUser } from '../users/signing';
import type { Group } from './groups';
import { pastVersionsOf } from './versions-source';

/**
 * Opens the group to strangers only as far as others had, once the owner of this key is no Admin any more. Whoever was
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
  const authority = await followerOf(group).current();
  const isTheirs = (version: Group) =>
    signedByKey(version) === publicKey || isSignedByMember(authority, userId, version);
  const versions = await pastVersionsOf(groups, group.dataContextId);
  const byOthers = openingBeside(isTheirs, openingsAmong(versions), authority);
  // The group may be less open by now than others had wanted. Nobody is asked whether to open it further.
  if ((byOthers?.publicRole ?? GroupMemberRole.None) >= stored.publicRole) return;
  await groups.signAndSave(opened(stored, byOthers), byOthers?.publicRole ? UNASKED : ASKED);
}

/** The versions that opened the group to strangers or closed it, earliest first. A new name only carries that on. */
function openingsAmong(versions: readonly Group[]): Group[] {
  return versions
    .toSorted((a, b) => (a.signedAt ?? 0) - (b.signedAt ?? 0))
    .filter(({ publicRole }, at, sorted) => publicRole !== sorted[at - 1]?.publicRole);
}

/** The last opening that still counts without one signer's. Whoever had closed the group may be gone by now. */
function openingBeside(
  isTheirs: (version: Group) => boolean,
  openings: readonly Group[],
  { roles, users }: GroupAuthority,
): Group | undefined {
  const admins = [...users.values()].filter(
    ({ userId }) => (roles.get(userId) ?? GroupMemberRole.None) >= GroupMemberRole.Admin,
  );
  const isByAdmin = (version: Group) => admins.some((admin) => isSignedByUser(version, admin));
  return openings.findLast(
    (version) => !isTheirs(version) && (!version.publicRole || isByAdmin(version)),
  );
}

/** The group, as far open as in the other version. */
function opened({ publicRole: _, ...group }: Group, as: Group | undefined): Group {
  return as?.publicRole ? { ...group, publicRole: as.publicRole } : group;
}
