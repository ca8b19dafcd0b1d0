import type { DataContext } from '../../sdk/context/data-context';
import type { SyncGap } from '../../sdk/contracts/system/sync-check-shape';
import type { DeviceIdentity } from '../../sdk/data/devices/device-records';
import { anchorsConfirmed } from '../../sdk/key-resolution/ask-beside';
import { whenWritable } from '../../sdk/orm/sql/database';
import { AccessLevel } from '../../sdk/system/levels';
import { BoundedMap } from '../../sdk/util/bounded-map';
import { Refusal } from '../../sdk/util/errors';
import { KeyedQueue } from '../../sdk/util/keyed-queue';
import { nextTurn } from '../../sdk/util/timers';
import type { Change } from '../store/change';
import type { CommitSummary } from '../store/commit';
import { compactDatabase, deleteOldHistory, releaseFreeSpace } from '../store/compaction';
import { deleteTable } from '../store/delete-table';
import { emptyStore } from '../store/empty-store';
import { findFarChanges } from '../store/far-changes';
import { resetChangeTracking } from '../store/reset';
import { changesAuthority, changesDefinitions } from '../store/table-kinds';
import type { TrackedStore } from '../store/tracked-store';
import { openTrackedStore } from '../store/tracked-tables';
import { applyChanges } from './apply/apply-changes';
import { nextKeysIn } from './apply/held-profiles';
import { removeLeavers } from './apply/leavers';
import { noteReading } from './apply/next-keys';
import { Retries } from './apply/retries';
import {
  accessLevelOf,
  isOwnDevice,
  isWritersDevice,
  type SyncContext,
  writeCheckOf,
} from './context';
import {
  type CountAnswer,
  type ListRequest,
  parseRequest,
  requestSchemas,
} from './exchange/protocol';
import { Puller, type PullOptions } from './exchange/puller';
import { fetchRekeyedProfile } from './exchange/rekeyed-member';
import { RemoteStore } from './exchange/remote-store';
import { endOfOwnRole, fetchEndOfOwnRole } from './exchange/removed-member';
import {
  getChanges,
  getRecordChanges,
  listChanges,
  type ServedPage,
} from './exchange/serve-changes';
import { judgeShownGrants } from './exchange/shown-grants';
import { ValuePieces } from './exchange/value-pieces';
import { countServedChanges } from './repair/count-changes';
import { fetchLostGrants, readGrants, takeGrants } from './repair/lost-grants';
import { findMissingChanges, holdsAllOf } from './repair/range-comparison';
import { Recovery } from './repair/recovery';
import { pullStartTables } from './repair/start-tables';
import { hasAnyOf, rewriteFarChanges } from './repair/wrong-clock';
import type { SyncCall, SyncPeer, SyncRules } from './types';

const REMEMBERED_DEVICES = 200;
const LISTED_MISSING_CHANGES = 100;
const HISTORY_INTERVAL_MS = 24 * 3_600_000;

/** Everything about the synchronisation of one store but when it happens: that is the engine's. */
export class StoreSync {
  readonly storeId: string;
  readonly store: TrackedStore;
  readonly recovery: Recovery;
  readonly #context: SyncContext;
  readonly #retries: Retries;
  readonly #valuePieces: ValuePieces;
  readonly #queues = new KeyedQueue();
  readonly #pullersByDevice = new BoundedMap<string, Puller>(REMEMBERED_DEVICES);
  readonly #peersWithOurFarChanges = new WeakSet<SyncPeer>();
  readonly #unsubscribers: (() => void)[];
  #historyCleanedAt = 0;
  #pullCount = 0;
  #isBeingEmptied = false;
  #isSettleQueued = false;
  #isDisposed = false;

  static async open(dataContext: DataContext, rules: SyncRules): Promise<StoreSync> {
    return new StoreSync(dataContext, await openTrackedStore(dataContext), rules);
  }

  private constructor(dataContext: DataContext, store: TrackedStore, rules: SyncRules) {
    this.storeId = dataContext.dataContextId;
    this.store = store;
    this.#context = { dataContext, store, rules, exclusively: (step) => this.#run('write', step) };
    this.recovery = new Recovery(this.#context);
    this.#retries = new Retries(this.#context);
    this.#valuePieces = new ValuePieces(this.#context);
    this.#unsubscribers = [
      store.onCommit((summary) => this.#noteCommit(summary)),
      dataContext.tableContainer.onDefinitionChanged(() => this.#reconsider('definitions')),
      anchorsConfirmed.add(() => this.#reconsider('authority')),
    ];
    this.#reconsider('definitions');
  }

  async mayRead(peer: DeviceIdentity): Promise<boolean> {
    return (await accessLevelOf(this.#context, peer)) >= AccessLevel.Reader;
  }

  takesAllFrom(peer: DeviceIdentity): Promise<boolean> {
    return isWritersDevice(this.#context, peer);
  }

  /** The calls that read the store. Roles change, so each of them is checked. */
  async answer(peer: SyncPeer, name: SyncCall, request: unknown): Promise<unknown> {
    await this.correctClock();
    if (name === 'sync.record' && !this.#isDisposed && !(await this.mayRead(peer))) {
      const end =
        (await judgeShownGrants(this.#context, this.#remote(peer), request)) ??
        (await endOfOwnRole(this.#context, peer, request));
      if (end) return end;
    }
    const answer = await this.#serve(peer, () => this.#read(peer, name, request));
    // The other device may delete its copy on the strength of what it hears.
    if (name !== 'sync.list') this.store.db.flush?.();
    this.store.noteShared();
    return answer;
  }

  async list(peer: SyncPeer, request: ListRequest): Promise<ServedPage> {
    const page = await this.#serve(peer, () => this.#list(peer, request));
    this.store.noteShared();
    return page;
  }

  /** Takes what the peer has. Answers false when some of it is dated ahead and has to wait. */
  async pull(peer: SyncPeer, options?: PullOptions): Promise<boolean> {
    const device = `${peer.userId}:${peer.deviceId}`;
    const puller = this.#pullersByDevice.get(device) ?? new Puller(this.#context);
    this.#pullersByDevice.set(device, puller);
    this.#pullCount++;
    try {
      return await this.#run(device, async () => {
        await this.#correctClockWith(peer);
        const remote = this.#remote(peer);
        if (this.store.checkpoints.isEmpty()) {
          await pullStartTables(this.#context, remote).catch(() => {}); // these rows come with the log too
        }
        const since = this.store.log.latestAppliedAt();
        const isWhole = await puller.pull(remote, options);
        if (isWhole) noteReading(this.store, peer, since);
        // A profile with a new key of the device's user may have been held until this device was read.
        if (nextKeysIn(this.store).has(peer.publicKey)) this.#retries.noteChangeOf('authority');
        return isWhole;
      });
    } finally {
      this.#pullCount--;
      this.store.db.flush?.();
      await this.settle(() => peer.pause());
    }
  }

  /** Takes the new key of a peer that offers this store but may not read it here. */
  async fetchRekeyedProfile(peer: SyncPeer): Promise<void> {
    this.#pullCount++; // counts as a pull: nothing is judged anew before all has come
    try {
      await fetchRekeyedProfile(this.#context, this.#remote(peer));
    } finally {
      this.#pullCount--;
      this.#settleSoon();
    }
  }

  /** Takes the grants of a peer that offers this store, if it has lost what lets that peer read it here. */
  async fetchLostGrants(peer: SyncPeer): Promise<void> {
    await fetchLostGrants(this.#context, this.#remote(peer));
    await this.settle(() => peer.pause());
  }

  /** The changes that decide who is in the group. A store that is begun anew takes them from the damaged one. */
  readGrants(): Change[] {
    return readGrants(this.#context);
  }

  takeGrants(grants: readonly Change[]): Promise<void> {
    return takeGrants(this.#context, grants);
  }

  /** Asks a peer that may read this store here, but does not offer it, what has ended our own role. */
  fetchEndOfOwnRole(peer: SyncPeer): Promise<void> {
    return fetchEndOfOwnRole(this.#context, this.#remote(peer));
  }

  /** Tries again whatever is held or unwritten and may now succeed, with a pause after each step. */
  async settle(pause = nextTurn): Promise<void> {
    await this.#run('settle', async () => {
      this.#isSettleQueued = false;
      await this.#retries.run(pause);
      await removeLeavers(this.#context).catch((error) =>
        this.#report('removing whoever has left', error),
      );
    });
  }

  /** The personal store's rows have a say in every group's authority. */
  noteAuthorityChange(): void {
    this.#reconsider('authority');
  }

  /** `turn` is awaited between the steps: that of whoever asks from another device. */
  countChanges(request: unknown, turn?: () => Promise<void>): Promise<CountAnswer> {
    return countServedChanges(this.#context, request, turn);
  }

  /** Looks for changes that the device has and this store lacks, and fetches none of them. */
  async findGap(peer: SyncPeer): Promise<SyncGap> {
    const missing: SyncGap['missing'] = [];
    let missingCount = 0;
    const isComplete = await this.#compare(peer, (changes) => {
      missingCount += changes.length;
      const listed = changes.slice(0, LISTED_MISSING_CHANGES - missing.length);
      missing.push(...listed.map(({ value, transactionId, ...described }) => described));
    });
    const { storeId: dataContextId, store } = this;
    const found = { missing, missingCount, truncated: !isComplete, checkedAt: store.now() };
    return { dataContextId, deviceId: peer.deviceId, ...found };
  }

  /** Fetches what `findGap` finds, and answers how many of those changes this store now has. */
  async repairGap(peer: SyncPeer): Promise<number> {
    let repaired = 0;
    await this.#compare(peer, async (changes) => {
      const isWriter = await isWritersDevice(this.#context, peer);
      const sender = { deviceId: peer.deviceId, isWriter };
      await this.#run('write', () => applyChanges(this.#context, changes, sender));
      const ids = changes.map(({ changeId }) => changeId);
      repaired += ids.length - (await this.store.log.table.filterToMissingChangeIds(ids)).length;
    });
    await this.settle();
    return repaired;
  }

  compactDatabase(beforeTimestamp?: number): Promise<void> {
    return this.#run('write', () => compactDatabase(this.store, beforeTimestamp));
  }

  /**
   * Corrects the dates of what was written before the system time was set back and has not left this device. Until the
   * next device connects, it would overrule what others write.
   */
  async correctClock(): Promise<void> {
    if (!this.store.noticeSetBack()) return;
    await this.#run('write', () => rewriteFarChanges(this.#context, () => this.store.sharedUpTo));
  }

  /** Deletes old history once a day, as it would outgrow the rows many times over. */
  async deleteOldHistoryIfDue(): Promise<void> {
    const { now } = this.store;
    if (Math.abs(now() - this.#historyCleanedAt) < HISTORY_INTERVAL_MS) return;
    await deleteOldHistory(this.store, this.#context.exclusively);
    this.#historyCleanedAt = now();
  }

  resetChangeTracking(): Promise<void> {
    const context = this.#context;
    return this.#run('write', () =>
      resetChangeTracking(context.dataContext, (table) => writeCheckOf(context, table)),
    );
  }

  async resetDeviceSyncInfo(): Promise<void> {
    await whenWritable(this.store.db);
    this.store.checkpoints.clear();
  }

  deleteTable(tableName: string): Promise<void> {
    return this.#run('write', () => deleteTable(this.#context.dataContext, tableName));
  }

  /** Empties the store, to be filled again from the user's other devices. Refuses to lose a change. */
  deleteLocalDatabase(peers: readonly SyncPeer[]): Promise<void> {
    return this.#run('empty', async () => {
      const ownPeers = peers.filter((peer) => isOwnDevice(this.#context, peer));
      if (ownPeers.length === 0) {
        throw new Error(
          'None of your other devices is connected. This needs a second one, from which the database can be fetched again.',
        );
      }
      this.#isBeingEmptied = true;
      try {
        for (const peer of ownPeers) if (await this.#emptyIfHeldBy(peer)) return;
      } finally {
        this.#isBeingEmptied = false;
      }
      throw new Error(
        'None of your other connected devices has every change of this database yet. Let one of them finish syncing, then try again.',
      );
    });
  }

  /** Completes when nothing touches the store any more. */
  async dispose(): Promise<void> {
    this.#isDisposed = true;
    for (const unsubscribe of this.#unsubscribers) unsubscribe();
    this.#valuePieces.dispose();
    await this.#queues.run('write', () => {});
  }

  /**
   * Reads for a peer that may read the store, and looks again whether it may once that is done. Reading may wait for
   * others, even for the peer's own answers, and whoever was removed meanwhile would get what was written since.
   */
  async #serve<Answer>(peer: SyncPeer, read: () => Promise<Answer>): Promise<Answer> {
    await this.#assertMayRead(peer);
    const answer = await read();
    await this.#assertMayRead(peer);
    return answer;
  }

  async #assertMayRead(peer: SyncPeer): Promise<void> {
    if (this.#isDisposed || !(await this.mayRead(peer))) throw storeNotShared();
  }

  async #read(peer: SyncPeer, name: SyncCall, request: unknown): Promise<unknown> {
    const context = this.#context;
    switch (name) {
      case 'sync.list':
        return this.#list(peer, parseRequest(name, requestSchemas.list, request));
      case 'sync.get': {
        const parsed = parseRequest(name, requestSchemas.get, request);
        if ('ids' in parsed) return getChanges(context, parsed.ids);
        return this.#valuePieces.get(parsed.id, parsed.from);
      }
      case 'sync.record': {
        const { tableName, recordId } = parseRequest(name, requestSchemas.record, request);
        return getRecordChanges(context, tableName, recordId);
      }
      case 'sync.count':
        // Two devices could otherwise each be emptied on the strength of the other's copy.
        if (this.#isBeingEmptied) throw new Error('The other device is deleting this database');
        return countServedChanges(context, request, () => peer.turn());
      default:
        throw new Error('Unknown sync call');
    }
  }

  async #list(peer: SyncPeer, request: ListRequest): Promise<ServedPage> {
    await this.#correctClockWith(peer);
    this.#assertNotDisposed();
    return listChanges(this.#context, request);
  }

  async #emptyIfHeldBy(peer: SyncPeer): Promise<boolean> {
    await this.#correctClockWith(peer);
    const comparedUpTo = this.store.log.latestAppliedAt();
    if (!(await holdsAllOf(this.#context, this.#remote(peer)))) return false;
    return this.#run('write', async () => {
      if (this.store.log.latestAppliedAt() !== comparedUpTo) return false;
      emptyStore(this.#context.dataContext, this.store);
      await releaseFreeSpace(this.store);
      return true;
    });
  }

  #noteCommit(summary: CommitSummary): void {
    if (summary.sourceDeviceId) this.store.noteShared();
    else this.correctClock().catch((error) => this.#report('correcting the dates', error));
    this.#retries.noteCommit(summary);
    if (changesDefinitions(summary)) this.#reconsider('definitions');
    else if (changesAuthority(summary)) this.#reconsider('authority');
    else this.#settleSoon();
  }

  #reconsider(changed: 'authority' | 'definitions'): void {
    this.#retries.noteChangeOf(changed);
    for (const puller of this.#pullersByDevice.values()) puller.reconsider();
    this.#settleSoon();
  }

  /**
   * Tries held changes again soon. A pull does that at its end: after each page it would be wasted, and see conflicts
   * that pass.
   */
  #settleSoon(): void {
    if (!this.#retries.isDue || this.#pullCount > 0 || this.#isSettleQueued) return;
    this.#isSettleQueued = true;
    // Settles once for all that is written in this turn, such as the rows that are signed again for a removal.
    nextTurn()
      .then(() => this.settle())
      .catch((error) => this.#report('retrying held changes', error));
  }

  #report(doing: string, error: unknown): void {
    if (!this.#isDisposed) console.error(`Error ${doing} of ${this.storeId}:`, error);
  }

  /** Devices connect only when their clocks agree, so a peer is the proof that ours is right. */
  async #correctClockWith(peer: SyncPeer): Promise<void> {
    await this.correctClock();
    if (this.#peersWithOurFarChanges.has(peer)) return;
    const far = findFarChanges(this.store);
    if (far.length === 0) return;
    if (await hasAnyOf(this.#remote(peer), far)) this.#peersWithOurFarChanges.add(peer);
    else await this.#run('write', () => rewriteFarChanges(this.#context));
  }

  async #compare(
    peer: SyncPeer,
    take: (missing: Change[]) => void | Promise<void>,
  ): Promise<boolean> {
    const level = await accessLevelOf(this.#context, peer);
    if (level < AccessLevel.Reader) throw storeNotShared();
    const isWriter = level >= AccessLevel.Writer;
    return findMissingChanges(this.#context, this.#remote(peer), isWriter, take);
  }

  #remote(peer: SyncPeer): RemoteStore {
    const call: SyncPeer['call'] = async (name, request) => {
      const answer = await peer.call(name, request);
      // Going on would open the store's file again, which may have been deleted meanwhile.
      this.#assertNotDisposed();
      return answer;
    };
    const isOwn = isOwnDevice(this.#context, peer);
    return new RemoteStore({ ...peer, call }, this.storeId, { isOwn });
  }

  #run<Result>(queue: string, step: () => Promise<Result>): Promise<Result> {
    return this.#queues.run(queue, async () => {
      this.#assertNotDisposed();
      if (queue !== 'write') return step();
      await whenWritable(this.store.db);
      try {
        return await step();
      } finally {
        // A pull writes page after page, and flushes them together at its end.
        if (this.#pullCount === 0) this.store.db.flush?.();
      }
    });
  }

  #assertNotDisposed(): void {
    if (this.#isDisposed) throw new Error('The store is no longer synchronised');
  }
}

/** Refuses a store to a stranger, whether or not it is here: nobody may learn which groups this device has. */
export function storeNotShared(): Error {
  return new Refusal('This store is not shared with you');
}
