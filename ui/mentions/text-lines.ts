// The editor stores each line of a document as a line of markdown. Markdown itself joins such lines,
// also with the list or quote above them, so they are kept apart here.

interface MarkdownNode {
  type: string;
  value?: string;
  children?: MarkdownNode[];
}

const FENCE = /^ {0,3}(`{3,}|~{3,})([^`]*)$/;
const BLOCK_START = /^\s*(?:>|(?:[-*+]|\d{1,9}[.)])\s)/;
const PLAIN_START = /^\S/;

/** Puts an empty line below each list and quote, where the text goes on. */
export function endBlocksWithTheirLines(markdown: string): string {
  const lines: string[] = [];
  let openFence = '';
  let isInBlock = false;
  for (const line of markdown.split('\n')) {
    const [, fence = '', info = ''] = FENCE.exec(line) ?? [];
    if (openFence) {
      // Code may hold shorter fences.
      if (fence.startsWith(openFence) && !info.trim()) openFence = '';
    } else if (fence) {
      openFence = fence;
      isInBlock = false;
    } else if (BLOCK_START.test(line)) {
      isInBlock = true;
    } else if (PLAIN_START.test(line) && isInBlock) {
      lines.push('');
      isInBlock = false;
    }
    lines.push(line);
  }
  return lines.join('\n');
}

/** A plugin of the markdown renderer that shows a text's line breaks. */
export function breakLines() {
  return breakLinesBelow;
}

function breakLinesBelow(node: MarkdownNode): void {
  node.children = node.children?.flatMap((child) => {
    if (child.type !== 'text') breakLinesBelow(child);
    const [first = '', ...others] = child.type === 'text' ? (child.value ?? '').split('\n') : [];
    if (others.length === 0) return [child];
    const toText = (value: string): MarkdownNode => ({ type: 'text', value });
    return [toText(first), ...others.flatMap((line) => [{ type: 'break' }, toText(line)])];
  });
}
