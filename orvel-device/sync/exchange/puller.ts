import { AccessLevel } from '../../../sdk/system/levels';
import { groupBy } from '../../../sdk/util/group-by';
import { PeerDeviceConsts } from '../../../sdk/util/peer-device-consts';
import { nextTurn } from '../../../sdk/util/timers';
import type { Change } from '../../store/change';
import { DEVICES_TABLE } from '../../store/table-kinds';
import { isEarly } from '../apply/admission';
import { type ApplyOptions, applyChanges } from '../apply/apply-changes';
import { accessLevelOf, type SyncContext } from '../context';
import { type OfferedChange, sizeOf } from './offered-change';
import { type ListAnswer, MAX_ANSWER_BYTES, MAX_PAGE_SIZE } from './protocol';
import type { RemoteStore } from './remote-store';

/**
 * A page is read and committed in one go. With a thousand, users would see the host pause. With
 * this many, most pages stay below 128 KB, above which each text takes new memory from the system.
 */
const CATCH_UP_PAGE_SIZE = 200;

/** Some refusals end by themselves, as when a user's anchors come to confirm a new key. */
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

interface ReaderPlace {
  after: number;
  epoch: number;
  /** Since when changes before `after` were passed by that may yet come to count. */
  deferredAt?: number;
}

/** The position in the other device's log that a page is read from, and the role of that device. */
interface Place {
  readonly remote: RemoteStore;
  readonly after: number;
  readonly isWriter: boolean;
  readonly epoch: number;
  /** The one that `after` came from. Once it is replaced, the page must not move its successor. */
  readonly readerPlace?: ReaderPlace;
}

/** Reads one store of one other device, from where it left off. One pull at a time. */
export class Puller {
  readonly #context: SyncContext;
  /**
   * Of a device that may only read. Never stored: once its user is a Writer, reading starts at the
   * stored checkpoint and finds what was passed by.
   */
  #readerPlace: ReaderPlace = { after: 0, epoch: 0 };
  #reconsiderCount = 0;
  #wasMostlyKnown = false;

  constructor(context: SyncContext) {
    this.#context = context;
  }

  /** A new member or definition may make changes count that were passed by. */
  reconsider(): void {
    this.#reconsiderCount++;
    if (this.#readerPlace.deferredAt !== undefined) this.#readerPlace = { after: 0, epoch: 0 };
  }

  /** Until the last page, or a change from the future. Answers whether it came to the end. */
  async pull(remote: RemoteStore, { onProgress, brought }: PullOptions = {}): Promise<boolean> {
    const { log, now } = this.#context.store;
    if (now() - (this.#readerPlace.deferredAt ?? now()) > DEFERRED_RETRY_MS) this.reconsider();
    let ahead = brought;
    for (;;) {
      const place = await this.#place(remote);
      if (!place) return false;
      // The first page is small, for a quick first sign of life. After it, fewer commits are cheaper.
      const limit = ahead ? CATCH_UP_PAGE_SIZE : PeerDeviceConsts.CHANGES_PAGE_SIZE;
      const page = await (ahead?.after === place.after
        ? ahead.page
        : this.#list(remote, place.after, limit));
      const { through } = page;
      if (through === place.after) return true;
      onProgress?.();

      const offered = remote.parse(page.changes ?? []);
      const ids = page.ids ?? offered.map(({ changeId }) => changeId);
      const missingAsOf = log.appendCount;
      const missingIds = await log.table.filterToMissingChangeIds(ids);
      this.#wasMostlyKnown = missingIds.length * 2 < ids.length;
      // After the last page the place is looked at once more: writing it may move that back.
      ahead = page.isLast
        ? { after: through, page: { through } }
        : await this.#askAhead(remote, through);

      const isWhole = page.ids
        ? await this.#fetchAndApply(missingIds, place, through)
        : await this.#apply(withIds(offered, missingIds), place, { through, missingAsOf });
      if (!isWhole) return false;
    }
  }

  /** So that the other device and the network work while we write. */
  async #askAhead(remote: RemoteStore, after: number): Promise<PageAhead> {
    const page = this.#list(remote, after, CATCH_UP_PAGE_SIZE);
    page.catch(() => {});
    await nextTurn(); // or the socket would send the request only after this page is written
    return { after, page };
  }

  /** The role is asked for every page, since the page before may have changed it. */
  async #place(remote: RemoteStore): Promise<Place | undefined> {
    const level = await accessLevelOf(this.#context, remote.peer);
    if (level < AccessLevel.Reader) return undefined;
    const { checkpoints } = this.#context.store;
    const { epoch } = checkpoints;
    if (level >= AccessLevel.Writer) {
      return { remote, after: checkpoints.get(remote.peer.deviceId), isWriter: true, epoch };
    }
    const readerPlace = this.#readerPlace;
    const after = readerPlace.epoch === epoch ? readerPlace.after : 0;
    return { remote, after, isWriter: false, epoch, readerPlace };
  }

  #list(remote: RemoteStore, after: number, limit: number): Promise<ListAnswer> {
    const idsOnly = this.#wasMostlyKnown;
    return remote.list(after, idsOnly ? MAX_PAGE_SIZE : limit, idsOnly);
  }

  /** One answer's worth at a time, so that a page of long values is never in memory at once. */
  async #fetchAndApply(ids: string[], place: Place, through: number): Promise<boolean> {
    let previous: OfferedChange[] | undefined;
    for await (const offered of place.remote.get(ids)) {
      if (previous && !(await this.#apply(previous, place))) return false;
      previous = offered;
    }
    return this.#apply(previous ?? [], place, { through });
  }

  /** Answers false when it stopped before a change from the future, which the next pull meets again. */
  async #apply(
    offered: OfferedChange[],
    place: Place,
    { through, missingAsOf }: { through?: number; missingAsOf?: number } = {},
  ): Promise<boolean> {
    const { store } = this.#context;
    const { remote, isWriter, epoch, readerPlace } = place;
    const { deviceId } = remote.peer;
    const firstEarly = offered.findIndex((change) => isEarly(change, store.now()));
    const timely = firstEarly < 0 ? offered : offered.slice(0, firstEarly);
    const position = firstEarly < 0 ? through : undefined;
    const changes = await remote.complete(timely);
    const apply = (batch: readonly Change[], options?: ApplyOptions) =>
      this.#context.exclusively(() =>
        applyChanges(this.#context, batch, { deviceId, isWriter }, options),
      );

    if (!readerPlace) {
      const saveCheckpoint = () => {
        if (position === undefined || store.checkpoints.epoch !== epoch) return;
        store.checkpoints.set(deviceId, position);
      };
      // The look for missing ids went by the ids that the device claimed.
      const areIdsTrue = changes.every(({ changeId }, at) => changeId === timely[at]?.changeId);
      await apply(changes, {
        finish: saveCheckpoint,
        missingAsOf: areIdsTrue ? missingAsOf : undefined,
      });
      return firstEarly < 0;
    }

    const reconsiderCount = this.#reconsiderCount;
    let hasDeferred = false;
    for await (const batch of withRestOfDevices(remote, changes)) {
      if (await apply(batch)) hasDeferred = true;
    }
    if (hasDeferred) readerPlace.deferredAt ??= store.now();
    if (position !== undefined) Object.assign(readerPlace, { after: position, epoch });
    // The grant that a refused change lacked may have been on this very page.
    if (hasDeferred && reconsiderCount !== this.#reconsiderCount) this.reconsider();
    return firstEarly < 0;
  }
}

/**
 * A Reader's device row counts only with its owner's signature, which may be on another page. Given
 * in batches, since each record that the page names may come back as long as a page.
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
