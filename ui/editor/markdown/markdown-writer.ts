import { $isAutoLinkNode } from '@lexical/link';
import { $convertToMarkdownString, type MultilineElementTransformer } from '@lexical/markdown';
import {
  $isElementNode,
  $isLineBreakNode,
  $isParagraphNode,
  $isTextNode,
  type ElementNode,
  type LexicalNode,
  type ParagraphNode,
} from 'lexical';
import { IndentedCodeFinder, toIndentedText } from './indented-code';
import { customMarkdownTransformers } from './markdown-forms';

const BLOCK_FORMS = customMarkdownTransformers.filter(
  (form) => form.type === 'element' || form.type === 'multiline-element',
);

/** What stands before the mark of a list, a quote or a check item at the start of a line. */
const BEFORE_BLOCK_MARK = /^[^\S\n]{0,100}(?:(?=[-+>]\s|\[[ x]?\]\s)|\d+(?=\.\s))/gim;

/** Writes a document as markdown, and keeps the text of each paragraph: 2,000 lines would cost 20 ms a keystroke. */
export class MarkdownWriter {
  #textsByElement = new WeakMap<LexicalNode, string>();
  #codeFinder = new IndentedCodeFinder();

  /** Stands before all other forms and takes every block, which it writes by those forms. */
  readonly #rememberingForm: MultilineElementTransformer = {
    type: 'multiline-element',
    dependencies: [],
    regExpStart: /(?!)/,
    replace: () => false,
    export: (block, writeInline) => {
      const recall = (element: ElementNode) => this.#recall(element, writeInline);
      for (const form of BLOCK_FORMS) {
        const written = form.export?.(block, recall);
        if (typeof written === 'string') return this.#keepIndentation(block, written);
      }
      return $isElementNode(block) ? this.#keepIndentation(block, recall(block)) : null;
    },
  };

  $write(): string {
    this.#codeFinder = new IndentedCodeFinder();
    const forms = [this.#rememberingForm, ...customMarkdownTransformers];
    return $convertToMarkdownString(forms, undefined, true);
  }

  /** Drops the text kept of an element: something in it has changed. */
  forget(element: LexicalNode): void {
    this.#textsByElement.delete(element);
  }

  forgetAll(): void {
    this.#textsByElement = new WeakMap();
  }

  /** Takes the escapes out of lines that are shown as code, where they would be seen. Lines with formats stay text. */
  #keepIndentation(block: LexicalNode, written: string): string {
    const lines = written.split('\n');
    for (const [index, line] of lines.entries()) {
      const codeColumn = this.#codeFinder.findCode(line);
      if (codeColumn === undefined) continue;
      if ($isPlainParagraph(block)) {
        const text = block.getTextContent().split('\n')[index];
        lines[index] = '\t'.repeat(block.getIndent()) + text;
      } else {
        lines[index] = toIndentedText(line, codeColumn);
        this.#codeFinder.findCode(lines[index]);
      }
    }
    return lines.join('\n');
  }

  #recall(element: ElementNode, writeInline: (element: ElementNode) => string): string {
    let text = this.#textsByElement.get(element);
    if (text === undefined) {
      text = writeInline(element);
      // A paragraph stays one when it is read again, and keeps its indentation as tabs.
      if ($isParagraphNode(element))
        text = '\t'.repeat(element.getIndent()) + text.replace(BEFORE_BLOCK_MARK, '$&\\');
      this.#textsByElement.set(element, text);
    }
    return text;
  }
}

function $isPlainParagraph(block: LexicalNode): block is ParagraphNode {
  return (
    $isParagraphNode(block) &&
    block
      .getChildren()
      .every(
        (child) =>
          $isLineBreakNode(child) ||
          $isAutoLinkNode(child) ||
          ($isTextNode(child) && child.getFormat() === 0),
      )
  );
}
