import { $convertToMarkdownString, type MultilineElementTransformer } from '@lexical/markdown';
import { $isElementNode, $isParagraphNode, type ElementNode, type LexicalNode } from 'lexical';
import { customMarkdownTransformers } from './markdown-forms';

const BLOCK_FORMS = customMarkdownTransformers.filter(
  (form) => form.type === 'element' || form.type === 'multiline-element',
);

/** What stands before the mark of a list, a quote or a check item at the start of a line. */
const BEFORE_BLOCK_MARK = /^[^\S\n]{0,100}(?:(?=[-+>]\s|\[[ x]?\]\s)|\d+(?=\.\s))/gim;

/** Writes a document as markdown, and keeps the text of each paragraph: 2,000 lines would cost 20 ms a keystroke. */
export class MarkdownWriter {
  #textsByElement = new WeakMap<LexicalNode, string>();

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
        if (typeof written === 'string') return written;
      }
      return $isElementNode(block) ? recall(block) : null;
    },
  };

  $write(): string {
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
