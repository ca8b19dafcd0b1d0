import { deferred } from '../../sdk/util/deferred';

// How many messages may wait, which is more than any ceremony sends. A stranger could otherwise fill our memory.
const MAX_UNREAD = 128;

/** Keeps what arrives until one reader asks for it, and tells of the end only after the last item. */
export class Inbox<Item> {
  readonly #maxUnread: number;
  readonly #unread: Item[] = [];
  #change = deferred();
  #end: Error | undefined;

  constructor(maxUnread = MAX_UNREAD) {
    this.#maxUnread = maxUnread;
  }

  put(item: Item): void {
    if (this.#end) return;
    if (this.#unread.push(item) > this.#maxUnread)
      this.close(new Error('Too many pairing messages'));
    this.#change.resolve();
  }

  close(reason: Error): void {
    this.#end ??= reason;
    this.#change.resolve();
  }

  async take(): Promise<Item> {
    while (this.#unread.length === 0) {
      if (this.#end) throw this.#end;
      this.#change = deferred();
      await this.#change.promise;
    }
    return this.#unread.shift()!;
  }
}
