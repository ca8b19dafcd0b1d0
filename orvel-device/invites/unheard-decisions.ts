import type { DataContext } from '../../sdk/context/data-context';
import { authorityOf, groupSigner } from '../../sdk/data/authority/authority';
import { GroupMembers, membershipOf } from '../../sdk/data/groups/members';
import { isOver } from '../../sdk/data/groups/membership';
import { isTakenBack } from '../../sdk/data/groups/membership-history';
import { keySucceeds } from '../../sdk/data/users/signing';
import { mayGrant } from '../../sdk/system/levels';
import { trackedStoreOf } from '../store/past-versions';
import { MembershipVersions, type SignedVersion } from '../sync/apply/membership-versions';
import { findUndoneRemovals } from '../sync/apply/renewed-removals';
import { readMembership } from './known-membership';

/** Something that became of a member because one device had not heard of what another had decided. */
export interface UnheardDecision {
  readonly outcome: 'out' | 'back' | 'in';
  readonly userId: string;
  /** Of the word that is not in force, or of the user's removal, which is told of once. */
  readonly signedAt: number;
  /** The Admin who had let them in, has let them in again, or had removed them. This may be the user. */
  readonly adminId: string;
}

/**
 * What the user may want to set right, as their word had another outcome than they meant:
 *
 * - Whoever is out since the user took the role of the Admin who had let them in. Those of whom this device had
 *   heard were signed for or ended then. To keep the others takes a person, since a former Admin can date a grant as
 *   they like. Likewise, whoever is in though that Admin had removed them.
 * - The same for that Admin, who has to ask another one. Whoever is out of the group themselves is not told.
 * - Whoever is back after the user had removed them, by somebody who does not say that they knew. Devices on an
 *   earlier version never say so, and date every new role now.
 */
export async function findUnheardDecision(
  group: DataContext,
  groupMemberId: string,
): Promise<UnheardDecision | undefined> {
  const store = await trackedStoreOf(GroupMembers(group));
  if (!store) return undefined;
  const known = await MembershipVersions.of(store);
  const versions = known.ofRecord(groupMemberId).toSorted((a, b) => b.signedAt - a.signedAt);
  const [latest] = versions;
  const ownUserId = group.userContext.userId;
  if (!latest || latest.userId === ownUserId) return undefined;
  const { userId, signedAt } = latest;
  const authority = await authorityOf(group);
  const ownRole = authority.roles.get(ownUserId);
  if (!ownRole) return undefined;
  const isIn = Boolean(authority.roles.get(userId));
  const isOwn = ({ signingKey }: SignedVersion) =>
    known.userIdsByKey.get(signingKey)?.has(ownUserId);
  const removal = versions.find((version) => isOwn(version) && isOver(version));
  if (isIn && removal && mayGrant(ownRole, removal.role)) {
    const heard = await readMembership(group.userContext, group.dataContextId, userId);
    const own = heard?.history.words.find(({ version }) => version.signedAt === removal.signedAt);
    if (own && isTakenBack(own)) return undefined; // only an invite has come to nothing
    const member = await membershipOf(group, userId);
    const adminId = member?.deleted === undefined && groupSigner(authority, member ?? {})?.signer;
    if (!adminId || adminId === ownUserId) return undefined;
    // The program is just about to sign that removal again.
    const undone = await findUndoneRemovals({ dataContext: group, store });
    if (undone.some((one) => one.userId === userId)) return undefined;
    return { outcome: 'back', userId, adminId, signedAt: removal.signedAt };
  }
  const isInForce = isIn !== isOver(latest) || (!isIn && authority.roles.has(userId));
  if (isInForce) return undefined;
  for (const adminId of known.userIdsByKey.get(latest.signingKey) ?? []) {
    const admin = await membershipOf(group, adminId);
    // Whoever has lost their key and was let in again has the role, but not for what the lost key had signed.
    const profile = authority.userRows.get(adminId)?.inGroup;
    const isTheirKey = !profile || keySucceeds(profile, latest.signingKey);
    if (!admin || (isTheirKey && mayGrant(admin.role, latest.role))) continue;
    const isToBeTold =
      adminId === ownUserId
        ? !mayGrant(ownRole, latest.role)
        : groupSigner(authority, admin)?.signer === ownUserId;
    if (isToBeTold) return { outcome: isIn ? 'in' : 'out', userId, adminId, signedAt };
  }
  return undefined;
}
