/*
 * Draws the mention picker's results as a list at the caret, with a card about the highlighted
 * record. The typeahead menu of the editor's library owns the highlight and the choice: they come
 * in as props, and the mouse handlers here ask for changes through its callbacks. The panel is
 * placed by the anchor's measured rectangle, and a watcher on the anchor's style renders it again
 * when the anchor moves. A record's key, made of its kind and id, lets the highlight follow it
 * from one answer to the next.
 */
import { useLexicalComposerContext } from '@lexical/react/LexicalComposerContext';
import { MenuOption } from '@lexical/react/LexicalTypeaheadMenuPlugin';
import { useEffect, useLayoutEffect, useReducer, useRef } from 'react';
import { createPortal } from 'react-dom';
import type { MentionResult } from '../../../sdk/contracts/system/mentions-shape';
import { classNames } from '../../base/class-names';
import { joinDetails, MentionIcon, titleOf } from '../../mentions/place-parts';

export interface MentionMenuProps {
  /** The element that the editor keeps just under the caret. */
  anchor: HTMLElement;
  /** The document's group. */
  groupId?: string;
  /**
   * This array and setHighlightedIndex have to keep their identity while nothing new arrives. When
   * either changes, useSteadyHighlight looks up the key noted at the render before, so a new array
   * at each render would take back an arrow key's move.
   */
  options: MentionOption[];
  selectedIndex: number | null;
  setHighlightedIndex(index: number): void;
  selectOptionAndCleanUp(option: MentionOption): void;
}

// The sizes that the style sheet gives the menu.
const PANEL_WIDTH_PX = 300;
const PANEL_GAP_PX = 8;
const WINDOW_MARGIN_PX = 12;

/** The mention picker's results, and a preview of the highlighted one. */
export function MentionMenu(props: MentionMenuProps) {
  const { anchor, options, selectedIndex } = props;
  const { top, left } = usePosition(anchor);
  // In a window 1000 px wide, a left of 800 gives 800 + 300 + 12 - 1000 = 112, and the panel moves
  // 112 px to the left. The move is never larger than left itself, or the panel would leave the
  // window on that side.
  const overhangPx = Math.max(0, left + PANEL_WIDTH_PX + WINDOW_MARGIN_PX - window.innerWidth);
  // Null becomes -1, where the array holds nothing, so no preview is drawn. The same goes for an
  // index past the end of a list that has just become shorter.
  const highlighted = options[selectedIndex ?? -1];
  useSteadyHighlight(props);

  // The editor moves its anchor by the size of the first child. This one has none, and leaves the
  // choice of a side to us.
  return createPortal(
    <div role="presentation">
      <div
        className={classNames(
          'orvel-mention-menu',
          top > window.innerHeight / 2 && 'is-above',
          previewSide(left),
        )}
        style={{ left: -Math.min(overhangPx, left) }}
      >
        <div className="orvel-mention-menu-list">
          {options.map((option, index) => (
            <MenuItem key={option.key} {...props} option={option} index={index} />
          ))}
        </div>
        {highlighted && (
          <MentionPreviewCard result={highlighted.result} showPackage={highlighted.showPackage} />
        )}
      </div>
    </div>,
    anchor,
  );
}

export class MentionOption extends MenuOption {
  readonly result: MentionResult;
  readonly showPackage: boolean;

  constructor(result: MentionResult, showPackage: boolean) {
    // Records of different kinds can have the same id, so the id alone would not tell two options
    // apart.
    super(`${result.kind}/${result.id}`);
    this.result = result;
    this.showPackage = showPackage;
  }
}

/** Moves the menu's highlight along with its record when other results arrive, or else back to the best result. */
function useSteadyHighlight({ options, selectedIndex, setHighlightedIndex }: MentionMenuProps) {
  const [editor] = useLexicalComposerContext();
  const chosenKey = useRef<string>(undefined);

  // Has to stand before the next effect, which overwrites the noted key. A record that moves from
  // index 2 to 4 is found at 4; one that is gone gives -1, and so 0.
  useLayoutEffect(() => {
    const index = options.findIndex(({ key }) => key === chosenKey.current);
    setHighlightedIndex(Math.max(index, 0));
  }, [options, setHighlightedIndex]);

  useLayoutEffect(() => {
    // The first place counts as no choice, like null: its record is not followed, and a better
    // result that arrives above it takes the highlight.
    chosenKey.current = selectedIndex ? options[selectedIndex]?.key : undefined;
    // Screen readers go by this, which the menu sets for the arrow keys alone.
    const itemId = `typeahead-item-${selectedIndex}`;
    editor.getRootElement()?.setAttribute('aria-activedescendant', itemId);
  }, [editor, options, selectedIndex]);
}

/** The editor moves its anchor, after a scroll or a resize, without rendering the menu again. */
function usePosition(anchor: HTMLElement): DOMRect {
  const [, renderAgain] = useReducer((count: number) => count + 1, 0);
  useEffect(() => {
    const moves = new MutationObserver(() => renderAgain());
    // Without subtree, a change to the menu's own style inside the anchor does not count, so a
    // render cannot set off the next one.
    moves.observe(anchor, { attributeFilter: ['style'] });
    return () => moves.disconnect();
  }, [anchor]);
  return anchor.getBoundingClientRect();
}

/**
 * In a window of 1000 px, a left of 392 still has room for the preview on the right, as 392 + 600
 * + 8 = 1000. At 400 it goes to the left, with 92 px to spare. In a window of 600 px, a left of
 * 200 has room on neither side, so it goes below.
 */
function previewSide(left: number): string | undefined {
  if (left + 2 * PANEL_WIDTH_PX + PANEL_GAP_PX <= window.innerWidth) return undefined;
  return left - PANEL_GAP_PX - PANEL_WIDTH_PX >= 0 ? 'is-preview-left' : 'is-preview-below';
}

function MenuItem({
  option,
  index,
  ...menu
}: MentionMenuProps & { option: MentionOption; index: number }) {
  const { result, showPackage } = option;
  const isSelected = index === menu.selectedIndex;
  // A record without a group never counts as another group's. If the menu itself has no group, a
  // record with one does.
  const isOtherGroup = Boolean(result.groupId) && result.groupId !== menu.groupId;
  const detail = joinDetails(
    result.kind !== 'user' && result.kindLabel,
    showPackage && result.packageName,
    result.status,
    isOtherGroup && result.groupName,
  );
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: the editor has the focus and the keys
    <div
      ref={option.setRefElement}
      id={`typeahead-item-${index}`}
      role="option"
      tabIndex={-1}
      aria-selected={isSelected}
      className={classNames(
        'orvel-mention-menu-item',
        isSelected && 'is-selected',
        isOtherGroup && 'is-other-group',
      )}
      data-kind={result.kind}
      data-id={result.id}
      onMouseMove={() => menu.setHighlightedIndex(index)}
      onMouseDown={(event) => event.preventDefault()} // the caret stays in the editor
      onClick={() => {
        menu.setHighlightedIndex(index);
        menu.selectOptionAndCleanUp(option);
      }}
    >
      <span className="orvel-mention-menu-icon" aria-hidden>
        <MentionIcon kind={result.kind} iconClassName={result.iconClassName} />
      </span>
      <span className="orvel-mention-menu-text">
        <span
          className={classNames('orvel-mention-menu-title', result.done && 'orvel-mention-done')}
        >
          {titleOf(result)}
        </span>
        {detail && <span className="orvel-mention-menu-detail">{detail}</span>}
      </span>
    </div>
  );
}

export function MentionPreviewCard({
  result,
  showPackage,
}: Pick<MentionOption, 'result' | 'showPackage'>) {
  // Zero places means that no record has the id, as in the result that pickerOptions makes up for
  // it. A single place is not mentioned; from two on, the count is shown.
  const { places, preview } = result;
  const kindLabel = places === 0 ? 'Nothing has this id' : result.kindLabel;
  const where = joinDetails(result.status, result.groupName, places > 1 && `${places} places`);
  return (
    <div className="orvel-mention-preview" aria-live="polite">
      <div className="orvel-mention-preview-kind">
        <MentionIcon kind={result.kind} iconClassName={result.iconClassName} />{' '}
        {joinDetails(kindLabel, showPackage && result.packageName)}
      </div>
      <div
        className={classNames('orvel-mention-preview-title', result.done && 'orvel-mention-done')}
      >
        {titleOf(result)}
      </div>
      {where && <div className="orvel-mention-preview-where">{where}</div>}
      {preview && <div className="orvel-mention-preview-text">{preview}</div>}
      {places === 0 && (
        <p className="orvel-mention-preview-text mb-0">
          It's linked by id, and shows as a dotted chip until a record with this id turns up in a
          group you're in.
        </p>
      )}
    </div>
  );
}
