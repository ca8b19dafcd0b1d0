import { z } from 'zod';
import { Devices } from '../../sdk/data/devices/devices';
import { defineSystemTable } from '../../sdk/data/system-table';
import { Users } from '../../sdk/data/users/users';
import { zodPeerId } from '../../sdk/orm/schema/field-schemas';
import { UNASKED } from '../../sdk/orm/unasked';
import { Listeners } from '../../sdk/util/listeners';
import { unrefTimer } from '../../sdk/util/timers';
import type { ConnectionManager } from '../net/connection-manager';
import { LONGEST_ABSENCE_MS } from '../sync/apply/heard-since';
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
}

interface Reads {
  /** By the clock that nobody sets. */
  readonly firstAt: number;
  readonly lastAt: number;
  /** By the system time, with which that of the other device agreed. */
  readonly lastDate: number;
}

/**
 * What no date can undo waits for this: an answer to somebody else, a deletion of contents.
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

  constructor(host: HeardStoresHost) {
    const { connections, syncEngine } = host;
    this.#host = host;
    const count = unrefTimer(setInterval(() => this.#countWaits(), COUNTED_EVERY_MS));
    this.#stops = [
      () => clearInterval(count),
      connections.onResume(() => this.#readsByStoreId.clear()),
      syncEngine.onStoreRead((storeId) => this.#noteRead(storeId)),
      this.#followGroups(),
    ];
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

  #followGroups(): () => void {
    const { groupIds } = this.#host.connections.userContext;
    let listedIds = groupIds();
    const subscription = groupIds.subscribe((ids) => {
      for (const groupId of ids.filter((id) => !listedIds.includes(id))) {
        this.#readsByStoreId.delete(groupId); // its store was closed before
      }
      listedIds = ids;
    });
    return () => subscription.dispose();
  }

  #noteRead(storeId: string): void {
    const before = this.#readsByStoreId.get(storeId);
    const mayHaveWaited = !before || this.#awaitedIds.has(storeId);
    const lastAt = performance.now();
    const firstAt = before?.firstAt ?? lastAt;
    this.#readsByStoreId.set(storeId, { firstAt, lastAt, lastDate: Date.now() });
    if (mayHaveWaited) this.#write((waits) => waits.delete(storeId, UNASKED));
    if (this.#isBeingRead(storeId) || !this.#awaitedIds.delete(storeId)) return;
    this.#heard.notify(storeId);
  }

  #countWaits(): void {
    this.#write(async (waits) => {
      // Whoever asked in an earlier run may not ask again in this one.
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
