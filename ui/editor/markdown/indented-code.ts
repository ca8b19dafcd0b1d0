const INDENT = 4;
const FENCE = /^\s*(`{3,}(?=[^`]*$)|~{3,})\s*(\S?)/;
const LIST_MARK = /^\s*(?:[-*+]|\d{1,9}[.)])(?:\s{1,4}(?=\S)|\s|$)/;
/** A heading, a quote, or a line across the page: what is indented below it does not go on with its text. */
const ONE_LINE_BLOCK = /^ {0,3}(?:#{1,6}\s|>|([-=*_])(?:\s*\1){2,}\s*$)/;
const QUOTE_MARK = /^ {0,3}> ?/;

/** Stands before code in a list item, which then goes on below it. Fences that are indented deeper could be code themselves. */
export const LIST_CODE_INDENTATION = '   ';

/** Puts all code between backticks, outside quotes and below the marks of lists: the editor reads no other. */
export function fenceCode(markdown: string): string {
  const lines: string[] = [];
  const pageFinder = new IndentedCodeFinder();
  /** The page's, or that of the open quote. */
  let finder = pageFinder;
  let indentedCode: string[] = [];
  let indentation = '';
  /** The index of the line with which fenced code begins. */
  let fenceAt = 0;

  function endIndentedCode(): void {
    const length = indentedCode.findLastIndex((line) => line.trim()) + 1;
    if (length > 0) lines.push(...toFencedLines(indentedCode.slice(0, length), indentation));
    for (const emptyLine of indentedCode.slice(length)) lines.push(emptyLine);
    indentedCode = [];
  }
  function beginFencedCode(line: string): void {
    const [mark = ''] = LIST_MARK.exec(line) ?? [];
    if (mark) lines.push(mark);
    fenceAt = lines.length;
    lines.push(' '.repeat(columnAfter(mark)) + line.slice(mark.length));
  }
  /** Code also ends with its quote, and with the text. */
  function endCode(): void {
    endIndentedCode();
    if (!finder.openFence) return;
    lines.push(finder.openFence);
    toBackticks(lines, fenceAt);
  }

  for (const line of markdown.split('\n')) {
    const quoteMark = pageFinder.openFence ? undefined : QUOTE_MARK.exec(line)?.[0];
    const isInQuote = finder !== pageFinder;
    if (isInQuote !== (quoteMark !== undefined)) {
      endCode();
      finder = isInQuote ? pageFinder : new IndentedCodeFinder();
    }
    if (quoteMark !== undefined) pageFinder.findCode(line);

    const text = line.slice(quoteMark?.length);
    const wasFenced = finder.openFence !== '';
    const column = finder.findCode(text);
    if (column !== undefined) {
      indentation = column > INDENT ? LIST_CODE_INDENTATION : '';
      indentedCode.push(cutColumns(text, column));
    } else if (indentedCode.length > 0 && !text.trim()) {
      indentedCode.push('');
    } else {
      endIndentedCode();
      if (wasFenced) lines.push(text);
      else if (finder.openFence) beginFencedCode(text);
      else lines.push(line);
      if (wasFenced && !finder.openFence) toBackticks(lines, fenceAt);
    }
  }
  endCode();
  return lines.join('\n');
}

/** Changes the tildes around the code from one line to the last. */
function toBackticks(lines: string[], start: number): void {
  const fence = fenceAround(lines.slice(start));
  const mark = (line = '') => line.replace(/^(\s*)~{3,}/, `$1${fence}`);
  lines[start] = mark(lines[start]);
  lines[lines.length - 1] = mark(lines.at(-1));
}

function toFencedLines(code: readonly string[], indentation: string): string[] {
  const fence = fenceAround(code);
  return [fence, ...code, fence].map((line) => indentation + line);
}

function fenceAround(code: readonly string[]): string {
  let fence = '```';
  while (code.some((line) => line.includes(fence))) fence += '`';
  return fence;
}

/** Finds what the reading view takes for code although no fence stands around it: indented lines below an empty one. */
export class IndentedCodeFinder {
  /** What began the code that the last line belongs to, if that is fenced. */
  openFence = '';
  /** The columns at which the texts of the open list items begin. */
  #itemColumns: number[] = [];
  #isInParagraph = false;
  #codeColumn: number | undefined;

  /** Takes the next line of a text. Returns the column at which the code in it begins, if it is such code. */
  findCode(line: string): number | undefined {
    if (!line.trim()) {
      this.#isInParagraph = false;
      return undefined;
    }
    if (this.openFence) {
      const [, fence = '', info = ''] = FENCE.exec(line) ?? [];
      if (fence.startsWith(this.openFence) && !info) this.openFence = '';
      return undefined;
    }
    // The view takes first tabs for text, except in lists.
    const isText = this.#itemColumns.length === 0 && line.startsWith('\t');
    const column = isText ? 0 : columnAfter(line.slice(0, line.search(/\S/)));
    if (this.#codeColumn !== undefined && column >= this.#codeColumn) return this.#codeColumn;

    const [mark = ''] = LIST_MARK.exec(line) ?? []; // never code: the editor writes a list that is indented the same way
    const [, fence = ''] = FENCE.exec(line.slice(mark.length)) ?? [];
    const isBlockStart = mark || fence || ONE_LINE_BLOCK.test(line);
    // An item's paragraph goes on below it with any indentation.
    if (isBlockStart || column === 0 || !this.#isInParagraph)
      this.#itemColumns = this.#itemColumns.filter((itemColumn) => itemColumn <= column);
    const codeColumn = (this.#itemColumns.at(-1) ?? 0) + INDENT;
    const isCode = column >= codeColumn && !this.#isInParagraph && !mark;
    this.#codeColumn = isCode ? codeColumn : undefined;
    if (isCode) return codeColumn;

    if (mark) this.#itemColumns.push(columnAfter(mark));
    // Tildes that are indented as far underline a title. Backticks begin code anywhere in the editor.
    const isUnderline = fence.startsWith('~') && (isText || column >= codeColumn);
    this.openFence = isUnderline ? '' : fence;
    this.#isInParagraph = !this.openFence && !ONE_LINE_BLOCK.test(line);
    return undefined;
  }
}

/** Writes the first blank that would make a line code as a character code, which leaves it text. */
export function toIndentedText(line: string, codeColumn: number): string {
  const index = indexOfColumn(line, codeColumn - INDENT);
  return `${line.slice(0, index)}&#${line.charCodeAt(index)};${line.slice(index + 1)}`;
}

function cutColumns(line: string, column: number): string {
  const index = indexOfColumn(line, column);
  return ' '.repeat(columnAfter(line.slice(0, index)) - column) + line.slice(index);
}

/** The index of the first character at a column or behind it. */
function indexOfColumn(line: string, column: number): number {
  let index = 0;
  for (let reached = 0; reached < column; index++) reached = nextColumn(reached, line[index]);
  return index;
}

function columnAfter(text: string): number {
  let column = 0;
  for (const character of text) column = nextColumn(column, character);
  return column;
}

function nextColumn(column: number, character: string | undefined): number {
  return character === '\t' ? column + INDENT - (column % INDENT) : column + 1;
}
