const INDENT = 4;
const FENCE = /^\s*(`{3,}(?=[^`]*$)|~{3,})\s*(\S?)/;
const LIST_MARK = /^\s*(?:[-*+]|\d{1,9}[.)])(?:\s{1,4}(?=\S)|\s|$)/;
/** A heading, a quote, or a line across the page: what is indented below it does not go on with its text. */
const ONE_LINE_BLOCK = /^ {0,3}(?:#{1,6}\s|>|([-=*_])(?:\s*\1){2,}\s*$)/;

/** Stands before code in a list item, which then goes on below it. Fences that are indented deeper could be code themselves. */
export const LIST_CODE_INDENTATION = '   ';

/** Puts code that is only indented between fences: the editor reads no other. */
export function fenceIndentedCode(markdown: string): string {
  const finder = new IndentedCodeFinder();
  const lines: string[] = [];
  let code: string[] = [];
  let indentation = '';
  function endCode(): void {
    const length = code.findLastIndex((line) => line.trim()) + 1;
    if (length > 0) lines.push(...toFencedLines(code.slice(0, length), indentation));
    for (const emptyLine of code.slice(length)) lines.push(emptyLine);
    code = [];
  }
  for (const line of markdown.split('\n')) {
    const column = finder.findCode(line);
    if (column !== undefined) {
      indentation = column > INDENT ? LIST_CODE_INDENTATION : '';
      code.push(cutColumns(line, column));
    } else if (code.length > 0 && !line.trim()) {
      code.push('');
    } else {
      endCode();
      lines.push(line);
    }
  }
  endCode();
  return lines.join('\n');
}

function toFencedLines(code: readonly string[], indentation: string): string[] {
  let fence = '```';
  while (code.some((line) => line.includes(fence))) fence += '`';
  return [fence, ...code, fence].map((line) => indentation + line);
}

/** Finds what the reading view takes for code although no fence stands around it: indented lines below an empty one. */
export class IndentedCodeFinder {
  /** The columns at which the texts of the open list items begin. */
  #itemColumns: number[] = [];
  #openFence = '';
  #isInParagraph = false;
  #codeColumn: number | undefined;

  /** Takes the next line of a text. Returns the column at which the code in it begins, if it is such code. */
  findCode(line: string): number | undefined {
    if (!line.trim()) {
      this.#isInParagraph = false;
      return undefined;
    }
    const [, fence = '', info = ''] = FENCE.exec(line) ?? [];
    if (this.#openFence) {
      if (fence.startsWith(this.#openFence) && !info) this.#openFence = '';
      return undefined;
    }
    // The view takes first tabs for text, except in lists.
    const isText = this.#itemColumns.length === 0 && line.startsWith('\t');
    const column = isText ? 0 : columnAfter(line.slice(0, line.search(/\S/)));
    if (this.#codeColumn !== undefined && column >= this.#codeColumn) return this.#codeColumn;

    this.#itemColumns = this.#itemColumns.filter((itemColumn) => itemColumn <= column);
    const codeColumn = (this.#itemColumns.at(-1) ?? 0) + INDENT;
    const [mark] = LIST_MARK.exec(line) ?? []; // never code: the editor writes a list that is indented the same way
    const isCode = column >= codeColumn && !this.#isInParagraph && !mark;
    this.#codeColumn = isCode ? codeColumn : undefined;
    if (isCode) return codeColumn;

    if (mark) this.#itemColumns.push(columnAfter(mark));
    this.#openFence = fence;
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
