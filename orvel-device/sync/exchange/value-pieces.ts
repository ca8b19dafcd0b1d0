import { type Deferred, deferred } from '../../../sdk/util/deferred';
import { KeyedQueue } from '../../../sdk/util/keyed-queue';
import { unrefTimer } from '../../../sdk/util/timers';
import type { SyncContext } from '../context';
import { MAX_ANSWER_BYTES } from './protocol';
import { getValue } from './serve-changes';

const KEPT_FOR_MS = 10_000;
/** How many times as long as its reading a value has its turn: so reading never takes up the host. */
const TURN_PER_READING = 5;

interface KeptValue {
  readonly id: string;
  readonly bytes: Uint8Array;
  unsentBytes: number;
  readonly turn: Deferred<void>;
}

/**
 * Serves values that are too long for one answer. Reading one of 64 MB holds up the host for a
 * second, so it is kept for its next pieces, and another is read only once this one has been sent
 * or has had its turn. Otherwise whoever asks for two by turns could hold up the host for good.
 */
export class ValuePieces {
  readonly #context: SyncContext;
  readonly #queue = new KeyedQueue();
  #kept: KeptValue | undefined;
  #timer: NodeJS.Timeout | undefined;
  #isDisposed = false;

  constructor(context: SyncContext) {
    this.#context = context;
  }

  /** No bytes when the change was no longer active as its value was read. */
  async get(id: string, from: number): Promise<{ bytes: Uint8Array | null }> {
    const value = this.#keptOf(id) ?? (await this.#queue.run('read', () => this.#readInTurn(id)));
    if (!value) return { bytes: null };
    const bytes = value.bytes.subarray(from, from + MAX_ANSWER_BYTES);
    value.unsentBytes -= bytes.length;
    if (value.unsentBytes <= 0) value.turn.resolve();
    return { bytes };
  }

  dispose(): void {
    this.#isDisposed = true;
    this.#forget();
  }

  async #readInTurn(id: string): Promise<KeptValue | undefined> {
    const kept = this.#keptOf(id);
    if (kept) return kept;
    await this.#kept?.turn.promise;
    if (this.#isDisposed) return undefined;
    this.#forget();
    const startedAt = performance.now();
    const bytes = getValue(this.#context, id);
    if (!bytes) return undefined;
    const turn = deferred();
    const readingMs = performance.now() - startedAt;
    unrefTimer(setTimeout(turn.resolve, TURN_PER_READING * readingMs));
    this.#kept = { id, bytes, unsentBytes: bytes.length, turn };
    return this.#keptOf(id);
  }

  /** The value, which stays in memory as long as somebody goes on asking for it. */
  #keptOf(id: string): KeptValue | undefined {
    if (this.#kept?.id !== id) return undefined;
    clearTimeout(this.#timer);
    this.#timer = unrefTimer(setTimeout(() => this.#forget(), KEPT_FOR_MS));
    return this.#kept;
  }

  #forget(): void {
    clearTimeout(this.#timer);
    this.#kept?.turn.resolve();
    this.#kept = undefined;
  }
}
