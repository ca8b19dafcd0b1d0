import { z } from 'zod';
import { authorityOf, getUserRole } from '../../sdk/data/authority/authority';
import { chainOfGrants } from '../../sdk/data/authority/grant-chain';
import { Devices } from '../../sdk/data/devices/devices';
import { GroupMembers } from '../../sdk/data/groups/members';
import { defineSystemTable } from '../../sdk/data/system-table';
import { Users } from '../../sdk/data/users/users';
import { zodPeerId } from '../../sdk/orm/schema/field-schemas';
import { UNASKED } from '../../sdk/orm/unasked';
import { GroupMemberRole } from '../../sdk/system/levels';
import { idFromKey } from '../../sdk/util/ids';
import { Listeners } from '../../sdk/util/listeners';
import { unrefTimer } from '../../sdk/util/timers';
import type { ConnectionManager } from '../net/connection-manager';
import type { NetworkManager } from '../net/network-manager';
import { openTrackedStore } from '../store/tracked-tables';
import { LONGEST_ABSENCE_MS, membersByOthers } from '../sync/apply/heard-since';
import type { SyncEngine } from '../sync/sync-engine';

const COUNTED_EVERY_MS = 10 * 60_000;
/** How long other devices may go on telling once one has been read. A member can make up a log without an end. */
const LONGEST_READ_MS = 10 * 60_000;

/** Kept, or a program that is started every day or every minute would begin to wait anew each time. */
const StoreWaits = defineSystemTable({
  name: 'StoreWaits',
  description: 'How long this device has waited in vain to read a store from another one',
  primaryKeyName: 'storeId',
  localOnly: true,
  schema: z.object({ storeId: zodPeerId, waitedMs: z.number() }), // of running
});

export interface HeardStoresHost {
  readonly connections: Pick<ConnectionManager, 'userContext' | 'onResume'> & {
    readonly localDevice: { readonly deviceId: string };
  };
  readonly syncEngine: Pick<SyncEngine, 'links' | 'onStoreRead'>;
  readonly dialSharers: NetworkManager['dialSharers'];
}

interface Reads {
  /** By the clock that nobody sets. */
  readonly firstAt: number;
  readonly lastAt: number;
  /** By the system time, with which that of the other device agreed. */
  readonly lastDate: number;
  /** The users whose devices it was read from. */
  readonly userIds: ReadonlySet<string>;
}

/**
 * What no date can undo waits for this: an answer to somebody else, a deletion of contents, letting somebody in.
 * The device may have been off for a month, and others know what has been decided since. A store is heard once
 * it has been read from one of them since the start or the last sleep, or if there is nobody to read it from.
 */
export class HeardStores {
  readonly #host: HeardStoresHost;
  readonly #readsByStoreId = new Map<string, Reads>();
  readonly #awaitedIds = new Set<string>();
  readonly #heard = new Listeners<[storeId: string]>('A listener to heard stores failed:');
  readonly #stops: (() => void)[];
  #writes: Promise<unknown> = Promise.resolve();
  #awakeSince = performance.now();
  /** When a group came to the user's list, also once more. Its store was closed before. */
  readonly #listedAtByGroupId = new Map<string, number>();

  constructor(host: HeardStoresHost) {
    const { connections, syncEngine } = host;
    this.#host = host;
    const count = unrefTimer(setInterval(() => this.#countWaits(), COUNTED_EVERY_MS));
    this.#stops = [
      () => clearInterval(count),
      connections.onResume(() => {
        this.#readsByStoreId.clear();
        this.#awakeSince = performance.now();
      }),
      syncEngine.onStoreRead((storeId, userId) => this.#noteRead(storeId, userId)),
      this.#followGroups(),
    ];
  }

  /** Since the start or the last sleep: for how long others could have come. */
  get awakeMs(): number {
    return performance.now() - this.#awakeSince;
  }

  /** For how long others could have told what they decide in the group. */
  openMs(groupId: string): number {
    const listedAt = this.#listedAtByGroupId.get(groupId) ?? 0;
    return Math.min(this.awakeMs, performance.now() - listedAt);
  }

  /**
   * With `withinMs`, they must have been read so recently: for what has come up long after the start. If the system
   * time has been set ahead since, it may be wrong, and it has not come up at all until another device agrees.
   */
  async has(storeIds: readonly string[], withinMs = Number.POSITIVE_INFINITY): Promise<boolean> {
    for (const storeId of storeIds) {
      if (await this.#hasHeard(storeId, withinMs)) continue;
      this.#awaitedIds.add(storeId);
      return false;
    }
    return true;
  }

  /**
   * The same for who is in a group, on which only an Admin's device has the latest word. This device may not know
   * yet that one of them was removed. So one is not enough, unless nobody else could have done that.
   */
  async hasFromAdmin(groupId: string): Promise<boolean> {
    const { read, isOtherRead } = await this.#adminsReadFrom(groupId);
    if (read.length > 0 && (await this.#knowAllRemovals(groupId, read))) return true;
    const waitId = isOtherRead ? restOfAdminsOf(groupId) : anyAdminOf(groupId);
    return this.#hasWaitedForAdmins(groupId, waitId);
  }

  /** A few links bring all that is written. So whoever waits for the Admins themselves has to dial their devices. */
  reachAdmins(groupId: string): void {
    const reach = async () => {
      const { userContext } = this.#host.connections;
      if (!userContext.groupIds().includes(groupId)) return;
      const { roles } = await authorityOf(userContext.getDataContext(groupId));
      const admins = [...roles].filter(([, role]) => role >= GroupMemberRole.Admin);
      const userIds = admins.map(([userId]) => userId);
      await this.#host.dialSharers(groupId, userIds);
    };
    reach().catch((error) => console.error('Could not dial the Admins of a group:', error));
  }

  /** Called once a store is heard that somebody has asked for in vain. */
  onHeard(listener: (storeId: string) => void): () => void {
    return this.#heard.add(listener);
  }

  /** Completes when nothing is written any more. */
  dispose(): Promise<unknown> {
    for (const stop of this.#stops.splice(0)) stop();
    return this.#writes;
  }

  async #hasHeard(storeId: string, withinMs: number): Promise<boolean> {
    const isBeingRead = this.#isBeingRead(storeId);
    const read = this.#readsByStoreId.get(storeId);
    if (!isBeingRead && read && ageOf(read) <= withinMs) return true;
    const { waitedMs = 0 } = (await this.#waits.get(storeId)) ?? {};
    if (waitedMs >= LONGEST_ABSENCE_MS) return true;
    return !isBeingRead && !(await this.#hasOtherReaders(storeId));
  }

  get #waits() {
    return StoreWaits(this.#host.connections.userContext.userDataContext);
  }

  /** The rest of a long log may tell more. */
  #isBeingRead(storeId: string): boolean {
    const { firstAt = Number.POSITIVE_INFINITY } = this.#readsByStoreId.get(storeId) ?? {};
    if (performance.now() - firstAt > LONGEST_READ_MS) return false;
    return this.#host.syncEngine.links.some((link) => link.statusOf(storeId).isSyncing);
  }

  /** Another device of the user, or one of a member that this user's devices have met. */
  async #hasOtherReaders(storeId: string): Promise<boolean> {
    const { userContext, localDevice } = this.#host.connections;
    const { userId, userDataContext } = userContext;
    const isGroup = userContext.groupIds().includes(storeId);
    if (!isGroup && storeId !== userId) return false;
    const others = await Devices(userDataContext).list({
      deviceId: { $ne: localDevice.deviceId },
    });
    const ownerIds = new Set(others.map((device) => device.userId));
    if (ownerIds.has(userId)) return true;
    if (!isGroup) return false;
    const profiles = Users(userContext.getDataContext(storeId));
    for (const ownerId of ownerIds) {
      // Whoever was only invited has no signed profile there.
      if ((await profiles.get(ownerId))?.signature) return true;
    }
    return false;
  }

  async #adminsReadFrom(groupId: string): Promise<{ read: string[]; isOtherRead: boolean }> {
    const read: string[] = [];
    for (const userId of this.#readsByStoreId.get(groupId)?.userIds ?? []) {
      if (await this.#isAdmin(groupId, userId)) read.push(userId);
    }
    const { userId: ownId } = this.#host.connections.userContext;
    return { read, isOtherRead: read.some((userId) => userId !== ownId) };
  }

  /**
   * Either all who could have removed somebody were read, or two of whom not both can have been removed themselves. Another
   * device of the user has often slept as long as this one.
   */
  async #knowAllRemovals(groupId: string, read: readonly string[]): Promise<boolean> {
    const { userContext } = this.#host.connections;
    const group = userContext.getDataContext(groupId);
    const authority = await authorityOf(group);
    const { founderUserId, keys, roles } = authority;
    const { Admin } = GroupMemberRole;
    const admins = read.filter((userId) => userId !== userContext.userId);

    // Whoever was removed may have made up the others, and have removed those who know better.
    const certainIds = [userContext.userId, founderUserId];
    const rows = await GroupMembers(group).list({ role: { $gte: Admin } });
    const rowsByUserId = new Map(rows.map((row) => [row.userId, row]));
    const chains = admins.map((userId) =>
      [...chainOfGrants(userId, rowsByUserId, authority)].filter((id) => !certainIds.includes(id)),
    );
    const areApart = (one: readonly string[], other: readonly string[]) =>
      !one.some((userId) => other.includes(userId));
    const isOneApart = (one: readonly string[], at: number) =>
      chains.slice(at + 1).some((other) => areApart(one, other));
    if (chains.some(isOneApart)) return true;

    const signingKeys = new Set(chains.flat().flatMap((userId) => keys.get(userId) ?? []));
    const store = await openTrackedStore(group);
    const byOthers = await membersByOthers({ dataContext: group, store }, signingKeys);
    const others = [...roles, ...byOthers.map(({ userId, role }) => [userId, role] as const)];
    return others.every(
      ([userId, role]) => role < Admin || admins.includes(userId) || userId === userContext.userId,
    );
  }

  async #hasWaitedForAdmins(groupId: string, waitId: string): Promise<boolean> {
    if (((await this.#waits.get(waitId))?.waitedMs ?? 0) >= LONGEST_ABSENCE_MS) return true;
    this.#awaitedIds.add(waitId);
    this.reachAdmins(groupId);
    return false;
  }

  async #isAdmin(groupId: string, userId: string): Promise<boolean> {
    const { userContext } = this.#host.connections;
    return (await getUserRole(groupId, userId, userContext)) >= GroupMemberRole.Admin;
  }

  #followGroups(): () => void {
    const { groupIds } = this.#host.connections.userContext;
    let listedIds = groupIds();
    const subscription = groupIds.subscribe((ids) => {
      for (const groupId of ids.filter((id) => !listedIds.includes(id))) {
        this.#readsByStoreId.delete(groupId);
        this.#listedAtByGroupId.set(groupId, performance.now());
      }
      listedIds = ids;
    });
    return () => subscription.dispose();
  }

  #noteRead(storeId: string, userId: string): void {
    const before = this.#readsByStoreId.get(storeId);
    const mayHaveWaited = !before || this.#awaitedIds.has(storeId);
    const lastAt = performance.now();
    const userIds = new Set(before?.userIds).add(userId);
    const firstAt = before?.firstAt ?? lastAt;
    this.#readsByStoreId.set(storeId, { firstAt, lastAt, lastDate: Date.now(), userIds });
    if (!before?.userIds.has(userId)) this.#endWaitForAdmins(storeId, userId);
    if (mayHaveWaited) this.#write((waits) => waits.delete(storeId, UNASKED));
    if (this.#isBeingRead(storeId) || !this.#awaitedIds.delete(storeId)) return;
    this.#heard.notify(storeId);
  }

  #endWaitForAdmins(groupId: string, userId: string): void {
    this.#write(async (waits) => {
      const { userId: ownId, groupIds } = this.#host.connections.userContext;
      if (!groupIds().includes(groupId) || !(await this.#isAdmin(groupId, userId))) return;
      const { read } = await this.#adminsReadFrom(groupId);
      const knowsAll = await this.#knowAllRemovals(groupId, read);
      const over = [
        ...(userId === ownId ? [] : [anyAdminOf(groupId)]),
        ...(knowsAll ? [restOfAdminsOf(groupId)] : []),
      ];
      const awaited = over.filter((waitId) => this.#awaitedIds.delete(waitId));
      for (const waitId of over) await waits.delete(waitId, UNASKED);
      if (awaited.length > 0) this.#heard.notify(groupId);
    });
  }

  #countWaits(): void {
    this.#write(async (waits) => {
      // Whoever asked in an earlier run may not ask again in this one, as a guest with an open link.
      const begun = await waits.list({ waitedMs: { $lt: LONGEST_ABSENCE_MS } });
      for (const { storeId } of begun) this.#awaitedIds.add(storeId);
      for (const storeId of this.#awaitedIds) {
        const waitedMs = ((await waits.get(storeId))?.waitedMs ?? 0) + COUNTED_EVERY_MS;
        await waits.save({ storeId, waitedMs }, UNASKED);
        const isOver = waitedMs >= LONGEST_ABSENCE_MS && this.#awaitedIds.delete(storeId);
        if (isOver) this.#heard.notify(storeId);
      }
    });
  }

  #write(work: (waits: ReturnType<typeof StoreWaits>) => Promise<unknown>): void {
    this.#writes = this.#writes
      .then(() => work(this.#waits))
      .catch((error) => console.error('Could not note how long a store was waited for:', error));
  }
}

function ageOf({ lastAt, lastDate }: Reads): number {
  return Math.max(performance.now() - lastAt, Date.now() - lastDate);
}

/** It is counted apart: a Writer's device may come every day. */
function anyAdminOf(groupId: string): string {
  return idFromKey(`wait for the Admins of ${groupId}`);
}

/** So is this: one Admin's device may come every day, and another's never again. */
function restOfAdminsOf(groupId: string): string {
  return idFromKey(`wait for the rest of the Admins of ${groupId}`);
}
