import type { MentionLink } from '../../sdk/mentions/links';

/** An object that an editor and its owner share. The owner sets `onKeyDown`; the editor, the rest. */
export interface MarkdownEditorEffects {
  /** Answers true for a key that it has handled. It is not asked while the mention picker is open. */
  onKeyDown?(event: KeyboardEvent): boolean | undefined;
  /** Puts the caret at the end of the text. */
  focus?(): void;
  getSelectedText?(): string;
  /** Answers false, and changes nothing, when no text is selected. */
  replaceSelectionWithMention?(link: MentionLink): boolean;
}
