import { authorityOf } from '../../../sdk/data/authority/authority';
import {
  countedVersions,
  leadersOf,
  type Roles,
} from '../../../sdk/data/authority/counted-memberships';
import { countDevicesOf } from '../../../sdk/data/devices/devices';
import { isOver } from '../../../sdk/data/groups/membership';
import { keySucceeds } from '../../../sdk/data/users/signing';
import { type GroupMemberRole, mayGrant } from '../../../sdk/system/levels';
import { BoundedMap } from '../../../sdk/util/bounded-map';
import type { TrackedStore } from '../../store/tracked-store';
import { MembershipVersions } from './membership-versions';
import { type GroupStore, Memberships, membershipAmong } from './memberships';

const REMEMBERED_USERS = 200;
/** Whoever has not come in all that time counts as gone. */
export const LONGEST_ABSENCE_MS = 7 * 86_400_000;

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
 * answers. Whoever signed them may have been removed before, and what we sign for them stands on our word.
 */
export async function heardUpTo(
  context: GroupStore,
  signingKey: string,
  signerRole: GroupMemberRole,
): Promise<number> {
  const { dataContext, store } = context;
  const { userDataContext, userId: ownId } = dataContext.userContext;
  const { founderKey, founderUserId } = await authorityOf(dataContext);
  const me = await dataContext.userContext.getMe();
  const isOwnAsFounder = ownId === founderUserId && signingKey === founderKey;
  if (isOwnAsFounder || (me && keySucceeds(me, signingKey))) return Number.POSITIVE_INFINITY;
  const judges = await judgesOf(context, signingKey, signerRole);
  const others = judges.filter((id) => id !== ownId);
  // The user may have removed them on another device.
  const isOnlyJudge = others.length === 0 && (await countDevicesOf(userDataContext, ownId)) <= 1;
  if (isOnlyJudge) return Number.POSITIVE_INFINITY;
  const readings = readingsByStore.get(store);
  const readAt = [ownId, ...others].map((id) => readings?.get(id) ?? 0);
  return Math.max(store.now() - LONGEST_ABSENCE_MS, ...readAt);
}

/** Who could have removed the signer. Whoever is an Admin only by the signer may be made up. */
async function judgesOf(
  group: GroupStore,
  signingKey: string,
  signerRole: GroupMemberRole,
): Promise<string[]> {
  const { byUserId, userIdsOfAdmins } = await MembershipVersions.of(group.store);
  const { authority, leaders } = await Memberships.of(group, []);
  const memberships = [...userIdsOfAdmins].map((userId) => byUserId.get(userId) ?? []);
  const byOthers = memberships.map((versions) =>
    membershipAmong(
      versions.filter((version) => version.signingKey !== signingKey),
      authority,
    ),
  );
  const leadersByOthers = leadersOf(authority.founderKey, byOthers);
  const mayRemoveSigner = (versions: ReturnType<typeof membershipAmong>, roles: Roles) => {
    const latest = countedVersions(versions, roles).at(-1);
    const isTheirs = latest?.key === signingKey;
    return (
      latest !== undefined && !isTheirs && !isOver(latest) && mayGrant(latest.role, signerRole)
    );
  };
  return memberships.flatMap((versions, at) => {
    const isJudge =
      mayRemoveSigner(membershipAmong(versions, authority), leaders) &&
      mayRemoveSigner(byOthers[at] ?? [], leadersByOthers);
    return isJudge ? (versions[0]?.userId ?? []) : [];
  });
}
