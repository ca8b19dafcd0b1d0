/*
 * Lists, retries and settles the records that a store has logged changes for but could not write
 * as rows. A timed sweep and a retry on request share one attempt: the store's own history first,
 * then the peers one by one until the entry is gone. A person's choice goes to the functions that
 * keep, delete or ignore. Whatever changes the store runs under the context's `exclusively`, while
 * peers are asked outside it, so a slow device does not hold up other work.
 */
import type {
  NetworkControlResult,
  RecoveryEntryView,
} from '../../../sdk/contracts/system/network-shape';
import type { SyncRecoveryEntry } from '../../../sdk/data/changes/recovery-entry';
import { AccessLevel } from '../../../sdk/system/levels';
import { errorMessage } from '../../../sdk/util/errors';
import { countOf } from '../../../sdk/util/text';
import { applyChanges, openForSync, retryRecords } from '../apply/apply-changes';
import { LONGEST_WAIT_MS } from '../apply/write-verdict';
import { accessLevelOf, isOwnDevice, isWritersDevice, type SyncContext } from '../context';
import { RemoteStore } from '../exchange/remote-store';
import type { SyncPeer } from '../types';
import { viewOf } from './recovery-view';
import { deleteEverywhere, ignoreLocal, keepLocal, type Resolution } from './resolve-conflict';

/**
 * A recovery entry or its view fits this shape too. Passing one whole brings its `syncRecoveryId`
 * along, and so ties the call to that very entry.
 */
export interface EntryAddress {
  tableName: string;
  recordId: string;
  /** When given, an entry that has been replaced since is left alone. */
  syncRecoveryId?: string;
}

const GONE: NetworkControlResult = {
  success: false,
  message: 'The recovery entry is no longer there',
};

/**
 * The keys also serve as the list of resolutions that `resolve` accepts at run time.
 */
const MESSAGES_BY_RESOLUTION: Record<Resolution, string> = {
  keepLocal: "Kept this device's version",
  deleteEverywhere: 'Deleted the record on every device',
  ignoreLocal: 'Ignored the entry on this device',
};

/** The records of one store that could not be written, and what can be done about them. */
export class Recovery {
  readonly #context: SyncContext;

  constructor(context: SyncContext) {
    this.#context = context;
  }

  async list(): Promise<RecoveryEntryView[]> {
    const views: RecoveryEntryView[] = [];
    for (const entry of await this.#entries()) {
      const tracked = await openForSync(this.#context, entry.tableName);
      // A string in place of the table means that it could not be opened. The entry is still
      // listed, but without the details that need rows.
      views.push(viewOf(entry, typeof tracked === 'string' ? undefined : tracked.source.rows));
    }
    return views;
  }

  /** Tries the entries whose wait is over. Parked ones are not asked of other devices. */
  async sweep(peers: readonly SyncPeer[]): Promise<void> {
    const now = this.#context.store.now();
    // With waits of up to an hour and the clock at 12:00, an entry set for 11:59 is due, one set
    // for 12:30 is not, and one set for next year is due again.
    const due = {
      parkedAt: { $exists: false },
      // No wait is that long: the clock was ahead when it began.
      $or: [{ nextAttemptAt: { $lte: now } }, { nextAttemptAt: { $gt: now + LONGEST_WAIT_MS } }],
    };
    for await (const entry of this.#context.store.recoveryQueue.cursor(due)) {
      await this.#attempt(entry, peers);
    }
  }

  /** One entry, or without an address every entry of the store. */
  async retry(peers: readonly SyncPeer[], address?: EntryAddress): Promise<NetworkControlResult> {
    // All entries are read before the first attempt, since attempts take entries out of the queue.
    // Parked ones are included here, and peers are asked for them as well.
    const entries = address ? [this.#find(address)] : await this.#entries();
    const left: SyncRecoveryEntry[] = [];
    for (const entry of entries) {
      // Only an address can lead to nothing here. An empty store skips the loop and counts as a
      // success.
      if (!entry) return GONE;
      await this.#attempt(entry, peers);
      const still = this.#find(entry);
      if (still) left.push(still);
    }
    const [first] = left;
    if (!first) return { success: true, message: `Wrote ${countOf(entries.length, 'record')}` };
    // Of several failures just the first one left is quoted, with its latest error.
    const error = first.failures.at(-1)?.error;
    return {
      success: false,
      message: `Could not write ${countOf(left.length, 'record')}: ${error}`,
    };
  }

  resolve(address: EntryAddress, resolution: Resolution): Promise<NetworkControlResult> {
    // `hasOwn` also turns away names that every object inherits, such as 'toString'.
    if (!Object.hasOwn(MESSAGES_BY_RESOLUTION, resolution)) {
      return Promise.resolve({ success: false, message: `Unknown resolution: ${resolution}` });
    }
    // The entry is looked up inside the exclusive section, so what was done while this call waited
    // its turn is taken into account.
    return this.#context.exclusively(async () => {
      const entry = this.#find(address);
      if (!entry) return GONE;
      // The resolving functions refuse by throwing, for instance when the record has just changed.
      // The message becomes the answer and the entry stays.
      try {
        await this.#resolve(entry, resolution);
        return { success: true, message: MESSAGES_BY_RESOLUTION[resolution] };
      } catch (error) {
        return { success: false, message: errorMessage(error) };
      }
    });
  }

  async #resolve(entry: SyncRecoveryEntry, resolution: Resolution): Promise<void> {
    // This comes before the table is opened, so that an entry can be dismissed even when the
    // device no longer has its table.
    if (resolution === 'ignoreLocal') return ignoreLocal(this.#context, entry);
    const tracked = await openForSync(this.#context, entry.tableName);
    if (typeof tracked === 'string') throw new Error(`This device has no table ${entry.tableName}`);
    await (resolution === 'keepLocal' ? keepLocal : deleteEverywhere)(
      this.#context,
      tracked,
      entry,
    );
  }

  /** From this device's own history first; then each other device is asked for a copy. */
  async #attempt(entry: SyncRecoveryEntry, peers: readonly SyncPeer[]): Promise<void> {
    const context = this.#context;
    const { tableName, recordId } = entry;
    await context.exclusively(async () => {
      const tracked = await openForSync(context, tableName);
      // This leaves the callback only; the peers are still asked.
      if (typeof tracked === 'string') return;
      await retryRecords(context, tracked, [recordId], { isAttempt: true });
    });
    for (const peer of peers) {
      // Checked before each peer, as the local retry or the previous peer may have settled the
      // entry. One that was replaced under a new id ends the loop too.
      if (!this.#find(entry)) return;
      // Peers without at least read access are passed over and not asked.
      if ((await accessLevelOf(context, peer)) < AccessLevel.Reader) continue;
      const isOwn = isOwnDevice(context, peer);
      const remote = new RemoteStore(peer, context.dataContext.dataContextId, { isOwn });
      // A device that does not answer is no news about the record.
      const changes = await remote.activeChangesOf(tableName, recordId).catch(() => []);
      const sender = { deviceId: peer.deviceId, isWriter: await isWritersDevice(context, peer) };
      // Copies go through the same path as ordinary incoming changes, with the sender's standing
      // attached. After a failed request the list is empty.
      await context.exclusively(() => applyChanges(context, changes, sender));
    }
  }

  #find({ tableName, recordId, syncRecoveryId }: EntryAddress): SyncRecoveryEntry | undefined {
    const entry = this.#context.store.recoveryQueue.findRecordSync(tableName, recordId);
    // Without an id any entry of the record will do; with one, a newer entry for the same record
    // counts as not found.
    return syncRecoveryId && entry?.syncRecoveryId !== syncRecoveryId ? undefined : entry;
  }

  async #entries(): Promise<SyncRecoveryEntry[]> {
    const entries: SyncRecoveryEntry[] = [];
    for await (const entry of this.#context.store.recoveryQueue.cursor()) entries.push(entry);
    return entries;
  }
}
