/*
 * Turns markdown into React elements, with mentions shown as chips. Text that fails
 * `isQuickToRead`, or whose rendering throws, falls back to plain text. Otherwise plugins adjust
 * the parsed tree, `filterUrl` screens the addresses, and the component map takes over from there:
 * text elements swap tokens for chips, while links and images first try their address as a mention
 * and then allow only certain schemes.
 */
import {
  Children,
  type ComponentProps,
  createElement,
  isValidElement,
  type MouseEvent,
  memo,
  type ReactNode,
} from 'react';
import Markdown, { type Components, defaultUrlTransform, type ExtraProps } from 'react-markdown';
import remarkGfm from 'remark-gfm';
import { parseMentionUrl } from '../../sdk/mentions/links';
import { mentionRegex } from '../../sdk/mentions/tokens';
import { openOnHost, schemeOf } from '../clients/host-shell';
import { ErrorBoundary } from '../components/error-boundary';
import { readLegacyToken } from './legacy-token';
import { MentionChip } from './mention-chip';
import { limitNesting } from './nesting-limit';
import { PlainText } from './plain-text';
import { isQuickToRead } from './reading-limits';
import { breakLines, endBlocksWithTheirLines } from './text-lines';

const TAGS_WITH_TOKENS = 'p h1 h2 h3 h4 h5 h6 li strong em blockquote code th td'.split(' ');
/**
 * Footnotes' back links, such as `#user-content-fnref-1`, start with this too, so both directions
 * jump.
 */
const FOOTNOTE_LINK = '#user-content-fn';
const PLUGINS = [remarkGfm, limitNesting, followDirection];
const PLUGINS_KEEPING_LINES = [...PLUGINS, breakLines];
/**
 * Built once: a component made anew for each render would be a new type to React, which would
 * remount its elements.
 */
const COMPONENTS: Components = {
  ...Object.fromEntries(TAGS_WITH_TOKENS.map((tag) => [tag, elementWithTokens(tag)])),
  a: Link,
  img: Image,
  input: TaskBox,
};

export interface MarkdownRendererProps {
  content?: string;
  /** See `MarkdownWithMentions`. */
  isWrapped?: boolean;
}

/** Screens use `MarkdownWithMentions`. Memoised, since the library parses whenever it renders. */
export const MarkdownRenderer = memo(({ content = '', isWrapped }: MarkdownRendererProps) => {
  if (!isQuickToRead(content)) return <PlainText text={content} />;
  return (
    <ErrorBoundary
      logText="A text could not be shown as markdown:"
      resetKey={content}
      renderFailure={() => <PlainText text={content} />}
    >
      <Markdown
        remarkPlugins={isWrapped ? PLUGINS : PLUGINS_KEEPING_LINES}
        urlTransform={filterUrl}
        components={COMPONENTS}
      >
        {isWrapped ? content : endBlocksWithTheirLines(content)}
      </Markdown>
    </ErrorBoundary>
  );
});

/** Lets the text of each block decide whether it runs from the right. */
function followDirection() {
  return ({ children }: { children: { type: string; data?: object }[] }): void => {
    for (const block of children) {
      if (block.type !== 'code') block.data = { ...block.data, hProperties: { dir: 'auto' } };
    }
  };
}

export function filterUrl(url: string): string {
  // The default transform empties addresses with a scheme it does not know, so mentions must pass
  // before it.
  return parseMentionUrl(url) ? url : defaultUrlTransform(url);
}

/**
 * Only direct text children are searched; text inside a nested `strong` is handled by that
 * element's own component. `node` is taken out, or it would land on the DOM element.
 */
function elementWithTokens(tag: string) {
  return ({ node: _node, children, ...attributes }: ComponentProps<'p'> & ExtraProps) =>
    createElement(
      tag,
      attributes,
      Children.map(children, (child) => (typeof child === 'string' ? tokensToChips(child) : child)),
    );
}

function tokensToChips(text: string): ReactNode[] {
  const parts: ReactNode[] = [];
  let shownLength = 0;
  // With a token of 5 characters at index 4, the first 4 characters go out as text, then the chip
  // or label, and `shownLength` becomes 9, where the rest starts.
  for (const token of text.matchAll(mentionRegex())) {
    const { label, link } = readLegacyToken(token);
    parts.push(text.slice(shownLength, token.index));
    parts.push(link ? <MentionChip key={token.index} {...link} /> : label);
    shownLength = token.index + token[0].length;
  }
  return [...parts, text.slice(shownLength)];
}

function Link({ node: _node, href = '', ...attributes }: ComponentProps<'a'> & ExtraProps) {
  const mention = parseMentionUrl(href);
  // A chip's label is text, so `**Big** plan` is flattened to `Big plan`.
  if (mention) return <MentionChip {...mention} label={contentToText(attributes.children)} />;

  if (href.startsWith(FOOTNOTE_LINK)) return <a {...attributes} href={href} onClick={jumpInText} />;
  if (schemeOf(href) === 'mailto:' || href.startsWith('#'))
    return <a {...attributes} href={href} />;
  if (!isWebAddress(href)) return <span>{attributes.children}</span>;
  return (
    <a
      {...attributes}
      href={href}
      onClick={(event) => {
        event.preventDefault();
        void openOnHost(href);
      }}
    />
  );
}

/** Scrolls to a footnote: followed as a link, its fragment would be taken for a route and replace the screen. */
function jumpInText(event: MouseEvent<HTMLAnchorElement>): void {
  event.preventDefault();
  const link = event.currentTarget;
  const id = link.getAttribute('href')?.slice(1) ?? '';
  // Searched within this text only, since footnotes in other texts on the page may have the same
  // ids.
  link
    .closest('.markdown')
    ?.querySelector(`#${CSS.escape(id)}`)
    ?.scrollIntoView({ block: 'nearest' });
}

/** Whether a link may be followed. Anybody may have written it, and others lead to files or network shares. */
function isWebAddress(url: string): boolean {
  return ['http:', 'https:'].includes(schemeOf(url));
}

function contentToText(content: ReactNode): string {
  if (typeof content === 'string' || typeof content === 'number') return String(content);
  if (Array.isArray(content)) return content.map(contentToText).join('');
  return isValidElement<{ children?: ReactNode }>(content)
    ? contentToText(content.props.children)
    : '';
}

function Image({
  node: _node,
  src = '',
  alt = '',
  ...attributes
}: ComponentProps<'img'> & ExtraProps) {
  // A `!` written right before a mention link makes it an image in markdown, so the mark is put
  // back in front of the chip.
  const mention = parseMentionUrl(src);
  // Without `src` nothing is loaded, and the alternative text stands in.
  if (!mention) return <img {...attributes} src={isWebAddress(src) ? src : undefined} alt={alt} />;
  return (
    <>
      !<MentionChip {...mention} label={alt} />
    </>
  );
}

function TaskBox({ node: _node, ...attributes }: ComponentProps<'input'> & ExtraProps) {
  // Task boxes come without a label of their own, so a screen reader would have no name for them.
  return <input {...attributes} aria-label="Done" />;
}
