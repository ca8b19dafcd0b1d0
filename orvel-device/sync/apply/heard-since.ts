import { authorityOf } from '../../../sdk/data/authority/authority';
import { chainOfGrants } from '../../../sdk/data/authority/grant-chain';
import { countDevicesOf } from '../../../sdk/data/devices/devices';
import { GroupMembers } from '../../../sdk/data/groups/members';
import { GroupMemberRole } from '../../../sdk/system/levels';
import { BoundedMap } from '../../../sdk/util/bounded-map';
import type { TrackedStore } from '../../store/tracked-store';
import type { SyncContext } from '../context';
import { MembershipVersions } from './membership-versions';

const REMEMBERED_USERS = 200;
/** Whoever has not come in all that time counts as gone. */
const LONGEST_WAIT_MS = 7 * 86_400_000;

/** By user, when this device last began to read the store from one of theirs, which it then did to the end. */
const readingsByStore = new WeakMap<TrackedStore, BoundedMap<string, number>>();

/** `since` is the latest that the store had taken until then. */
export function noteReading(store: TrackedStore, userId: string, since: number): void {
  const readings = readingsByStore.get(store) ?? new BoundedMap(REMEMBERED_USERS);
  readingsByStore.set(store, readings);
  readings.set(userId, since);
}

/**
 * Which words of that signer another Admin's device has been read after: those that had come here by the time that this
 * answers. Whoever signed them may have been removed before, and what we sign for them stands on our word. Of those who
 * could have done that, the ones who are Admins only by the signer do not count: they may be made up.
 */
export async function heardUpTo(
  { dataContext, store }: Pick<SyncContext, 'dataContext' | 'store'>,
  signingKey: string,
  signerRole: GroupMemberRole,
): Promise<number> {
  const { userDataContext, userId: ownId } = dataContext.userContext;
  const signerIds = (await MembershipVersions.of(store)).userIdsByKey.get(signingKey);
  if (signerIds?.has(ownId)) return Number.POSITIVE_INFINITY;
  const authority = await authorityOf(dataContext);
  const admins = await GroupMembers(dataContext).list({ role: { $gte: GroupMemberRole.Admin } });
  const adminsByUserId = new Map(admins.map((admin) => [admin.userId, admin]));
  const others = [...authority.roles].flatMap(([id, role]) => {
    const mayRemoveSigner = id !== ownId && role >= Math.max(signerRole, GroupMemberRole.Admin);
    if (!mayRemoveSigner) return [];
    const chain = [...chainOfGrants(id, adminsByUserId, authority)];
    return chain.some((granterId) => signerIds?.has(granterId)) ? [] : id;
  });
  // The user may have removed them on another device.
  const isOnlyJudge = others.length === 0 && (await countDevicesOf(userDataContext, ownId)) <= 1;
  if (isOnlyJudge) return Number.POSITIVE_INFINITY;
  const readings = readingsByStore.get(store);
  const readAt = [ownId, ...others].map((id) => readings?.get(id) ?? 0);
  return Math.max(store.now() - LONGEST_WAIT_MS, ...readAt);
}
