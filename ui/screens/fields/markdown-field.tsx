/*
 * Registers a viewer and an editor for markdown fields as UI routes, told apart by their edit
 * mode. The viewer follows a live value. The editor keeps a text observable of its own between
 * that value and the inline editor: values from outside are written into it, and its changes go
 * out through onChange.
 */
import { useEffect } from 'react';
import { z } from 'zod';
import { useLatest } from '../../base/hooks/use-latest';
import type { Live } from '../../base/hooks/use-live-value';
import { useObservable, useObservableState } from '../../base/hooks/use-observable';
import { MarkdownEditorInline } from '../../editor/markdown-editor';
import { MarkdownWithMentions } from '../../mentions/markdown-with-mentions';
import type { InternalOrvelUI } from '../../navigation/routes/registry';

export interface MarkdownFieldProps {
  value?: Live<string | undefined>;
  onChange?(text: string): void;
}

const propsSchema = z.object({ value: z.any(), onChange: z.function().optional() });

/** Packages' screens reach these through `UIRouter`, as the category "field". */
export const MARKDOWN_FIELDS: InternalOrvelUI[] = [
  markdownField('view', MarkdownFieldViewer),
  markdownField('edit', MarkdownFieldEditor),
];

function markdownField(
  uiEditMode: string,
  component: InternalOrvelUI['component'],
): InternalOrvelUI {
  return {
    component,
    propsSchema,
    routes: [{ uiCategory: 'field', uiSubcategory: 'markdown', uiEditMode }],
  };
}

function MarkdownFieldViewer({ value }: MarkdownFieldProps) {
  const [content] = useObservable(value);
  return content ? <MarkdownWithMentions content={content} /> : null;
}

function MarkdownFieldEditor({ value, onChange }: MarkdownFieldProps) {
  // An undefined value becomes an empty string, since the editor works on text.
  const given = useObservable(value)[0] || '';
  const text = useObservableState(given, true);
  // The ref lets the subscription below call the newest onChange without subscribing again
  // whenever the caller passes a new function.
  const latestOnChange = useLatest(onChange);
  useEffect(
    () => text.subscribe((edited) => latestOnChange.current?.(edited)).dispose,
    [text, latestOnChange],
  );
  useEffect(() => void text(given), [text, given]);
  return <MarkdownEditorInline value={text} />;
}
