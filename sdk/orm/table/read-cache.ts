/*
 * Lets reads of one id share a single promise, which stays until its timer runs out or it is
 * forgotten.
 */
import { unrefTimer } from '../../util/timers';

const FOUND_TTL_MS = 30_000;
const MISSED_TTL_MS = 1000;

/** Pending and settled reads by record id. A miss or a failure is remembered only briefly. */
export class TableReadCache<T> {
  readonly #readsById = new Map<string, Promise<T | undefined>>();

  read(id: string, start: () => Promise<T | undefined>, ttlMs?: number): Promise<T | undefined> {
    const cached = this.#readsById.get(id);
    if (cached !== undefined) return cached;
    const read = start();
    this.#readsById.set(id, read);
    // The time counts from settling, so a slow read stays shared meanwhile.
    read.then(
      (record) => this.#expire(id, read, record ? ttlMs || FOUND_TTL_MS : MISSED_TTL_MS),
      () => this.#expire(id, read, MISSED_TTL_MS),
    );
    return read;
  }

  forget(id: string): void {
    this.#readsById.delete(id);
  }

  #expire(id: string, read: Promise<T | undefined>, afterMs: number): void {
    const timer = setTimeout(() => {
      // The id may have been forgotten and read anew since; the old timer must spare that newer
      // read.
      if (this.#readsById.get(id) === read) this.forget(id);
    }, afterMs);
    unrefTimer(timer);
  }
}
