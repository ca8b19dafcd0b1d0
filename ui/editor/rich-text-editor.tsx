import { AutoFocusPlugin } from '@lexical/react/LexicalAutoFocusPlugin';
import { CheckListPlugin } from '@lexical/react/LexicalCheckListPlugin';
import { LexicalComposer } from '@lexical/react/LexicalComposer';
import { ContentEditable } from '@lexical/react/LexicalContentEditable';
import { LexicalErrorBoundary } from '@lexical/react/LexicalErrorBoundary';
import { HistoryPlugin } from '@lexical/react/LexicalHistoryPlugin';
import { ListPlugin } from '@lexical/react/LexicalListPlugin';
import { MarkdownShortcutPlugin } from '@lexical/react/LexicalMarkdownShortcutPlugin';
import { RichTextPlugin } from '@lexical/react/LexicalRichTextPlugin';
import { TabIndentationPlugin } from '@lexical/react/LexicalTabIndentationPlugin';
import { type CSSProperties, useRef, useState } from 'react';
import { useObservableState } from '../base/hooks/use-observable';
import { MentionGroupContext } from '../mentions/mention-chip';
import { EDITOR_CONFIG } from './editor-config';
import type { MarkdownEditorEffects } from './editor-effects';
import { customMarkdownTransformers } from './markdown/markdown-forms';
import {
  MarkdownPlugin,
  type MarkdownPluginProps,
  type MarkdownValue,
} from './markdown/markdown-plugin';
import { MentionsPlugin } from './mentions/mentions-plugin';
import { PlainTextEditor } from './plain-text-editor';
import { EditorAutoLinkPlugin } from './plugins/auto-link-plugin';
import { MoveLineWithAltArrowsPlugin } from './plugins/move-line-plugin';
import { OwnerKeysPlugin } from './plugins/owner-keys-plugin';
import { SelectToLineBoundaryPlugin } from './plugins/select-to-line-boundary-plugin';
import { SelectionEffectsPlugin } from './plugins/selection-effects-plugin';
import { ShiftTabPlugin } from './plugins/shift-tab-plugin';
import { ToolbarPlugin, type TopRightControl } from './plugins/toolbar-plugin';

export interface MarkdownEditorProps {
  /** The editor reads it and writes it. A change from outside replaces the document, and moves the caret to its start. */
  value: MarkdownValue;
  /** The document's group, where mentioned records are looked for first. */
  groupId?: string;
  effects?: MarkdownEditorEffects;
  hideToolbar?: boolean;
  topRightControls?: readonly TopRightControl[];
  /** A taller text scrolls. */
  maxHeight?: CSSProperties['maxHeight'];
  autoFocus?: boolean;
  /** False leaves out the mention picker. Mentions in the text still show as chips. */
  mentions?: boolean;
  /** The text's accessible name. */
  label?: string;
}

/** Lets a change of the value that the owner made just before reach the page first. */
const FOCUS_DELAY_MS = 10;

/** The editor itself. Screens use `MarkdownEditor`, which puts off loading this module. */
export function RichTextEditor(props: MarkdownEditorProps) {
  const { value } = props;
  // Kept while the value is edited, so that the editor never changes under the user's hands.
  const [refused, setRefused] = useState<{ value: MarkdownValue }>();
  if (refused?.value === value) return <PlainTextEditor {...props} />;
  return <FormattedTextEditor {...props} onRefused={() => setRefused({ value })} />;
}

function FormattedTextEditor(props: MarkdownEditorProps & Pick<MarkdownPluginProps, 'onRefused'>) {
  const { value, groupId, effects, maxHeight, mentions = true, label = 'Text' } = props;
  const mentionsOpen = useObservableState(false, true);
  const editable = useRef<HTMLDivElement>(null);
  if (effects)
    effects.focus = () => void setTimeout(() => focusAtEnd(editable.current), FOCUS_DELAY_MS);

  return (
    <MentionGroupContext value={groupId}>
      <LexicalComposer initialConfig={EDITOR_CONFIG}>
        <div className="editor-container">
          {!props.hideToolbar && <ToolbarPlugin topRightControls={props.topRightControls} />}
          <div className="editor-inner" style={{ maxHeight }}>
            <RichTextPlugin
              contentEditable={
                <ContentEditable
                  ref={editable}
                  className="editor-input p-2"
                  aria-label={label}
                  aria-description="Tab indents. Press Escape to leave the text."
                />
              }
              ErrorBoundary={LexicalErrorBoundary}
            />
            <HistoryPlugin />
            <ListPlugin />
            {mentions && <MentionsPlugin mentionsOpen={mentionsOpen} groupId={groupId} />}
            <EditorAutoLinkPlugin />
            <MarkdownPlugin markdownObs={value} onRefused={props.onRefused} />
            {/* Stands after the plugin that reads the text, or there would be no end to put the caret at. */}
            {props.autoFocus && <AutoFocusPlugin defaultSelection="rootEnd" />}
            <MarkdownShortcutPlugin transformers={customMarkdownTransformers} />
            <CheckListPlugin />
            <TabIndentationPlugin />
            <ShiftTabPlugin />
            <MoveLineWithAltArrowsPlugin mentionsOpen={mentionsOpen} />
            <SelectToLineBoundaryPlugin />
            <OwnerKeysPlugin effects={effects} mentionsOpen={mentionsOpen} />
            {effects && <SelectionEffectsPlugin effects={effects} />}
          </div>
        </div>
      </LexicalComposer>
    </MentionGroupContext>
  );
}

function focusAtEnd(editable: HTMLElement | null): void {
  if (!editable) return;
  editable.focus();
  const selection = window.getSelection();
  selection?.selectAllChildren(editable);
  selection?.collapseToEnd();
}
