import { AccessLevel } from '../../../sdk/system/levels';
import { batchesOf } from '../../../sdk/util/batches';
import { groupBy } from '../../../sdk/util/group-by';
import { PeerDeviceConsts } from '../../../sdk/util/peer-device-consts';
import { pausingEvery } from '../../../sdk/util/timers';
import type { Change } from '../../store/change';
import { DEVICES_TABLE, hasSignedRows } from '../../store/table-kinds';
import { isEarly } from '../apply/admission';
import {
  type ApplyOptions,
  applyChanges,
  openForSync,
  type Sender,
  TABLES_IN_A_TURN,
} from '../apply/apply-changes';
import { CHECKS_IN_A_TURN } from '../apply/check-changes';
import { accessLevelOf, isWritersDevice, type SyncContext } from '../context';
import type { SyncPeer } from '../types';
import { type Bookmark, ReaderBookmark, storedBookmark } from './bookmark';
import { type OfferedChange, sizeOf } from './offered-change';
import { pageToParts } from './page-parts';
import { type ListAnswer, MAX_ANSWER_BYTES, MAX_PAGE_SIZE } from './protocol';
import type { RemoteStore } from './remote-store';

/**
 * On a far device each page costs a round trip, and on ours a transaction, which writes the ends of all indexes anew.
 * But it is read and written in one go: with a thousand, users would see the host pause.
 */
const CATCH_UP_PAGE_SIZE = 600;

/** When a Reader's refused changes are read again: anchors may have come to confirm a new key. */
const DEFERRED_RETRY_MS = 3_600_000;

/** A page that is here or on its way. It is used only if the pull has come to just `after`. */
export interface PageAhead {
  readonly after: number;
  readonly page: ListAnswer | Promise<ListAnswer>;
}

export interface PullOptions {
  /** Called before each page that has something in it. */
  onProgress?(): void;
  /** The page that a notice brought along. */
  brought?: PageAhead;
}

/** Reads one store of one other device, from where it left off. One pull at a time. */
export class Puller {
  readonly #context: SyncContext;
  #readerBookmark: ReaderBookmark;
  #reconsiderCount = 0;
  #wasMostlyKnown = false;

  constructor(context: SyncContext) {
    this.#context = context;
    this.#readerBookmark = new ReaderBookmark(context.store.checkpoints);
  }

  /** Begins a Reader's log anew if changes in it were passed by. A new member or definition may make them count. */
  reconsider(): void {
    this.#reconsiderCount++;
    if (this.#readerBookmark.deferredAt !== undefined) this.#restartReader();
  }

  /** Reads until the last page, or a change from the future. Answers whether it came to the end. */
  async pull(remote: RemoteStore, { onProgress, brought }: PullOptions = {}): Promise<boolean> {
    const { log, now } = this.#context.store;
    const deferredMs = Math.abs(now() - (this.#readerBookmark.deferredAt ?? now()));
    if (deferredMs > DEFERRED_RETRY_MS) this.reconsider();
    let ahead = brought;
    for (;;) {
      const bookmark = await this.#bookmarkFor(remote);
      if (!bookmark) return false;
      const page = await this.#read(remote, bookmark.position, ahead);
      if (page.through === bookmark.position) return true;
      // On a full disk, the user could not even remove the group that fills it.
      await this.#context.store.db.assertRoom?.();
      onProgress?.();

      const offered = remote.parse(page.changes ?? []);
      const ids = page.ids ?? offered.map(({ changeId }) => changeId);
      const missingAsOf = log.appendCount;
      const missingIds = await log.table.filterToMissingChangeIds(ids);
      this.#wasMostlyKnown = missingIds.length * 2 < ids.length;
      ahead = await this.#askAhead(remote, page);

      const { through } = page;
      const isAllApplied = page.ids
        ? await this.#fetchAndApply(remote, bookmark, missingIds, through)
        : await this.#apply(remote, bookmark, withIds(offered, missingIds), {
            through,
            missingAsOf,
          });
      if (!isAllApplied) return false;
    }
  }

  /** The place from which to read on, or nothing for a stranger. Each page may change the role. */
  async #bookmarkFor({ peer }: RemoteStore): Promise<Bookmark | undefined> {
    const level = await accessLevelOf(this.#context, peer);
    if (level < AccessLevel.Reader) return undefined;
    const { checkpoints } = this.#context.store;
    if (level >= AccessLevel.Writer) return storedBookmark(checkpoints, peer.deviceId);
    if (this.#readerBookmark.epoch !== checkpoints.epoch) this.#restartReader();
    return this.#readerBookmark;
  }

  /** Takes a new bookmark. A page that is still under way moves the old one, which nobody reads any more. */
  #restartReader(): void {
    this.#readerBookmark = new ReaderBookmark(this.#context.store.checkpoints);
  }

  #read(
    remote: RemoteStore,
    position: number,
    ahead?: PageAhead,
  ): ListAnswer | Promise<ListAnswer> {
    if (ahead?.after === position) return ahead.page;
    // The first page is small, for a quick first sign of life. After it, fewer commits are cheaper.
    const limit = ahead ? CATCH_UP_PAGE_SIZE : PeerDeviceConsts.CHANGES_PAGE_SIZE;
    return this.#list(remote, position, limit);
  }

  /** Asks for the next page, so that the other device and the network work while we write this one. */
  async #askAhead(remote: RemoteStore, { through, isLast }: ListAnswer): Promise<PageAhead> {
    // An empty page, which ends the pull unless writing the last one has moved our position back.
    if (isLast) return { after: through, page: { through } };
    const page = this.#list(remote, through, CATCH_UP_PAGE_SIZE);
    page.catch(() => {});
    // A turn passes first, or the socket would send the request only after this page is written.
    await remote.peer.turn();
    return { after: through, page };
  }

  #list(remote: RemoteStore, after: number, limit: number): Promise<ListAnswer> {
    const idsOnly = this.#wasMostlyKnown;
    return remote.list(after, idsOnly ? MAX_PAGE_SIZE : limit, idsOnly);
  }

  /** Fetches and applies the changes answer by answer, so that long values are never in memory all at once. */
  async #fetchAndApply(
    remote: RemoteStore,
    bookmark: Bookmark,
    ids: string[],
    through: number,
  ): Promise<boolean> {
    let previous: OfferedChange[] | undefined;
    for await (const offered of remote.get(ids)) {
      if (previous && !(await this.#apply(remote, bookmark, previous))) return false;
      previous = offered;
    }
    return this.#apply(remote, bookmark, previous ?? [], { through });
  }

  /**
   * Answers false when it stopped before a change from the future, or because the sender is no Writer any more. The next
   * pull meets the rest again.
   */
  async #apply(
    remote: RemoteStore,
    bookmark: Bookmark,
    offered: OfferedChange[],
    { through, missingAsOf }: { through?: number; missingAsOf?: number } = {},
  ): Promise<boolean> {
    const { store } = this.#context;
    const firstEarly = offered.findIndex((change) => isEarly(change, store));
    const isAllTimely = firstEarly < 0;
    const timely = isAllTimely ? offered : offered.slice(0, firstEarly);
    const finish = () => {
      if (isAllTimely && through !== undefined) bookmark.moveTo(through);
    };
    if (bookmark instanceof ReaderBookmark) {
      await this.#applyFromReader(remote, bookmark, timely, finish);
      return isAllTimely;
    }
    const changes = await remote.complete(timely);
    if (!(await isWritersDevice(this.#context, remote.peer))) return false;
    // Missing changes were looked for by the ids that the device claimed. If one was false, they are looked for again.
    const areIdsTrue = changes.every(({ changeId }, at) => changeId === timely[at]?.changeId);
    const options = { finish, missingAsOf: areIdsTrue ? missingAsOf : undefined };
    const { deviceId, turn, pause } = remote.peer;
    const sender = { deviceId, isWriter: true, pause };
    // The user's own devices are few, so their records need not be measured.
    const parts = remote.isOwn
      ? [...batchesOf(changes, CATCH_UP_PAGE_SIZE)]
      : pageToParts(store.log, changes, CATCH_UP_PAGE_SIZE);
    for (const part of parts.slice(0, -1)) {
      await this.#commit(part, sender);
      await turn();
    }
    await this.#commit(parts.at(-1) ?? [], sender, options);
    return isAllTimely;
  }

  async #applyFromReader(
    remote: RemoteStore,
    bookmark: ReaderBookmark,
    offered: readonly OfferedChange[],
    finish: () => void,
  ): Promise<void> {
    const reconsiderCount = this.#reconsiderCount;
    const { peer } = remote;
    const { signed, hasUnknown } = await signedAmong(this.#context, offered, peer);
    const changes = await remote.complete(signed, { isSigned: true });
    let hasDeferred = hasUnknown;
    const sender = { deviceId: peer.deviceId, isWriter: false, pause: peer.pause };
    for await (const batch of withRestOfDevices(remote, changes)) {
      // Each part has so few records that it needs no pause.
      for (const part of pageToParts(this.#context.store.log, batch, CHECKS_IN_A_TURN - 1)) {
        await peer.turn();
        if (await this.#commit(part, sender)) hasDeferred = true;
      }
    }
    finish();
    if (!hasDeferred) return;
    bookmark.deferredAt ??= this.#context.store.now();
    // The grant that a refused change lacked may have been on this very page.
    if (reconsiderCount !== this.#reconsiderCount) this.reconsider();
  }

  /** Answers whether a change was passed by that may yet come to count. */
  #commit(changes: readonly Change[], sender: Sender, options?: ApplyOptions): Promise<boolean> {
    return this.#context.exclusively(() => applyChanges(this.#context, changes, sender, options));
  }
}

/** All that can count from a Reader. The rest is left unread, since a few kilobytes can keep us busy for a second. */
async function signedAmong(
  context: SyncContext,
  offered: readonly OfferedChange[],
  peer: SyncPeer,
) {
  const signed: OfferedChange[] = [];
  let hasUnknown = false;
  const pause = pausingEvery(TABLES_IN_A_TURN, () => peer.turn());
  for (const [tableName, changes] of groupBy(offered, (change) => change.tableName)) {
    await pause();
    const tracked = await openForSync(context, tableName);
    if (tracked === 'unknown') hasUnknown = true;
    else if (tracked === 'unsynced') continue;
    else if (tableName === DEVICES_TABLE || hasSignedRows(tracked.table)) signed.push(...changes);
  }
  return { signed, hasUnknown };
}

/**
 * Adds the other changes of each device row. From a Reader, that counts only with its owner's signature, which may be
 * on another page. The changes are given in batches, since each record that the page names may come back as long as a
 * page.
 */
async function* withRestOfDevices(
  remote: RemoteStore,
  changes: readonly Change[],
): AsyncGenerator<Change[]> {
  const isDevice = ({ tableName }: Change) => tableName === DEVICES_TABLE;
  let batch = changes.filter((change) => !isDevice(change));
  let fetchedBytes = 0;
  for (const [recordId, offered] of groupBy(
    changes.filter(isDevice),
    (change) => change.recordId,
  )) {
    const rest = await remote.activeChangesOf(DEVICES_TABLE, recordId);
    batch.push(...offered, ...rest);
    for (const change of rest) fetchedBytes += sizeOf(change);
    if (fetchedBytes < MAX_ANSWER_BYTES) continue;
    yield batch;
    [batch, fetchedBytes] = [[], 0];
  }
  yield batch;
}

function withIds(offered: readonly OfferedChange[], ids: readonly string[]): OfferedChange[] {
  const wanted = new Set(ids);
  return offered.filter(({ changeId }) => wanted.has(changeId));
}
