import type { ConsoleLog } from './console-logs-table';

const MAX_KEPT_CHARS = 8_000_000;
/** So many rows go at once that a flood of lines costs few deletes. */
const CHARS_AFTER_CUT = 0.9 * MAX_KEPT_CHARS;
/** About what a row and its index entries take besides the message. */
const ROW_CHARS = 300;

/** The newest lines of one package, which may print without end: its older ones make room. */
export class OutputTail {
  readonly #rows: { logId: string; chars: number }[] = [];
  #chars = 0;

  /** Takes note of a stored row. Answers the ids of those that are to be deleted for it. */
  add({ logId, message }: ConsoleLog): string[] {
    const chars = ROW_CHARS + message.length;
    this.#rows.push({ logId, chars });
    this.#chars += chars;
    if (this.#chars <= MAX_KEPT_CHARS) return [];
    let count = 0;
    while (this.#chars > CHARS_AFTER_CUT) this.#chars -= this.#rows[count++]!.chars;
    return this.#rows.splice(0, count).map((row) => row.logId);
  }
}
