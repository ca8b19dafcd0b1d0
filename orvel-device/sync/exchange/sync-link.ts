import { isCallFailure } from '../../../sdk/device-links/call-failure';
import { coalesce } from '../../../sdk/util/coalesce';
import { errorMessage } from '../../../sdk/util/errors';
import { cutOutsideText } from '../../../sdk/util/outside-text';
import { CONNECTION_CLOSED_MESSAGE } from '../../../sdk/util/peer-device-consts';
import { nextTurn, withTimeout } from '../../../sdk/util/timers';
import { type StoreSync, storeNotShared } from '../store-sync';
import type { PullStatus, SyncCall, SyncPeer } from '../types';
import { answerSchemas, ask, parseRequest, requestSchemas } from './protocol';
import type { PageAhead } from './puller';
import type { ServedPage } from './serve-changes';

// A pull that finds nothing is news only when "last synchronised" would otherwise look stale.
const QUIET_TIME_MS = 30_000;

/** What a notice may bring along. For more the peer asks, at its own pace. */
const NOTICE_PAGE_SIZE = 20;
const NOTICE_PAGE_BYTES = 16 * 1024;
/** A line that has died is closed only after half a minute or more. */
const NOTICE_ANSWER_MS = 3000;

interface RunningPull {
  isAskedAgain: boolean;
  done: Promise<void>;
  owesNotice?: boolean;
}

export interface LinkHost {
  storeIds(): string[];
  store(storeId: string): Promise<StoreSync>;
  onStatusChanged(): void;
  /** The peer does not answer a notice. Whoever it should have told may not know. */
  onUnheard(storeId: string): void;
  /** We have everything that the peer offers. */
  onRead(storeId: string): void;
  onDisposed(link: SyncLink): void;
}

/** The synchronisation side of a connected device: the shared stores, and the pulls. `ServedLink` gives its calls. */
export class SyncLink {
  readonly peer: SyncPeer;
  readonly #host: LinkHost;
  readonly #statusesByStoreId = new Map<string, PullStatus>();
  readonly #pullsByStoreId = new Map<string, RunningPull>();
  /** Where our log ended when the peer last read to its end. Absent while it is catching up. */
  readonly #servedEndsByStoreId = new Map<string, number>();
  /** The stores of which a notice has long been under way: the line may have swallowed what it brought. */
  readonly #unheardStoreIds = new Set<string>();
  /** One round at a time: the peer chooses how often it offers, and how long its answers are. */
  readonly #askForGrants = coalesce(() => this.#fetchGrants());
  readonly #askForLostRoles = coalesce(() => this.#fetchEndsOfOwnRoles());
  #ourStoreIds: readonly string[] = [];
  /** Absent until the peer has told. */
  #theirStoreIds: readonly string[] | undefined;
  #toldStoreIds = '';
  #isDisposed = false;

  constructor(peer: SyncPeer, host: LinkHost) {
    this.peer = peer;
    this.#host = host;
  }

  /** The stores that each side lets the other read. */
  get sharedStoreIds(): string[] {
    return this.#ourStoreIds.filter((id) => this.#theirStoreIds?.includes(id));
  }

  statusOf(storeId: string): PullStatus {
    return this.#statusesByStoreId.get(storeId) ?? { isSyncing: false };
  }

  isUnheard(storeId: string): boolean {
    return this.#unheardStoreIds.has(storeId);
  }

  /** Whether the peer has yet to read something that we have, as far as it has asked. */
  isReading(storeId: string): boolean {
    return !this.#servedEndsByStoreId.has(storeId) || this.isUnheard(storeId);
  }

  /** Hand it every call of `SYNC_CALLS` that the peer makes, unparsed. */
  async answer(name: SyncCall, request: unknown): Promise<unknown> {
    if (this.#isDisposed) throw new Error(CONNECTION_CLOSED_MESSAGE);
    if (name === 'sync.stores') {
      const telling = parseRequest(name, requestSchemas.stores, request);
      this.#share(this.#ourStoreIds, telling.stores);
      this.#share(await this.#readableStoreIds(), this.#theirStoreIds);
      this.#toldStoreIds = this.#ourStoreIds.join();
      return { stores: this.#ourStoreIds };
    }
    if (name === 'sync.changed') {
      const { store, after, page } = parseRequest(name, requestSchemas.changed, request);
      if (this.sharedStoreIds.includes(store)) void this.pull(store, broughtPageOf(after, page));
      await nextTurn(); // nobody waits for this answer, but people do for the page
      return {};
    }
    const { store } = parseRequest(name, requestSchemas.any, request);
    // Asking for any other store would create it.
    if (!this.#host.storeIds().includes(store)) throw storeNotShared();
    const sync = await this.#host.store(store);
    if (name !== 'sync.list') return sync.answer(this.peer, name, request);
    const page = await sync.list(this.peer, parseRequest(name, requestSchemas.list, request));
    const wasReading = this.isReading(store);
    if (page.isLast) this.#servedEndsByStoreId.set(store, page.through);
    else this.#servedEndsByStoreId.delete(store);
    if (this.isReading(store) !== wasReading) this.#host.onStatusChanged();
    return page;
  }

  /**
   * Tells the peer which stores it may read, and hears which it lets us read. Never fails: the next poll tells again, also
   * because two tellings that cross on the way may leave the older one in force.
   */
  async exchangeStores({ onlyIfChanged = false } = {}): Promise<void> {
    const stores = await this.#readableStoreIds();
    void this.#askForGrants();
    void this.#askForLostRoles();
    const toldBefore = this.#toldStoreIds;
    const isStranger = stores.length === 0 && !toldBefore; // who is sent nothing
    if (isStranger || (onlyIfChanged && stores.join() === toldBefore)) return;
    this.#toldStoreIds = stores.join();
    this.#share(stores, this.#theirStoreIds);
    try {
      const answer = await ask(this.peer, 'sync.stores', { stores }, answerSchemas.stores);
      this.#share(this.#ourStoreIds, answer.stores);
    } catch {
      this.#toldStoreIds = toldBefore;
    }
  }

  /** Completes after a pull that began after this call. Never fails: the status says how it went. */
  pull(storeId: string, brought?: PageAhead): Promise<void> {
    const running = this.#pullsByStoreId.get(storeId);
    if (running) {
      running.isAskedAgain = true;
      return running.done;
    }
    const state: RunningPull = { isAskedAgain: true, done: Promise.resolve() };
    this.#pullsByStoreId.set(storeId, state);
    state.done = (async () => {
      for (let page = brought; state.isAskedAgain && !this.#isDisposed; page = undefined) {
        state.isAskedAgain = false;
        await this.#pullOnce(storeId, page);
      }
      this.#pullsByStoreId.delete(storeId);
      if (state.owesNotice) this.announce(storeId);
    })();
    return state.done;
  }

  /** Tells the peer that the store has news. A notice that is lost costs only time: the peer polls. */
  announce(storeId: string): void {
    this.#sendNotice(storeId).catch(() => {});
  }

  /** Tells the peer of others' news once a pull from it has ended: before, it would read its own ids back. */
  announceAfterPull(storeId: string): void {
    const running = this.#pullsByStoreId.get(storeId);
    if (running) running.owesNotice = true;
    else this.announce(storeId);
  }

  dispose(): void {
    if (this.#isDisposed) return;
    this.#isDisposed = true;
    this.#host.onDisposed(this);
  }

  async #sendNotice(store: string): Promise<void> {
    // The notice goes out even if its page cannot be read: the peer then asks for it, and the failure shows there.
    const brought = await this.#pageToBring(store).catch(() => undefined);
    const appliedAt =
      brought?.page.through ?? (await this.#host.store(store)).store.log.latestAppliedAt();
    const answer = this.peer.call('sync.changed', { store, appliedAt, ...brought });
    await withTimeout(answer, NOTICE_ANSWER_MS, 'No answer').catch(async () => {
      if (!this.isUnheard(store)) {
        this.#unheardStoreIds.add(store);
        this.#host.onUnheard(store);
      }
      this.#host.onStatusChanged();
      await answer.finally(() => {
        this.#unheardStoreIds.delete(store);
        this.#host.onStatusChanged();
      });
    });
  }

  /** What the peer would ask for next, if that is little and all there is. */
  async #pageToBring(store: string): Promise<{ after: number; page: ServedPage } | undefined> {
    const after = this.#servedEndsByStoreId.get(store);
    if (after === undefined) return undefined;
    this.#servedEndsByStoreId.delete(store);
    const request = { store, after, limit: NOTICE_PAGE_SIZE, idsOnly: false };
    const page = await (await this.#host.store(store)).list(this.peer, request);
    const isSmall = (page.changes?.length ?? 0) <= NOTICE_PAGE_BYTES;
    if (!page.isLast || !isSmall) {
      this.#host.onStatusChanged();
      return undefined;
    }
    this.#servedEndsByStoreId.set(store, page.through);
    return { after, page };
  }

  async #pullOnce(storeId: string, brought: PageAhead | undefined): Promise<void> {
    const before = this.statusOf(storeId);
    const { lastSyncedAt } = before;
    try {
      const sync = await this.#host.store(storeId);
      const onProgress = () => this.#setStatus(storeId, { isSyncing: true, lastSyncedAt });
      const isUpToDate = await sync.pull(this.peer, { onProgress, brought });
      const syncedAt = isUpToDate ? sync.store.now() : lastSyncedAt;
      this.#setStatus(storeId, { isSyncing: false, lastSyncedAt: syncedAt });
      if (isUpToDate) this.#host.onRead(storeId);
    } catch (thrown) {
      if (this.#isDisposed) return;
      const text = cutOutsideText(errorMessage(thrown));
      // Or the user would look on this computer for a full disk or a damaged file.
      const error = isCallFailure(thrown) ? `Another device says: ${text}` : text;
      if (error !== before.error) {
        console.warn(`Sync of ${storeId} from device ${this.peer.deviceId} failed: ${error}`);
      }
      this.#setStatus(storeId, { isSyncing: false, lastSyncedAt, error });
    }
  }

  #setStatus(storeId: string, status: PullStatus): void {
    const { isSyncing, error, lastSyncedAt = 0 } = this.statusOf(storeId);
    this.#statusesByStoreId.set(storeId, status);
    const endsQuietTime = (status.lastSyncedAt ?? 0) - lastSyncedAt >= QUIET_TIME_MS;
    if (status.isSyncing !== isSyncing || status.error !== error || endsQuietTime) {
      this.#host.onStatusChanged();
    }
  }

  async #readableStoreIds(): Promise<string[]> {
    const readable: string[] = [];
    for (const storeId of this.#host.storeIds()) {
      try {
        if (await (await this.#host.store(storeId)).mayRead(this.peer)) readable.push(storeId);
      } catch (error) {
        // One damaged store must not stop the others. A group may also have been removed meanwhile.
        const isStillHere = !this.#isDisposed && this.#host.storeIds().includes(storeId);
        if (isStillHere) console.error(`Store ${storeId} cannot be synchronised:`, error);
      }
    }
    return readable;
  }

  /** Never fails: the next poll asks again. */
  async #fetchGrants(): Promise<void> {
    const withheld = this.#host
      .storeIds()
      .filter((id) => this.#theirStoreIds?.includes(id) && !this.#ourStoreIds.includes(id));
    await Promise.allSettled(
      withheld.map(async (id) => {
        const sync = await this.#host.store(id);
        await sync.fetchRekeyedProfile(this.peer);
        await sync.fetchLostGrants(this.peer);
      }),
    );
  }

  /** Asks the peer why it lets us read a store no more, again each time: it may have heard more since. Never fails. */
  async #fetchEndsOfOwnRoles(): Promise<void> {
    await Promise.allSettled(
      this.#refusedStoreIds().map(async (id) =>
        (await this.#host.store(id)).fetchEndOfOwnRole(this.peer),
      ),
    );
  }

  /** The stores that the peer may read here, while it does not let us read them there. */
  #refusedStoreIds(): string[] {
    const theirs = this.#theirStoreIds;
    return theirs ? this.#ourStoreIds.filter((id) => !theirs.includes(id)) : [];
  }

  #share(ours: readonly string[], theirs: readonly string[] | undefined): void {
    const before = this.sharedStoreIds;
    const refusedBefore = this.#refusedStoreIds().join();
    this.#ourStoreIds = ours;
    const isNewOffer = theirs?.join() !== this.#theirStoreIds?.join();
    this.#theirStoreIds = theirs;
    if (isNewOffer) void this.#askForGrants();
    if (this.#refusedStoreIds().join() !== refusedBefore) void this.#askForLostRoles();
    const shared = this.sharedStoreIds;
    if (shared.join() === before.join()) return;
    for (const storeId of shared) if (!before.includes(storeId)) void this.pull(storeId);
    this.#host.onStatusChanged();
  }
}

function broughtPageOf(after: number | null | undefined, page: unknown): PageAhead | undefined {
  if (typeof after !== 'number') return undefined;
  const parsed = answerSchemas.list.safeParse(page);
  return parsed.success ? { after, page: parsed.data } : undefined;
}
