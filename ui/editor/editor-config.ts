import { CodeNode } from '@lexical/code';
import { AutoLinkNode, LinkNode } from '@lexical/link';
import { ListItemNode, ListNode } from '@lexical/list';
import { HeadingNode, QuoteNode } from '@lexical/rich-text';
import { $createTextNode, type DOMConversionOutput, type EditorThemeClasses } from 'lexical';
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
  html: {
    import: {
      '#text': describePictures,
      img: () => ({ conversion: pictureToText, priority: 0 as const }),
    },
  },
  onError(error: Error): never {
    throw error;
  },
};

/**
 * The editor has no pictures, and would leave nothing of a pasted one, nor of the spaces beside it. So the
 * first text that is read makes texts of them all.
 */
function describePictures({ ownerDocument }: Node): null {
  for (const picture of [...(ownerDocument?.images ?? [])]) picture.replaceWith(picture.alt.trim());
  return null; // the text itself is read as ever
}

/** Keeps the description of a picture that was pasted without any text around it. */
function pictureToText(picture: HTMLElement): DOMConversionOutput {
  const description = picture.getAttribute('alt')?.trim();
  return { node: description ? $createTextNode(description) : null };
}
