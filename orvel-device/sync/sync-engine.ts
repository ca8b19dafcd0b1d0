import type { DataContext } from '../../sdk/context/data-context';
import type { UserContext } from '../../sdk/context/user-context';
import type { ObservableSubscription } from '../../sdk/events/observable';
import { Listeners } from '../../sdk/util/listeners';
import { PeerDeviceConsts } from '../../sdk/util/peer-device-consts';
import { Throttle } from '../../sdk/util/throttle';
import { unrefTimer } from '../../sdk/util/timers';
import type { CommitSummary } from '../store/commit';
import { changesAuthority, changesDefinitions } from '../store/table-kinds';
import { SyncLink } from './exchange/sync-link';
import { GapChecks } from './repair/gap-checks';
import { StoreSync } from './store-sync';
import type { SyncEngineOptions, SyncPeer, SyncRules } from './types';

const { NOTIFY_CHANGE_DELAY, RESYNC_INTERVAL } = PeerDeviceConsts;

/** The least time between two notices of a store. Typing reaches the other device key by key. */
const NOTICE_INTERVAL_MS = 10;

interface OpenStore {
  readonly dataContext: DataContext;
  readonly sync: Promise<StoreSync>;
  close(): Promise<void>;
}

/** Keeps a user's stores in step with others. Data is only pulled: notices make that prompt, and the poll certain. */
export class SyncEngine {
  readonly gaps: GapChecks;
  readonly #userContext: UserContext;
  readonly #rules: SyncRules;
  /** Whether a device hears of a store's news at once: see `StoreElections`. */
  readonly #isPartner: (storeId: string, deviceId: string) => boolean;
  readonly #onAuthorityChanged: SyncEngineOptions['onAuthorityChanged'];
  readonly #links = new Set<SyncLink>();
  readonly #storesById = new Map<string, OpenStore>();
  readonly #statusChanged = new Listeners('A sync status listener failed:');
  readonly #storeRead = new Listeners<[storeId: string]>('A listener to finished pulls failed:');
  readonly #resharing = new Throttle(() => this.#reshareSoon(), NOTIFY_CHANGE_DELAY);
  readonly #groupsSubscription: ObservableSubscription;
  readonly #pollTimer: NodeJS.Timeout;
  readonly #roundsUnderWay = new Set<string>();
  #recoveryRevision = 0;
  #isDisposed = false;

  constructor(
    userContext: UserContext,
    { isPartner, onAuthorityChanged, ...rules }: SyncEngineOptions,
  ) {
    this.#userContext = userContext;
    this.#rules = rules;
    this.#isPartner = isPartner ?? (() => true);
    this.#onAuthorityChanged = onAuthorityChanged;
    this.gaps = new GapChecks(this, () => this.#statusChanged.notify());
    this.#groupsSubscription = userContext.groupIds.subscribe(() => this.#followGroups());
    this.#pollTimer = unrefTimer(setInterval(() => this.#poll(), RESYNC_INTERVAL));
  }

  get links(): SyncLink[] {
    return [...this.#links];
  }

  /** Rises whenever the recovery queue of a store may have changed. */
  get recoveryRevision(): number {
    return this.#recoveryRevision;
  }

  /** The personal store's id, and those of the user's groups. */
  storeIds(): string[] {
    return [this.#userContext.userId, ...this.#userContext.groupIds()];
  }

  /** Begins to synchronise with a device that has proved who it is. Dispose the link when the connection closes. */
  connect(peer: SyncPeer): SyncLink {
    const link = new SyncLink(peer, {
      storeIds: () => this.storeIds(),
      store: (storeId) => this.store(storeId),
      onStatusChanged: () => this.#statusChanged.notify(),
      onUnheard: (storeId) => {
        for (const other of this.#linksSharing(storeId))
          if (!other.isUnheard(storeId)) other.announce(storeId);
      },
      onRead: (storeId) => this.#storeRead.notify(storeId),
      onDisposed: (closed) => {
        this.#links.delete(closed);
        this.#statusChanged.notify();
      },
    });
    this.#links.add(link);
    void link.exchangeStores();
    return link;
  }

  /** One store's maintenance and recovery queue. It is opened on first use. */
  async store(storeId: string): Promise<StoreSync> {
    if (this.#isDisposed || !this.storeIds().includes(storeId)) {
      throw new Error(`There is no store ${storeId} to synchronise`);
    }
    return (this.#storesById.get(storeId) ?? this.#open(storeId)).sync;
  }

  peersSharing(storeId: string): SyncPeer[] {
    return this.#linksSharing(storeId).map(({ peer }) => peer);
  }

  idlePeersSharing(storeId: string): SyncPeer[] {
    const idle = this.#linksSharing(storeId).filter((link) => !link.statusOf(storeId).isSyncing);
    return idle.map(({ peer }) => peer);
  }

  /** Pulls one store, or all, from every device that shares it, and tells those to do the same. */
  async syncNow(storeId?: string): Promise<void> {
    await Promise.all([...this.#links].map((link) => link.exchangeStores()));
    await Promise.all(
      (storeId ? [storeId] : this.storeIds()).map(async (id) => {
        const links = this.#linksSharing(id);
        if (links.length === 0) return;
        for (const link of links) link.announce(id);
        await Promise.all(links.map((link) => link.pull(id)));
      }),
    );
  }

  /** Empties a store of all that the user's other devices can give back, and fetches it again. */
  async deleteLocalDatabase(storeId: string): Promise<void> {
    await (await this.store(storeId)).deleteLocalDatabase(this.peersSharing(storeId));
    this.noteRecoveryChange();
    for (const link of this.#linksSharing(storeId)) void link.pull(storeId);
  }

  /** Announces a change of the recovery queue that no commit announces: maintenance empties the queue without one. */
  noteRecoveryChange(): void {
    this.#recoveryRevision++;
    this.#statusChanged.notify();
  }

  /** Called when links, shared stores, pulls, recovery entries or gaps have changed. */
  onStatusChanged(listener: () => void): () => void {
    return this.#statusChanged.add(listener);
  }

  /** Called whenever a store has been read from another device to its end. */
  onStoreRead(listener: (storeId: string) => void): () => void {
    return this.#storeRead.add(listener);
  }

  /** Completes when the engine writes to no store any more. */
  async dispose(): Promise<void> {
    this.#isDisposed = true;
    clearInterval(this.#pollTimer);
    this.#resharing.dispose();
    this.#groupsSubscription.dispose();
    for (const link of this.#links) link.dispose();
    await Promise.all([...this.#storesById.values()].map((open) => open.close()));
  }

  #open(storeId: string): OpenStore {
    const dataContext = this.#userContext.getDataContext(storeId);
    let stopListening = () => {};
    const sync = StoreSync.open(dataContext, this.#rules).then((opened) => {
      const news: CommitSummary[] = [];
      const notices = new Throttle(
        () => this.#announce(storeId, news.splice(0)),
        NOTICE_INTERVAL_MS,
      );
      const unsubscribe = opened.store.onCommit((summary) => {
        if (summary.hasNewChanges) {
          news.push(summary);
          notices.request();
        }
        this.#noteCommit(storeId, summary);
      });
      stopListening = () => {
        unsubscribe();
        notices.dispose();
      };
      return opened;
    });
    const close = async () => {
      if (this.#storesById.get(storeId) === open) this.#storesById.delete(storeId);
      const opened = await sync.catch(() => undefined);
      stopListening();
      await opened?.dispose();
    };
    const open = { dataContext, sync, close };
    this.#storesById.set(storeId, open);
    sync.catch(close); // so that the next use tries again
    return open;
  }

  #noteCommit(storeId: string, summary: CommitSummary): void {
    if (summary.hasRecoveryNews) this.noteRecoveryChange();
    if (!changesAuthority(summary) && !changesDefinitions(summary)) return;
    this.#resharing.request();
    if (!changesAuthority(summary)) return;
    this.#onAuthorityChanged?.();
    if (storeId !== this.#userContext.userId) return;
    for (const [id, { sync }] of this.#storesById) {
      if (id === storeId) continue;
      sync.then((group) => group.noteAuthorityChange()).catch(() => {});
    }
  }

  #announce(storeId: string, news: readonly CommitSummary[]): void {
    const links = this.#linksSharing(storeId);
    // Until a silent device has answered or its line is closed, all are told: it may be the one that tells them.
    const isAnyUnheard = links.some((link) => link.isUnheard(storeId));
    for (const link of links) {
      const { deviceId } = link.peer;
      if (!isAnyUnheard && !this.#isPartner(storeId, deviceId)) continue;
      // A device is not told of its own changes: it passes them by at its next poll.
      if (news.every(({ sourceDeviceId }) => sourceDeviceId === deviceId)) continue;
      if (news.some(({ isLocal }) => isLocal)) link.announce(storeId);
      else link.announceAfterPull(storeId);
    }
  }

  #followGroups(): void {
    const { groupDataContexts, userId } = this.#userContext;
    for (const [storeId, open] of this.#storesById) {
      if (storeId !== userId && groupDataContexts.get(storeId) !== open.dataContext)
        void open.close();
    }
    this.#resharing.request();
  }

  /** Other stores may be shared now, and a device that has become a Writer has more to give. */
  #reshareSoon(): void {
    // Waits until every listener has heard of the commit: one of them renews the roles that a pull goes by.
    queueMicrotask(() => void this.#pullAll({ onlyIfChanged: true }));
  }

  async #pullAll(telling?: { onlyIfChanged: boolean }): Promise<void> {
    await Promise.all(
      [...this.#links].map(async (link) => {
        await link.exchangeStores(telling);
        await Promise.all(link.sharedStoreIds.map((storeId) => link.pull(storeId)));
      }),
    );
  }

  /** Pulls, and keeps the stores in order meanwhile: a device on a slow line may take days to send its log. */
  #poll(): void {
    void this.#pullAll();
    void this.#goThroughStores('upkeep', async (storeId) => {
      const sync = await this.store(storeId);
      await sync.correctClock();
      await sync.recovery.sweep(this.peersSharing(storeId));
      await sync.deleteOldHistoryIfDue();
    });
    void this.#goThroughStores('daily check', (storeId) => this.gaps.checkIfDue(storeId));
  }

  /** Does the work in one store after another, unless the last such round is still under way. Never fails. */
  async #goThroughStores(name: string, work: (storeId: string) => Promise<void>): Promise<void> {
    if (this.#roundsUnderWay.has(name)) return;
    this.#roundsUnderWay.add(name);
    for (const storeId of this.storeIds()) {
      try {
        await work(storeId);
      } catch (error) {
        // The group may have been removed meanwhile.
        const isStillHere = !this.#isDisposed && this.storeIds().includes(storeId);
        if (isStillHere) console.error(`Error in the ${name} of store ${storeId}:`, error);
      }
    }
    this.#roundsUnderWay.delete(name);
  }

  #linksSharing(storeId: string): SyncLink[] {
    return [...this.#links].filter((link) => link.sharedStoreIds.includes(storeId));
  }
}
