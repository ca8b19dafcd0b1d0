import { countedVersions, leadersOf } from '../../../sdk/data/authority/counted-memberships';
import { Devices } from '../../../sdk/data/devices/devices';
import { isOver } from '../../../sdk/data/groups/membership';
import { keySucceeds } from '../../../sdk/data/users/signing';
import { GroupMemberRole, mayGrant } from '../../../sdk/system/levels';
import { BoundedMap } from '../../../sdk/util/bounded-map';
import type { TrackedStore } from '../../store/tracked-store';
import type { PeerIdentity } from '../types';
import { MembershipVersions } from './membership-versions';
import { type GroupStore, Memberships, membershipAmong } from './memberships';

const REMEMBERED_READINGS = 500;
/** Whoever has not come in all that time counts as gone. */
export const LONGEST_ABSENCE_MS = 7 * 86_400_000;

/** By a device and by its user's key, when we last began to read the store from there, which we then did to the end. */
const readingsByStore = new WeakMap<TrackedStore, BoundedMap<string, number>>();

/** `since` is the latest that the store had taken until then. */
export function noteReading(
  store: TrackedStore,
  { deviceId, publicKey }: PeerIdentity,
  since: number,
): void {
  const readings = readingsByStore.get(store) ?? new BoundedMap(REMEMBERED_READINGS);
  readingsByStore.set(store, readings);
  for (const name of [deviceId, publicKey]) readings.set(name, since);
}

/** Whatever had come by then was followed by a reading from that device or user, or by a week in which they could come. */
function heardFrom(store: TrackedStore, name: string): number {
  const readAt = readingsByStore.get(store)?.get(name) ?? 0;
  return Math.max(readAt, store.now() - LONGEST_ABSENCE_MS);
}

/** Up to when those were heard who may have removed a signer before: one of them, and all. */
export interface Hearing {
  readonly one: number;
  readonly all: number;
}

/** Somebody who was made an Admin by others than the signers. */
interface Judge {
  readonly key: string;
  /** One of them may have yet to hear what its user has said on another. */
  readonly deviceIds: readonly string[];
  readonly role: GroupMemberRole;
  readonly since: number;
  /** That of the present, which one of the signers may have changed. */
  readonly presentRole: GroupMemberRole;
  readonly changedAt: number;
}

/**
 * Who may remove some Admins, going by what others have said: these may have made people up, or have just removed whoever
 * knows better. What we sign for somebody stands on our word, though they may have been removed before.
 */
export class Judges {
  readonly #store: TrackedStore;
  readonly #judges: readonly Judge[];
  /** On one of these, the user may have removed them. */
  readonly #ownDeviceIds: readonly string[];
  readonly #isOwn: (signingKey: string) => boolean;

  static async of(group: GroupStore, signingKeys: ReadonlySet<string>): Promise<Judges> {
    const { dataContext, store } = group;
    const { userDataContext, userId: ownId } = dataContext.userContext;
    const me = await dataContext.userContext.getMe();
    const { byUserId, userIdsOfAdmins } = await MembershipVersions.of(store);
    const { authority, leaders } = await Memberships.of(group, []);
    const { founderKey, founderUserId } = authority;
    const userIds = [...userIdsOfAdmins];
    const memberships = userIds.map((userId) => byUserId.get(userId) ?? []);
    const devices = await Devices(userDataContext).list({ userId: { $in: [...userIds, ownId] } });
    const deviceIdsOf = (id?: string) =>
      devices.flatMap(({ deviceId, userId }) => (userId === id ? deviceId : []));
    const byOthers = memberships.map((versions) =>
      membershipAmong(
        versions.filter(({ signingKey }) => !signingKeys.has(signingKey)),
        authority,
      ),
    );
    const leadersByOthers = leadersOf(founderKey, byOthers);
    const judges = memberships.flatMap((versions, at) => {
      const counted = countedVersions(byOthers[at] ?? [], leadersByOthers);
      const latest = counted.at(-1);
      const since = counted.find(({ role }) => role >= GroupMemberRole.Admin)?.signedAt ?? 0;
      if (!latest?.key || isOver(latest)) return [];
      const { key, role } = latest;
      const present = countedVersions(membershipAmong(versions, authority), leaders).at(-1);
      const isPresent = present?.key === key && !isOver(present);
      const presentRole = isPresent ? present.role : GroupMemberRole.None;
      const changedAt = present ? store.log.appliedAtOf(present.changeId) : 0;
      const deviceIds = deviceIdsOf(userIds[at]);
      return { key, deviceIds, role, since, presentRole, changedAt };
    });
    const isOwn = (signingKey: string) =>
      (ownId === founderUserId && signingKey === founderKey) ||
      (me !== undefined && keySucceeds(me, signingKey));
    const others = judges.filter(({ key }) => key !== me?.publicKey);
    const presentId = dataContext.userContext.deviceId();
    const ownDeviceIds = deviceIdsOf(ownId).filter((deviceId) => deviceId !== presentId);
    return new Judges(store, others, ownDeviceIds, isOwn);
  }

  private constructor(
    store: TrackedStore,
    judges: readonly Judge[],
    ownDeviceIds: readonly string[],
    isOwn: (signingKey: string) => boolean,
  ) {
    this.#store = store;
    this.#judges = judges;
    this.#ownDeviceIds = ownDeviceIds;
    this.#isOwn = isOwn;
  }

  /** Without a bound where nobody may know better. */
  hearingOf(signingKey: string, signerRole: GroupMemberRole): Hearing {
    const now = Number.POSITIVE_INFINITY;
    if (this.#isOwn(signingKey)) return { one: now, all: now };
    const since = this.#judges.find(({ key }) => key === signingKey)?.since ?? 0;
    const judges = this.#judges.filter(
      ({ key, role }) => key !== signingKey && mayGrant(role, signerRole),
    );
    // The removal by somebody who has led for longer stands, even if the signer has removed them too: see `leadersOf`.
    const inCharge = judges.filter(
      (judge) =>
        mayGrant(judge.presentRole, signerRole) ||
        (judge.since < since && judge.changedAt > heardFrom(this.#store, judge.key)),
    );
    const heardAt = (names: readonly string[]) =>
      [...this.#ownDeviceIds, ...names].map((name) => heardFrom(this.#store, name));
    const certain = heardAt(inCharge.map(({ key }) => key));
    const everybody = judges.flatMap(({ deviceIds, key }) =>
      deviceIds.length > 0 ? deviceIds : key,
    );
    return {
      one: certain.length > 0 ? Math.max(...certain) : now,
      all: Math.min(now, ...heardAt(everybody)),
    };
  }
}
