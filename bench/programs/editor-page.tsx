// Our editor, and the library's with nothing but rich text, each over the same document.
import '../../ui/styles/window.css';
import { $convertFromMarkdownString, TRANSFORMERS } from '@lexical/markdown';
import { LexicalComposer } from '@lexical/react/LexicalComposer';
import { ContentEditable } from '@lexical/react/LexicalContentEditable';
import { LexicalErrorBoundary } from '@lexical/react/LexicalErrorBoundary';
import { RichTextPlugin } from '@lexical/react/LexicalRichTextPlugin';
import { createRoot } from 'react-dom/client';
import { observable } from '../../sdk/events/observable';
import { EDITOR_CONFIG } from '../../ui/editor/editor-config';
import { MarkdownEditor } from '../../ui/editor/markdown-editor';

/**
 * Shares the configuration and the height of 600 with our editor, so that the two differ in
 * plugins and not in the space they lay out.
 */
function BareEditor({ markdown }: { markdown: string }) {
  // Passed as a function because Lexical calls it inside an update of the new editor, which the $
  // functions need. The last argument keeps the document's line breaks.
  const editorState = () => $convertFromMarkdownString(markdown, TRANSFORMERS, undefined, true);
  return (
    <LexicalComposer initialConfig={{ ...EDITOR_CONFIG, editorState }}>
      <div className="editor-container editor-inner" style={{ maxHeight: 600 }}>
        <RichTextPlugin
          contentEditable={<ContentEditable className="editor-input p-2" />}
          ErrorBoundary={LexicalErrorBoundary}
        />
      </div>
    </LexicalComposer>
  );
}

/**
 * Makes a new React root with each call, so it is meant for one call per page load. The container
 * must already be in the page.
 */
function show(isOurs: boolean, markdown: string): void {
  document.getElementById('appLoadingDiv')?.remove();
  createRoot(document.getElementById('appContainer')!).render(
    isOurs ? (
      <MarkdownEditor value={observable(markdown)} maxHeight={600} />
    ) : (
      <BareEditor markdown={markdown} />
    ),
  );
}

// A module's functions are not global; this lets a script evaluated in the page call it.
Object.assign(window, { show });
