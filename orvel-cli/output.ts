import { toPrintableText } from '../sdk/util/outside-text';
import { cutText } from '../sdk/util/text';

export interface OutputOptions {
  readonly json?: boolean;
}

/** The cell of each column, by its heading. */
export type Columns<Item> = Record<string, (item: Item) => unknown>;

const GAP = '  ';
/** One long value would otherwise push every line of its table that far to the right. */
const WIDEST_PADDING = 48;

/** `record` for a program, or `text` for a person. */
export function printRecord({ json }: OutputOptions, record: unknown, text: string): void {
  printLine(json ? toJsonText(record) : toPrintableText(text));
}

/** One object on each line, or a table. The table of no items is the remark `whenEmpty`. */
export function printList<Item>(
  { json }: OutputOptions,
  items: readonly Item[],
  columns: Columns<Item>,
  whenEmpty: string,
): void {
  if (json) {
    for (const item of items) printLine(toJsonText(item));
  } else if (items.length === 0) {
    printRemark(whenEmpty);
  } else {
    const cellsOf = (item: Item) => Object.values(columns).map((cellOf) => cellOf(item));
    printTable([Object.keys(columns), ...items.map(cellsOf)]);
  }
}

/** Aligns the columns. Every row stays on one line. */
export function printTable(rows: readonly (readonly unknown[])[]): void {
  const texts = rows.map((row) => row.map(cellToText));
  const widths: number[] = [];
  for (const row of texts) {
    for (const [index, { length }] of row.entries()) {
      widths[index] = Math.max(widths[index] ?? 0, Math.min(length, WIDEST_PADDING));
    }
  }
  const padded = texts.map((row) => row.map((text, index) => text.padEnd(widths[index] ?? 0)));
  printLine(padded.map((row) => row.join(GAP).trimEnd()).join('\n'));
}

/** Indented for a person. */
export function printJson({ json }: OutputOptions, value: unknown): void {
  printLine(toJsonText(value, json ? undefined : 2));
}

export function printRemark(text: string): void {
  process.stderr.write(`${toPrintableText(text)}\n`);
}

export function printWarning(text: string): void {
  printRemark(`warning: ${text}`);
}

/** Prints a failure, without the "Error: " with which the text of a package's own tool comes. */
export function printError(text: string): void {
  printRemark(`error: ${text.replace(/^(Error: )+/, '')}`);
}

/** Cuts a text that would wrap in a terminal of which `usedWidth` is taken. A pipe gets it whole. */
export function fitToTerminal(text: string, usedWidth: number): string {
  const room = Math.max((process.stdout.columns || Infinity) - usedWidth, WIDEST_PADDING / 2);
  return text.length > room ? `${cutText(text, room - 1)}…` : text;
}

/** JSON leaves the upper control characters as they are, and a terminal obeys those too. */
export function toJsonText(value: unknown, indent?: number): string {
  return JSON.stringify(value ?? null, asText, indent).replace(
    /[\u007f-\u009f]/g,
    (control) => `\\u00${control.charCodeAt(0).toString(16)}`,
  );
}

function printLine(text: string): void {
  process.stdout.write(`${text}\n`);
}

function cellToText(value: unknown): string {
  if (value === undefined) return '';
  if (value instanceof Uint8Array) return `<${value.length} bytes>`;
  const text = typeof value === 'string' ? value : toJsonText(value);
  return toPrintableText(text.replace(/[\t\n\r]+/g, ' '));
}

/** JSON would make an empty object of an error, and a list of numbers of bytes. */
function asText(this: Record<string, unknown>, key: string, value: unknown): unknown {
  const original = this[key]; // `value` has been through a buffer's own `toJSON`
  if (original instanceof Uint8Array) return Buffer.from(original).toString('base64');
  return original instanceof Error ? (original.stack ?? original.message) : value;
}
