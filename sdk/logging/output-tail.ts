import { coalesce } from '../util/coalesce';
import { nextTurn, sleep } from '../util/timers';
import { type ConsoleLog, ConsoleLogs } from './console-logs-table';

/** How long rows are gathered for one transaction, which takes as long as thirty more rows do. */
const GATHERED_FOR_MS = 20;
const ROWS_AT_ONCE = 500;

const MAX_KEPT_CHARS = 8_000_000;
/** What a cut leaves. With less room below the limit, a flood of lines would cost one delete for each. */
const CHARS_AFTER_CUT = 0.9 * MAX_KEPT_CHARS;
/** About what a row and its index entries take besides the message. */
const ROW_CHARS = 300;

/** Stores what one package prints, which may be without end: many lines at a time, and the newest. */
export class OutputTail {
  readonly #onFailure: (error: unknown) => void;
  readonly #waiting: ConsoleLog[] = [];
  readonly #kept: { logId: string; chars: number }[] = [];
  #keptChars = 0;
  readonly #storeSoon = coalesce(() => this.#store());

  constructor(onFailure: (error: unknown) => void) {
    this.#onFailure = onFailure;
  }

  add(row: ConsoleLog): void {
    this.#waiting.push(row);
    void this.#storeSoon();
  }

  async #store(): Promise<void> {
    // Stored without a pause: an endless loop would otherwise print faster than we store.
    const isFull = this.#waiting.length >= ROWS_AT_ONCE;
    await (isFull ? nextTurn() : sleep(GATHERED_FOR_MS));
    const rows = this.#waiting.splice(0, ROWS_AT_ONCE);
    if (this.#waiting.length > 0) void this.#storeSoon();
    try {
      const table = await ConsoleLogs();
      await table.bulkSave(rows);
      for (const { logId, message } of rows) this.#keep(logId, ROW_CHARS + message.length);
      if (this.#keptChars > MAX_KEPT_CHARS) {
        await table.resolveSqlDataSource()?.bulkDelete(this.#takeOldest());
      }
    } catch (error) {
      this.#onFailure(error);
    }
  }

  #keep(logId: string, chars: number): void {
    this.#kept.push({ logId, chars });
    this.#keptChars += chars;
  }

  #takeOldest(): string[] {
    let count = 0;
    while (this.#keptChars > CHARS_AFTER_CUT) this.#keptChars -= this.#kept[count++]!.chars;
    return this.#kept.splice(0, count).map(({ logId }) => logId);
  }
}
