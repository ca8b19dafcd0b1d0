import { COMMAND_PRIORITY_LOW } from 'lexical';
import type { Subscribable } from '../../../sdk/events/observable';
import type { MarkdownEditorEffects } from '../editor-effects';
import { useKeyHandler } from './use-key-handler';

export interface OwnerKeysPluginProps {
  effects?: MarkdownEditorEffects;
  mentionsOpen: Subscribable<boolean>;
}

/** Lets the editor's owner take a key, such as Enter to send a message. */
export function OwnerKeysPlugin({ effects, mentionsOpen }: OwnerKeysPluginProps) {
  useKeyHandler(
    COMMAND_PRIORITY_LOW,
    (event) => !mentionsOpen() && Boolean(effects?.onKeyDown?.(event)),
  );
  return null;
}
