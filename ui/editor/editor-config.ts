/*
 * Supplies the settings for a Lexical editor: its namespace, the node classes it may create, the
 * CSS classes its content gets, and what happens to an error. The theme only styles; the node list
 * decides what a document can hold.
 */
import { CodeNode } from '@lexical/code';
import { AutoLinkNode, LinkNode } from '@lexical/link';
import { ListItemNode, ListNode } from '@lexical/list';
import { HeadingNode, QuoteNode } from '@lexical/rich-text';
import type { EditorThemeClasses } from 'lexical';
import { MentionNode } from './mentions/mention-node';

const THEME: EditorThemeClasses = {
  code: 'editor-code',
  heading: {
    h1: 'editor-heading-h1',
    h2: 'editor-heading-h2',
    h3: 'editor-heading-h3',
    h4: 'editor-heading-h4',
    h5: 'editor-heading-h5',
  },
  image: 'editor-image',
  link: 'editor-link',
  list: {
    listitem: 'editor-listitem',
    nested: { listitem: 'PlaygroundEditorTheme__nestedListItem' },
    ol: 'editor-list-ol',
    ul: 'editor-list-ul',
    checklist: 'PlaygroundEditorTheme__checklist',
    listitemChecked: 'PlaygroundEditorTheme__listItemChecked',
    listitemUnchecked: 'PlaygroundEditorTheme__listItemUnchecked',
  },
  ltr: 'ltr',
  rtl: 'rtl',
  paragraph: 'editor-paragraph',
  placeholder: 'editor-placeholder',
  quote: 'editor-quote',
  text: {
    bold: 'editor-text-bold',
    code: 'editor-text-code',
    hashtag: 'editor-text-hashtag',
    italic: 'editor-text-italic',
    overflowed: 'editor-text-overflowed',
    strikethrough: 'editor-text-strikethrough',
    underline: 'editor-text-underline',
    underlineStrikethrough: 'editor-text-underlineStrikethrough',
  },
};

/**
 * Lexical refuses to create a node whose class is not registered here. A check item read from
 * markdown, for example, needs both `ListNode` and `ListItemNode`, so a new markdown form may need
 * its node added first.
 */
export const EDITOR_CONFIG = {
  namespace: 'OrvelEditor',
  nodes: [
    HeadingNode,
    QuoteNode,
    CodeNode,
    ListNode,
    ListItemNode,
    MentionNode,
    AutoLinkNode,
    LinkNode,
  ],
  theme: THEME,
  onError(error: Error): never {
    // Lexical hands over errors it has caught. Without this throw they would end here unnoticed.
    throw error;
  },
};
