import type * as Renderer from './markdown-renderer';
import { MentionGroupContext } from './mention-chip';

// The bundler's. It evaluates the renderer's libraries only at the first call, so the window starts
// without them.
declare function require(path: './markdown-renderer'): typeof Renderer;

export interface MarkdownWithMentionsProps {
  content: string | undefined;
  /** The document's group, where mentioned records are looked for first. */
  groupId?: string;
  /** The text's lines were broken to fit a file, as in a README, and are joined. */
  isWrapped?: boolean;
}

/**
 * Shows markdown, with mentions as chips and web links that open in the user's browser.
 *
 * @example
 * <MarkdownWithMentions content={task.description} />
 */
export function MarkdownWithMentions({ content, groupId, isWrapped }: MarkdownWithMentionsProps) {
  const { MarkdownRenderer } = require('./markdown-renderer');
  return (
    <MentionGroupContext value={groupId}>
      <div className="markdown">
        <MarkdownRenderer content={content} isWrapped={isWrapped} />
      </div>
    </MentionGroupContext>
  );
}

/** A URL filter for the markdown renderer that keeps mention URLs, which its own would drop. */
export function mentionUrlTransform(url: string): string {
  return require('./markdown-renderer').filterUrl(url);
}
