/*
 * Holds a mention in the document as a kind, an id and a label, and carries it to and from saved
 * JSON and copied HTML. What comes in by either way passes through $createMentionNode, which
 * throws on a link that cannot be written as an address. On screen the node is an empty span, into
 * which the editor's library renders the chip that decorate returns.
 */
import {
  $applyNodeReplacement,
  DecoratorNode,
  type DOMConversion,
  type DOMConversionMap,
  type DOMExportOutput,
  type LexicalNode,
  type NodeKey,
  type SerializedLexicalNode,
} from 'lexical';
import type { JSX } from 'react';
import { type MentionLink, mentionUrl, parseMentionUrl } from '../../../sdk/mentions/links';
import { MentionChip } from '../../mentions/mention-chip';

export type SerializedMentionNode = SerializedLexicalNode & {
  kind: string;
  mentionId: string;
  label: string;
};

/**
 * Tells a chip's span from other spans on paste. A link is recognized by its address alone, with
 * or without this.
 */
const MENTION_ATTRIBUTE = 'data-editor-mention';

/** A mention in the editor's document, shown as a chip. */
export class MentionNode extends DecoratorNode<JSX.Element> {
  // Named with underscores, as the editor's library wants it: it copies and compares its nodes by such fields.
  readonly __link: MentionLink;

  constructor({ kind, id, label }: MentionLink, key?: NodeKey) {
    super(key);
    // Copies just these three fields, so nothing else that the given object carries gets into the
    // node.
    this.__link = { kind, id, label };
  }

  static override getType(): string {
    return 'mention';
  }

  static override clone(node: MentionNode): MentionNode {
    // The key has to go along: the copy is a newer version of the same node, not another node.
    return new MentionNode(node.__link, node.__key);
  }

  static override importJSON({ kind, mentionId, label }: SerializedMentionNode): MentionNode {
    return $createMentionNode({ kind, id: mentionId, label });
  }

  static override importDOM(): DOMConversionMap {
    return {
      // Priority 2 goes before the library's own conversion of links, which has 1 and would make a
      // plain link of a mention.
      a: (element) => (element.hasAttribute('href') ? conversionOf(element, 2) : null),
      span: (element) =>
        element.hasAttribute(MENTION_ATTRIBUTE) ? conversionOf(element, 1) : null,
    };
  }

  getLink(): MentionLink {
    // The caller may hold an older version of the node; the latest one has the current link.
    return this.getLatest().__link;
  }

  override exportJSON(): SerializedMentionNode {
    const { kind, id, label } = this.getLink();
    return { ...super.exportJSON(), type: 'mention', version: 2, kind, mentionId: id, label };
  }

  override exportDOM(): DOMExportOutput {
    const link = this.getLink();
    const element = document.createElement('a');
    element.setAttribute('href', mentionUrl(link));
    element.setAttribute(MENTION_ATTRIBUTE, 'true');
    element.textContent = link.label;
    return { element };
  }

  override createDOM(): HTMLElement {
    return Object.assign(document.createElement('span'), { className: 'orvel-mention-node' });
  }

  /**
   * The span does not depend on the link, so it can stay as it is when the node changes.
   */
  override updateDOM(): false {
    return false;
  }

  override decorate(): JSX.Element {
    return <MentionChip {...this.__link} />;
  }

  override getTextContent(): string {
    return this.getLink().label;
  }

  override isInline(): true {
    return true;
  }

  override isKeyboardSelectable(): boolean {
    return false;
  }
}

export function $createMentionNode(link: MentionLink): MentionNode {
  mentionUrl(link); // refuses now what has no written form, and would make every later write fail
  return $applyNodeReplacement(new MentionNode(link));
}

export function $isMentionNode(node: LexicalNode | null | undefined): node is MentionNode {
  return node instanceof MentionNode;
}

/** Makes a mention of a pasted element. Null leaves that to the editor's other conversions. */
function conversionOf(element: HTMLElement, priority: 1 | 2): DOMConversion | null {
  const href = element.getAttribute('href');
  const { kind = '', id = '' } = element.dataset;
  // Without an href, the element is a chip's span, and its data-kind and data-id are put together
  // as an address. Both forms then go through the same check.
  const target = parseMentionUrl(href ?? `orvel://${kind}/${id}`);
  if (!target) return null;
  const text = element.textContent;
  // A chip shows "@" before a person's name.
  const label = href === null && target.kind === 'user' ? text.replace(/^@/, '') : text;
  return { priority, conversion: () => ({ node: $createMentionNode({ ...target, label }) }) };
}
