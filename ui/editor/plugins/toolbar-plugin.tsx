/*
 * Draws the format and list buttons above the text and keeps them in step with the selection.
 * Editor updates and selection changes recompute one string of active styles, which React state
 * holds. A click dispatches an editor command, and the update that follows brings the new styles
 * back to the buttons. The owner's extra controls only run their own callbacks and show no on or
 * off state.
 */
import {
  $isListNode,
  INSERT_CHECK_LIST_COMMAND,
  INSERT_ORDERED_LIST_COMMAND,
  INSERT_UNORDERED_LIST_COMMAND,
  REMOVE_LIST_COMMAND,
} from '@lexical/list';
import { useLexicalComposerContext } from '@lexical/react/LexicalComposerContext';
import {
  $getSelection,
  $isRangeSelection,
  COMMAND_PRIORITY_LOW,
  FORMAT_TEXT_COMMAND,
  type LexicalEditor,
  mergeRegister,
  SELECTION_CHANGE_COMMAND,
} from 'lexical';
import { useEffect, useState } from 'react';
import { classNames } from '../../base/class-names';

/** A button of the owner's own, at the toolbar's right end. */
export interface TopRightControl {
  /**
   * Also the React key, so titles must differ within one toolbar.
   */
  title: string;
  iconClass: string;
  onClick(): void;
}

/**
 * Each `format` is both the command's payload and the name looked up among the active styles, so
 * it must hold no space.
 */
const FORMAT_BUTTONS = [
  { format: 'bold', label: 'Format Bold', icon: 'bi bi-type-bold' },
  { format: 'italic', label: 'Format Italics', icon: 'bi bi-type-italic' },
  { format: 'strikethrough', label: 'Format Strikethrough', icon: 'bi bi-type-strikethrough' },
] as const;

/**
 * `type` must equal what `getListType` returns, or the button would not show as on.
 */
const LIST_BUTTONS = [
  {
    type: 'bullet',
    label: 'Insert Unordered List',
    icon: 'bi bi-list-ul',
    insert: INSERT_UNORDERED_LIST_COMMAND,
  },
  {
    type: 'number',
    label: 'Insert Ordered List',
    icon: 'bi bi-list-ol',
    insert: INSERT_ORDERED_LIST_COMMAND,
  },
  {
    type: 'check',
    label: 'Insert Check List',
    icon: 'bi bi-list-check',
    insert: INSERT_CHECK_LIST_COMMAND,
  },
] as const;

export function ToolbarPlugin({
  topRightControls = [],
}: {
  topRightControls?: readonly TopRightControl[];
}) {
  const [editor] = useLexicalComposerContext();
  const styles = useStylesOfSelection(editor);

  return (
    <div className="toolbar">
      {FORMAT_BUTTONS.map(({ format, label, icon }) => (
        <ToolbarButton
          key={format}
          label={label}
          icon={icon}
          isOn={styles.includes(format)}
          onClick={() => editor.dispatchCommand(FORMAT_TEXT_COMMAND, format)}
        />
      ))}
      <div className="tool-bar-divider" />
      {LIST_BUTTONS.map(({ type, label, icon, insert }) => (
        <ToolbarButton
          key={type}
          label={label}
          icon={icon}
          isOn={styles.includes(type)}
          onClick={() => {
            editor.focus(); // without a caret there would be no block to change
            // With the caret in a bullet list, the bullet button removes the list, while the
            // number button dispatches its insert command.
            editor.dispatchCommand(styles.includes(type) ? REMOVE_LIST_COMMAND : insert, undefined);
          }}
        />
      ))}
      {/* The text itself says so to a screen reader. */}
      <small
        className="toolbar-hint col pe-1 text-truncate text-end text-body-secondary"
        aria-hidden
      >
        Esc to leave
      </small>
      {topRightControls.length > 0 && (
        <div className="d-flex gap-1">
          {topRightControls.map(({ title, iconClass, onClick }) => (
            <ToolbarButton key={title} label={title} icon={iconClass} onClick={onClick} />
          ))}
        </div>
      )}
    </div>
  );
}

/** The selection's text formats and the type of its list. */
function useStylesOfSelection(editor: LexicalEditor): string[] {
  // All styles in one text, so that a keystroke that changes none of them renders nothing.
  const [styles, setStyles] = useState('');

  useEffect(() => {
    function $follow(): false {
      const selection = $getSelection();
      // Without a range selection the last styles stay, and the buttons keep their look.
      if (!$isRangeSelection(selection)) return false;
      // In nested lists this is the outermost list, whose type decides which list button is on.
      const block = selection.anchor.getNode().getTopLevelElement();
      const formats = FORMAT_BUTTONS.map(({ format }) => selection.hasFormat(format) && format);
      setStyles(classNames(...formats, $isListNode(block) && block.getListType()));
      return false;
    }
    // The update listener runs outside any editor state, so it needs `read`; a command listener
    // already runs inside an update.
    return mergeRegister(
      editor.registerUpdateListener(({ editorState }) => editorState.read($follow)),
      editor.registerCommand(SELECTION_CHANGE_COMMAND, $follow, COMMAND_PRIORITY_LOW),
    );
  }, [editor]);

  // `bold bullet` gives two entries, and the empty starting text gives one empty entry, which
  // matches no button.
  return styles.split(' ');
}

interface ToolbarButtonProps {
  label: string;
  icon: string;
  /** Absent for a button that is no switch, which is always drawn as active. */
  isOn?: boolean;
  onClick(): void;
}

/**
 * Without `isOn` the `aria-pressed` attribute is left out, so a screen reader announces a plain
 * button, not a toggle.
 */
function ToolbarButton({ label, icon, isOn, onClick }: ToolbarButtonProps) {
  return (
    <button
      type="button"
      tabIndex={-1}
      className={classNames('toolbar-item spaced', isOn !== false && 'active')}
      title={label}
      aria-label={label}
      aria-pressed={isOn}
      onMouseDown={(event) => event.preventDefault()} // the selection stays in the text
      onClick={() => onClick()}
    >
      <i className={icon} aria-hidden />
    </button>
  );
}
