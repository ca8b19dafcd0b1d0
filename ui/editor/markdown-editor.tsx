import type { MarkdownEditorProps, RichTextEditor } from './rich-text-editor';

// The bundler's. It keeps the editor's libraries in the bundle, but evaluates them only at the first
// call, so the window starts without them. `import()` would leave an editor's first frame empty.
declare function require(path: './rich-text-editor'): { RichTextEditor: typeof RichTextEditor };

/**
 * A rich-text editor for the markdown in an observable, with lists, links and mentions. It drops pictures that are
 * pasted, and keeps headings and tables as plain lines.
 *
 * @example
 * <MarkdownEditor value={doc.qs.description} maxHeight={400} />
 */
export function MarkdownEditor(props: MarkdownEditorProps) {
  const { RichTextEditor } = require('./rich-text-editor');
  return <RichTextEditor {...props} />;
}

/** `MarkdownEditor` in a bordered box, as a field of a form. */
export function MarkdownEditorInline(props: MarkdownEditorProps) {
  return (
    <div className="orvel-surface border rounded border-dark-subtle">
      <MarkdownEditor {...props} />
    </div>
  );
}
