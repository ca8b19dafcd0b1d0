import { useRef, useState } from 'react';
import { useObservable } from '../base/hooks/use-observable';
import { SCROLLABLE } from '../components/scrollable';
import { PlainText } from '../mentions/plain-text';
import type { MarkdownEditorProps } from './rich-text-editor';

// The limits beyond which the browser's own text field freezes the window as well.
const EDITABLE_LENGTH_MAX = 500_000;
const EDITABLE_LINES_MAX = 20_000;

/** Edits markdown as it is written, for a text that would freeze the rich editor. */
export function PlainTextEditor({
  value,
  effects,
  maxHeight = '20rem',
  autoFocus,
  label = 'Text',
}: MarkdownEditorProps) {
  const [markdown, setMarkdown] = useObservable(value);
  const text = markdown ?? '';
  const [isEditable] = useState(
    text.length <= EDITABLE_LENGTH_MAX && text.split('\n').length <= EDITABLE_LINES_MAX,
  );
  const field = useRef<HTMLTextAreaElement>(null);
  if (effects) effects.focus = () => field.current?.focus();

  if (!isEditable) {
    return (
      <>
        <Note>This text is too large to be edited here.</Note>
        <section
          {...SCROLLABLE}
          className="overflow-auto px-2"
          style={{ maxHeight }}
          aria-label={label}
        >
          <PlainText text={text} />
        </section>
      </>
    );
  }
  return (
    <>
      <Note>This text is too large or too intricate to be shown with its formatting.</Note>
      <textarea
        ref={field}
        className="form-control border-0"
        style={{ maxHeight }}
        rows={12}
        aria-label={label}
        // biome-ignore lint/a11y/noAutofocus: the owner asked for it
        autoFocus={autoFocus}
        value={text}
        onChange={(event) => setMarkdown(event.target.value)}
        onKeyDown={(event) => {
          if (effects?.onKeyDown?.(event.nativeEvent)) event.preventDefault();
        }}
      />
    </>
  );
}

function Note({ children }: { children: string }) {
  return <p className="small text-body-secondary p-2 mb-0">{children}</p>;
}
