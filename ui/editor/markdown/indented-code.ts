const INDENT = 4;
const FENCE = /^\s*(`{3,}(?=[^`]*$)|~{3,})\s*(\S?)/;
const LIST_MARK = /^\s*(?:[-*+]|\d{1,9}[.)])(?:\s{1,4}(?=\S)|\s|$)/;
/** A heading, a quote, or a line across the page: what is indented below it does not go on with its text. */
const ONE_LINE_BLOCK = /^ {0,3}(?:#{1,6}\s|>|([-=*_])(?:\s*\1){2,}\s*$)/;
const QUOTE_MARK = /^ {0,3}> ?/;

/** Stands before code in a list item, which then goes on below it. Fences that are indented deeper could be code themselves. */
export const LIST_CODE_INDENTATION = '   ';

/** Puts code that is only indented, or between tildes, between backticks: the editor reads no other. */
export function fenceCode(markdown: string): string {
  const finder = new IndentedCodeFinder();
  const lines: string[] = [];
  let code: string[] = [];
  /** The index of the line whose tildes have begun code. */
  let tildesAt: number | undefined;
  let indentation = '';
  function endCode(): void {
    const length = code.findLastIndex((line) => line.trim()) + 1;
    if (length > 0) lines.push(...toFencedLines(code.slice(0, length), indentation));
    for (const emptyLine of code.slice(length)) lines.push(emptyLine);
    code = [];
  }
  for (const line of unquoteCode(markdown.split('\n'))) {
    const column = finder.findCode(line);
    if (column !== undefined) {
      indentation = column > INDENT ? LIST_CODE_INDENTATION : '';
      code.push(cutColumns(line, column));
    } else if (code.length > 0 && !line.trim()) {
      code.push('');
    } else {
      endCode();
      lines.push(line);
      if (finder.openFence.startsWith('~')) {
        tildesAt ??= lines.length - 1;
      } else if (tildesAt !== undefined) {
        toBackticks(lines, tildesAt);
        tildesAt = undefined;
      }
    }
  }
  endCode();
  return lines.join('\n');
}

/** Takes code out of quotes, which in the editor hold only text. */
function unquoteCode(lines: readonly string[]): string[] {
  const finder = new IndentedCodeFinder();
  let quoteFinder = new IndentedCodeFinder();
  return lines.flatMap((line) => {
    const mark = finder.openFence ? undefined : QUOTE_MARK.exec(line)?.[0];
    finder.findCode(line);
    const { openFence } = quoteFinder;
    if (mark === undefined) {
      quoteFinder = new IndentedCodeFinder();
      return openFence ? [openFence, line] : [line]; // the code ends with its quote
    }
    const text = line.slice(mark.length);
    const isCode = quoteFinder.findCode(text) !== undefined || openFence || quoteFinder.openFence;
    return [isCode ? text : line];
  });
}

/** Changes the marks around the code from one line to the last. */
function toBackticks(lines: string[], start: number): void {
  const fence = fenceAround(lines.slice(start));
  const mark = (line = '') => line.replace(/~{3,}/, fence);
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
    const [, fence = '', info = ''] = FENCE.exec(line) ?? [];
    if (this.openFence) {
      if (fence.startsWith(this.openFence) && !info) this.openFence = '';
      return undefined;
    }
    // The view takes first tabs for text, except in lists.
    const isText = this.#itemColumns.length === 0 && line.startsWith('\t');
    const column = isText ? 0 : columnAfter(line.slice(0, line.search(/\S/)));
    if (this.#codeColumn !== undefined && column >= this.#codeColumn) return this.#codeColumn;

    const [mark] = LIST_MARK.exec(line) ?? []; // never code: the editor writes a list that is indented the same way
    const isBlockStart = mark || fence || ONE_LINE_BLOCK.test(line);
    // An item's paragraph goes on below it with any indentation.
    if (isBlockStart || column === 0 || !this.#isInParagraph)
      this.#itemColumns = this.#itemColumns.filter((itemColumn) => itemColumn <= column);
    const codeColumn = (this.#itemColumns.at(-1) ?? 0) + INDENT;
    const isCode = column >= codeColumn && !this.#isInParagraph && !mark;
    this.#codeColumn = isCode ? codeColumn : undefined;
    if (isCode) return codeColumn;

    if (mark) this.#itemColumns.push(columnAfter(mark));
    this.openFence = fence;
    this.#isInParagraph = !fence && !ONE_LINE_BLOCK.test(line);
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
