import { authorityOf } from '../../../sdk/data/authority/authority';
import { chainOfGrants } from '../../../sdk/data/authority/grant-chain';
import { GroupMembers } from '../../../sdk/data/groups/members';
import { GroupMemberRole } from '../../../sdk/system/levels';
import { BoundedMap } from '../../../sdk/util/bounded-map';
import type { TrackedStore } from '../../store/tracked-store';
import type { SyncContext } from '../context';
import { MembershipVersions, type SignedVersion } from './membership-versions';

const REMEMBERED_USERS = 200;

/** By user, when this device last began to read the store from one of theirs, which it then did to the end. */
const readingsByStore = new WeakMap<TrackedStore, BoundedMap<string, number>>();

/** `since` is the latest that the store had taken until then. */
export function noteReading(store: TrackedStore, userId: string, since: number): void {
  const readings = readingsByStore.get(store) ?? new BoundedMap(REMEMBERED_USERS);
  readingsByStore.set(store, readings);
  readings.set(userId, since);
}

/**
 * Whether another Admin's device has been read since that word came. Whoever signed it may have been removed by then,
 * and what we sign for them stands on our word. Of those who could have done that, the ones who are Admins only by the
 * signer do not count: they may be made up.
 */
export async function isHeardSince(
  { dataContext, store }: Pick<SyncContext, 'dataContext' | 'store'>,
  { changeId, signingKey }: SignedVersion,
  signerRole: GroupMemberRole,
): Promise<boolean> {
  const ownId = dataContext.userContext.userId;
  const signerIds = (await MembershipVersions.of(store)).userIdsByKey.get(signingKey);
  if (signerIds?.has(ownId)) return true;
  const authority = await authorityOf(dataContext);
  const admins = await GroupMembers(dataContext).list({ role: { $gte: GroupMemberRole.Admin } });
  const adminsByUserId = new Map(admins.map((admin) => [admin.userId, admin]));
  const others = [...authority.roles].flatMap(([id, role]) => {
    const mayRemoveSigner = id !== ownId && role >= Math.max(signerRole, GroupMemberRole.Admin);
    if (!mayRemoveSigner) return [];
    const chain = [...chainOfGrants(id, adminsByUserId, authority)];
    return chain.some((granterId) => signerIds?.has(granterId)) ? [] : id;
  });
  if (others.length === 0) return true;
  const cameAt = store.log.appliedAtOf(changeId);
  const readings = readingsByStore.get(store);
  return [ownId, ...others].some((id) => (readings?.get(id) ?? 0) >= cameAt);
}
