import { BoundedMap } from '../../../sdk/util/bounded-map';
import { unrefTimer } from '../../../sdk/util/timers';
import type { SyncContext } from '../context';
import { MAX_ANSWER_BYTES } from './protocol';
import { getValue } from './serve-changes';

const KEPT_FOR_MS = 10_000;
/** Two devices that catch up at once ask for their pieces by turns. */
const KEPT_VALUES = 2;

/** Serves values too long for one answer. The latest are kept in memory, since reading 64 MB takes a second. */
export class ValuePieces {
  readonly #context: SyncContext;
  readonly #valuesByChangeId = new BoundedMap<string, Uint8Array>(KEPT_VALUES);
  #timer: NodeJS.Timeout | undefined;

  constructor(context: SyncContext) {
    this.#context = context;
  }

  /** No bytes when the change was no longer active as its value was read. */
  get(changeId: string, from: number): { bytes: Uint8Array | null } {
    const value = this.#valuesByChangeId.get(changeId) ?? getValue(this.#context, changeId);
    if (!value) return { bytes: null };
    this.#valuesByChangeId.set(changeId, value);
    clearTimeout(this.#timer);
    this.#timer = unrefTimer(setTimeout(() => this.#valuesByChangeId.clear(), KEPT_FOR_MS));
    return { bytes: value.subarray(from, from + MAX_ANSWER_BYTES) };
  }

  dispose(): void {
    clearTimeout(this.#timer);
    this.#valuesByChangeId.clear();
  }
}
