// The editor stores each line of a document as a line of markdown. Markdown itself joins such lines,
// also with the list or quote above them, so they are kept apart here. It also takes what a line begins or ends
// with for marks: a tab for code, a backslash for a break.

interface MarkdownNode {
  type: string;
  value?: string;
  children?: MarkdownNode[];
  position?: { start: { offset?: number } };
}

const FENCE = /^ {0,3}(`{3,}|~{3,})([^`]*)$/;
const BLOCK_START = /^\s*(?:>|(?:[-*+]|\d{1,9}[.)])\s)/;
const TABS_BEFORE_TEXT = /^\t+(?=.*\S)/;

/** Puts an empty line below each list and quote, where the text goes on. Elsewhere, first tabs are text. */
export function endBlocksWithTheirLines(markdown: string): string {
  const lines: string[] = [];
  let openFence = '';
  /** Matches a line that is no longer of the list or quote above. An indented one goes on with a list. */
  let blockEnd: RegExp | undefined;
  for (const line of markdown.split('\n')) {
    const [, fence = '', info = ''] = FENCE.exec(line) ?? [];
    if (openFence) {
      // Code may hold shorter fences.
      if (fence.startsWith(openFence) && !info.trim()) openFence = '';
    } else if (fence) {
      openFence = fence;
      if (!line.startsWith(' ')) blockEnd = undefined;
    } else if (BLOCK_START.test(line)) {
      blockEnd = line.trimStart().startsWith('>') ? /\S/ : /^\S/;
    } else if (blockEnd?.test(line)) {
      lines.push('');
      blockEnd = undefined;
    }
    const isText = !openFence && !blockEnd;
    lines.push(
      isText ? line.replace(TABS_BEFORE_TEXT, (tabs) => '&#9;'.repeat(tabs.length)) : line,
    );
  }
  return lines.join('\n');
}

/** A plugin of the markdown renderer that shows a text's line breaks, and a backslash before one. */
export function breakLines() {
  return (root: MarkdownNode, source: { toString(): string }) =>
    breakLinesBelow(root, String(source));
}

function breakLinesBelow(node: MarkdownNode, source: string): void {
  const toText = (value: string): MarkdownNode => ({ type: 'text', value });
  node.children = node.children?.flatMap((child) => {
    if (child.type !== 'text') breakLinesBelow(child, source);
    if (child.type === 'break' && source[child.position?.start.offset ?? -1] === '\\')
      return [toText('\\'), child];
    const [first = '', ...others] = child.type === 'text' ? (child.value ?? '').split('\n') : [];
    if (others.length === 0) return [child];
    return [toText(first), ...others.flatMap((line) => [{ type: 'break' }, toText(line)])];
  });
}
