import { unrefTimer } from '../../../sdk/util/timers';
import type { SyncContext } from '../context';
import { MAX_ANSWER_BYTES } from './protocol';
import { getValue } from './serve-changes';

const KEPT_FOR_MS = 10_000;

/**
 * Serves values that are too long for one answer. The one last asked for is kept until its last
 * piece: read anew for each, a value of 64 MB would hold up the host for half a minute.
 */
export class ValuePieces {
  readonly #context: SyncContext;
  #kept: { readonly id: string; readonly bytes: Uint8Array } | undefined;
  #timer: NodeJS.Timeout | undefined;

  constructor(context: SyncContext) {
    this.#context = context;
  }

  /** No bytes when the change was no longer active at its first piece. */
  get(id: string, from: number): { bytes: Uint8Array | null } {
    const bytes = this.#kept?.id === id ? this.#kept.bytes : getValue(this.#context, id);
    this.dispose();
    const end = from + MAX_ANSWER_BYTES;
    if (bytes && end < bytes.length) {
      this.#kept = { id, bytes };
      this.#timer = unrefTimer(setTimeout(() => this.dispose(), KEPT_FOR_MS));
    }
    return { bytes: bytes?.subarray(from, end) ?? null };
  }

  dispose(): void {
    clearTimeout(this.#timer);
    this.#kept = undefined;
  }
}
