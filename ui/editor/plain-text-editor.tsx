import { useRef } from 'react';
import { useObservable } from '../base/hooks/use-observable';
import type { MarkdownEditorProps } from './rich-text-editor';

/** Edits markdown as it is written, for a text that would freeze the rich editor. */
export function PlainTextEditor({
  value,
  effects,
  maxHeight = '20rem',
  autoFocus,
  label = 'Text',
}: MarkdownEditorProps) {
  const [markdown, setMarkdown] = useObservable(value);
  const field = useRef<HTMLTextAreaElement>(null);
  if (effects) effects.focus = () => field.current?.focus();

  return (
    <>
      <p className="small text-body-secondary p-2 mb-0">
        This text is too large or too intricate to be shown with its formatting.
      </p>
      <textarea
        ref={field}
        className="form-control border-0"
        style={{ maxHeight }}
        rows={12}
        aria-label={label}
        // biome-ignore lint/a11y/noAutofocus: the owner asked for it
        autoFocus={autoFocus}
        value={markdown ?? ''}
        onChange={(event) => setMarkdown(event.target.value)}
        onKeyDown={(event) => {
          if (effects?.onKeyDown?.(event.nativeEvent)) event.preventDefault();
        }}
      />
    </>
  );
}
