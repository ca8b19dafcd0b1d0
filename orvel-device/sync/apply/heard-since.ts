import { authorityOf } from '../../../sdk/data/authority/authority';
import {
  countedVersions,
  leadersOf,
  type MembershipVersion,
} from '../../../sdk/data/authority/counted-memberships';
import { countDevicesOf } from '../../../sdk/data/devices/devices';
import { isOver } from '../../../sdk/data/groups/membership';
import { keySucceeds } from '../../../sdk/data/users/signing';
import { GroupMemberRole, mayGrant } from '../../../sdk/system/levels';
import { BoundedMap } from '../../../sdk/util/bounded-map';
import type { TrackedStore } from '../../store/tracked-store';
import { MembershipVersions } from './membership-versions';
import { type GroupStore, Memberships, membershipAmong } from './memberships';

const REMEMBERED_USERS = 200;
/** Whoever has not come in all that time counts as gone. */
export const LONGEST_ABSENCE_MS = 7 * 86_400_000;

/** By a user's key, when this device last began to read the store from a device of theirs, which it then did to the end. */
const readingsByStore = new WeakMap<TrackedStore, BoundedMap<string, number>>();

/** `since` is the latest that the store had taken until then. */
export function noteReading(store: TrackedStore, publicKey: string, since: number): void {
  const readings = readingsByStore.get(store) ?? new BoundedMap(REMEMBERED_USERS);
  readingsByStore.set(store, readings);
  readings.set(publicKey, since);
}

/** Whatever had come by then was followed by a reading from the owner of that key, or by a week in which they could come. */
function heardFrom(store: TrackedStore, publicKey = ''): number {
  const readAt = readingsByStore.get(store)?.get(publicKey) ?? 0;
  return Math.max(readAt, store.now() - LONGEST_ABSENCE_MS);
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
  const others = judges.filter((key) => key !== me?.publicKey);
  // The user may have removed them on another device.
  const isOnlyJudge = others.length === 0 && (await countDevicesOf(userDataContext, ownId)) <= 1;
  if (isOnlyJudge) return Number.POSITIVE_INFINITY;
  return Math.max(...[me?.publicKey, ...others].map((key) => heardFrom(store, key)));
}

/**
 * The keys of those whose removal of the signer would stand, going by what others have said: the signer may have made
 * people up, or have just removed whoever knows better. Such a person's removal stands if they have led for longer: see
 * `leadersOf`.
 */
async function judgesOf(
  group: GroupStore,
  signingKey: string,
  signerRole: GroupMemberRole,
): Promise<string[]> {
  const { store } = group;
  const { byUserId, userIdsOfAdmins } = await MembershipVersions.of(store);
  const { authority, leaders } = await Memberships.of(group, []);
  const memberships = [...userIdsOfAdmins].map((userId) => byUserId.get(userId) ?? []);
  const byOthers = memberships.map((versions) =>
    membershipAmong(
      versions.filter((version) => version.signingKey !== signingKey),
      authority,
    ),
  );
  const leadersByOthers = leadersOf(authority.founderKey, byOthers);
  const countedByOthers = byOthers.map((versions) => countedVersions(versions, leadersByOthers));
  const signerSince = sinceOf(
    countedByOthers.find((counted) => counted.at(-1)?.key === signingKey),
  );
  const mayRemoveSigner = (latest: MembershipVersion | undefined) =>
    latest !== undefined && !isOver(latest) && mayGrant(latest.role, signerRole);
  return memberships.flatMap((versions, at) => {
    const counted = countedByOthers[at] ?? [];
    const { key } = counted.at(-1) ?? {};
    if (!key || key === signingKey || !mayRemoveSigner(counted.at(-1))) return [];
    const latest = countedVersions(membershipAmong(versions, authority), leaders).at(-1);
    if (latest?.key === key && mayRemoveSigner(latest)) return key;
    const loweredAt = latest ? store.log.appliedAtOf(latest.changeId) : 0;
    return sinceOf(counted) < signerSince && loweredAt > heardFrom(store, key) ? key : [];
  });
}

/** When they were first made an Admin. */
function sinceOf(counted: readonly MembershipVersion[] = []): number {
  return counted.find(({ role }) => role >= GroupMemberRole.Admin)?.signedAt ?? 0;
}
