import {
  Children,
  type ComponentProps,
  createElement,
  isValidElement,
  memo,
  type ReactNode,
} from 'react';
import Markdown, { type Components, defaultUrlTransform, type ExtraProps } from 'react-markdown';
import remarkGfm from 'remark-gfm';
import { parseMentionUrl } from '../../sdk/mentions/links';
import { mentionRegex } from '../../sdk/mentions/tokens';
import { openOnHost, schemeOf } from '../clients/host-shell';
import { readLegacyToken } from './legacy-token';
import { MentionChip } from './mention-chip';

const TAGS_WITH_TOKENS = 'p h1 h2 h3 h4 h5 h6 li strong em blockquote code th td'.split(' ');
const PLUGINS = [remarkGfm];
const COMPONENTS: Components = {
  ...Object.fromEntries(TAGS_WITH_TOKENS.map((tag) => [tag, elementWithTokens(tag)])),
  a: Link,
  img: Image,
  input: TaskBox,
};

/** Screens use `MarkdownWithMentions`. Memoised, since the library parses whenever it renders. */
export const MarkdownRenderer = memo(({ content }: { content?: string }) => (
  <Markdown remarkPlugins={PLUGINS} urlTransform={filterUrl} components={COMPONENTS}>
    {content}
  </Markdown>
));

export function filterUrl(url: string): string {
  return parseMentionUrl(url) ? url : defaultUrlTransform(url);
}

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
  if (mention) return <MentionChip {...mention} label={contentToText(attributes.children)} />;

  const scheme = schemeOf(href);
  if (scheme === 'mailto:' || href.startsWith('#')) return <a {...attributes} href={href} />;
  // The text may be anybody's, and any other target would be a file on this device.
  if (scheme !== 'http:' && scheme !== 'https:') return <span>{attributes.children}</span>;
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

function contentToText(content: ReactNode): string {
  if (typeof content === 'string' || typeof content === 'number') return String(content);
  if (Array.isArray(content)) return content.map(contentToText).join('');
  return isValidElement<{ children?: ReactNode }>(content)
    ? contentToText(content.props.children)
    : '';
}

function Image({ node: _node, src, alt = '', ...attributes }: ComponentProps<'img'> & ExtraProps) {
  const mention = parseMentionUrl(src ?? '');
  if (!mention) return <img {...attributes} src={src || undefined} alt={alt} />;
  return (
    <>
      !<MentionChip {...mention} label={alt} />
    </>
  );
}

function TaskBox({ node: _node, ...attributes }: ComponentProps<'input'> & ExtraProps) {
  return <input {...attributes} aria-label="Done" />;
}
