import { authorityOf } from '../../../sdk/data/authority/authority';
import { countedVersions } from '../../../sdk/data/authority/counted-memberships';
import { leadersOf } from '../../../sdk/data/authority/leaders';
import { Devices } from '../../../sdk/data/devices/devices';
import { isOver } from '../../../sdk/data/groups/membership';
import { keySucceeds } from '../../../sdk/data/users/signing';
import { GroupMemberRole, mayGrant } from '../../../sdk/system/levels';
import { BoundedMap } from '../../../sdk/util/bounded-map';
import { groupBy } from '../../../sdk/util/group-by';
import { isSecondDeviceId } from '../../../sdk/util/ids';
import type { TrackedStore } from '../../store/tracked-store';
import type { PeerIdentity } from '../types';
import { MembershipVersions, type SignedVersion } from './membership-versions';
import { type GroupStore, Memberships, membershipAmong } from './memberships';

const DAY_MS = 86_400_000;
const REMEMBERED_READINGS = 500;
/** Whoever has not come in all that time counts as gone. */
export const LONGEST_ABSENCE_MS = 7 * DAY_MS;

/** By a device and by its user's key, when we last began to read the store from there, which we then did to the end. */
const readingsByStore = new WeakMap<TrackedStore, BoundedMap<string, number>>();
/** When it was last read from anybody. */
const latestReadings = new WeakMap<TrackedStore, number>();

/** `since` is the latest that the store had taken until then. */
export function noteReading(
  store: TrackedStore,
  { deviceId, publicKey }: PeerIdentity,
  since: number,
): void {
  const readings = readingsByStore.get(store) ?? new BoundedMap(REMEMBERED_READINGS);
  readingsByStore.set(store, readings);
  for (const name of [publicKey, nameOf(deviceId, publicKey)]) readings.set(name, since);
  latestReadings.set(store, store.now());
}

export function latestReading(store: TrackedStore): number {
  return latestReadings.get(store) ?? 0;
}

/** Anybody can connect under the id of somebody else's device. */
function nameOf(deviceId: string, publicKey: string): string {
  return `${publicKey} ${deviceId}`;
}

/**
 * Whatever had come by then was followed by a reading from that device or user, or by a week in which they could come.
 * This device may have been away itself, so the week ends with the latest reading.
 */
export function heardFrom(store: TrackedStore, name: string): number {
  const readAt = readingsByStore.get(store)?.get(name) ?? 0;
  return Math.max(readAt, latestReading(store) - LONGEST_ABSENCE_MS);
}

/**
 * Whoever may have removed the signers of some words before these came. What we sign again for such a signer stands on our
 * own word.
 */
export interface Judges {
  /** Whether one of them was read since that word came, or nobody can know better. */
  isOneHeardSince(word: SignedVersion): boolean;
  areAllHeardSince(word: SignedVersion): boolean;
}

export async function judgesOf(
  group: GroupStore,
  words: readonly SignedVersion[],
): Promise<Judges> {
  const { dataContext, store } = group;
  const { userContext } = dataContext;
  const { userId: ownId, userDataContext } = userContext;
  const { authority, leaders } = await Memberships.of(group, []);
  const { founderKey, founderUserId } = authority;
  const me = await userContext.getMe();
  const members = await membersByOthers(group, new Set(words.map(({ signingKey }) => signingKey)));
  const userIds = [ownId, ...members.map(({ userId }) => userId)];
  const isOfThem = { userId: { $in: userIds } };
  const noted = await Devices(userDataContext).list(isOfThem);
  const met = noted.filter(({ deviceId }) => !isSecondDeviceId(deviceId)); // read under the first
  const unmet = await Devices(dataContext).list({ ...isOfThem, ownerSignature: { $exists: true } });
  const devices = [
    ...met.map((device) => ({ ...device, seenAt: device.lastSeen.getTime() })),
    // Any Writer can change the rest of these rows. Only their owner has signed how to dial them.
    ...unmet.map((device) => ({ ...device, seenAt: device.reachability?.updatedAt ?? 0 })),
  ];
  const devicesByUserId = groupBy(devices, ({ userId }) => userId);
  const cameAt = ({ changeId }: SignedVersion) => store.log.signedRowCameAt(changeId);
  // Most people have had a device that is gone for good. But this one may have been off itself until a moment ago.
  const wasHereAt = (word: SignedVersion) => store.log.latestAppliedAt(cameAt(word) - DAY_MS);
  const devicesOf = (userId: string, publicKey: string, word: SignedVersion) =>
    (devicesByUserId.get(userId) ?? [])
      .filter(({ deviceId }) => deviceId !== userContext.deviceId())
      .filter(({ seenAt }) => seenAt > wasHereAt(word) - LONGEST_ABSENCE_MS)
      .map(({ deviceId }) => nameOf(deviceId, publicKey));
  // On one of these, the user may have removed the signer.
  const ownDevices = (word: SignedVersion) => devicesOf(ownId, me?.publicKey ?? '', word);

  const isOwn = ({ signingKey }: SignedVersion) =>
    (ownId === founderUserId && signingKey === founderKey) ||
    (me !== undefined && keySucceeds(me, signingKey));
  const mayRemove = (role: GroupMemberRole, { signingKey }: SignedVersion) =>
    mayGrant(role, leaders.get(signingKey) ?? GroupMemberRole.None);
  const judgesOn = (word: SignedVersion) =>
    members.filter(
      ({ key, role }) => key !== me?.publicKey && key !== word.signingKey && mayRemove(role, word),
    );
  const isHeardSince = (word: SignedVersion) => (name: string) =>
    heardFrom(store, name) >= cameAt(word);
  return {
    isOneHeardSince(word) {
      if (isOwn(word)) return true;
      const names = [...ownDevices(word), ...judgesOn(word).map(({ key }) => key)];
      return names.length === 0 || names.some(isHeardSince(word));
    },
    areAllHeardSince(word) {
      if (isOwn(word)) return true;
      // Each device of theirs, for one may have yet to hear what they have said on another.
      const names = judgesOn(word).flatMap(({ key, userId }) => {
        const theirs = devicesOf(userId, key, word);
        return theirs.length > 0 ? theirs : key;
      });
      return [...ownDevices(word), ...names].every(isHeardSince(word));
    },
  };
}

/** Going by what others than the signers have said. These may have made people up, or have just removed whoever knows better. */
interface MemberByOthers {
  readonly userId: string;
  readonly key: string;
  readonly role: GroupMemberRole;
}

export async function membersByOthers(
  group: GroupStore,
  signingKeys: ReadonlySet<string>,
): Promise<MemberByOthers[]> {
  const { byUserId, userIdsOfAdmins } = await MembershipVersions.of(group.store);
  const authority = await authorityOf(group.dataContext);
  const memberships = [...userIdsOfAdmins].map((userId) => {
    const versions = byUserId.get(userId) ?? [];
    const byOthers = versions.filter(({ signingKey }) => !signingKeys.has(signingKey));
    return membershipAmong(byOthers, authority);
  });
  const leaders = leadersOf(authority.founderKey, memberships);
  return memberships.flatMap((versions) => {
    const latest = countedVersions(versions, leaders).at(-1);
    if (!latest?.key || isOver(latest)) return [];
    const { key, role, userId } = latest;
    return { userId, key, role };
  });
}
