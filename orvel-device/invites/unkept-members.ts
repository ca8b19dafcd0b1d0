import type { DataContext } from '../../sdk/context/data-context';
import { authorityOf, groupSigner } from '../../sdk/data/authority/authority';
import { GroupMembers } from '../../sdk/data/groups/members';
import { isOver } from '../../sdk/data/groups/membership';
import { mayGrant } from '../../sdk/system/levels';
import { trackedStoreOf } from '../store/past-versions';
import { MembershipVersions } from '../sync/apply/membership-versions';
import { membershipOf } from './ended-grant';

export interface UnkeptMember {
  readonly userId: string;
  readonly signedAt: number;
  /** The Admin who had let them in. */
  readonly granterId: string;
}

/**
 * Those who are out since the user took the role of whoever had let them in. What this device has known by then, it
 * has signed again or ended. To keep the others takes a person: a former Admin can date a grant as they like.
 */
export async function unkeptMembers(group: DataContext): Promise<UnkeptMember[]> {
  const store = await trackedStoreOf(GroupMembers(group));
  if (!store) return [];
  const authority = await authorityOf(group);
  const { byUserId, userIdsByKey } = await MembershipVersions.of(store);
  const unkept: UnkeptMember[] = [];
  for (const [userId, versions] of byUserId) {
    if (authority.roles.has(userId)) continue;
    const latest = versions.toSorted((a, b) => b.signedAt - a.signedAt)[0];
    if (!latest || isOver(latest)) continue;
    for (const granterId of userIdsByKey.get(latest.signingKey) ?? []) {
      const granter = await membershipOf(group, granterId);
      if (!granter || mayGrant(granter.role, latest.role)) continue;
      const isEndedByUser = groupSigner(authority, granter)?.signer === group.userContext.userId;
      const hasLeft = granterId === group.userContext.userId;
      if (isEndedByUser && !hasLeft) unkept.push({ userId, granterId, signedAt: latest.signedAt });
    }
  }
  return unkept;
}
