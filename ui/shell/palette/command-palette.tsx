/*
 * Draws the command palette: a search field over a grouped list of rows that the keyboard or the
 * mouse can run. What is typed lives in local state and filters the rows at once, while the shared
 * `commandSearchQuery` follows after a short delay or when the field loses focus. Changes to that
 * shared query flow back into the field. The highlight is an index into the flat array of rows,
 * and the key handler, the ARIA attributes and the list all rely on that same numbering.
 */
import { useEffect, useRef, useState } from 'react';
import { groupBy } from '../../../sdk/util/group-by';
import { countOf } from '../../../sdk/util/text';
import { useObservable } from '../../base/hooks/use-observable';
import { glyphOf, Icon } from '../../components/icon';
import { KeyCap } from '../../components/key-cap';
import { ModalLayer } from '../../components/modal-layer';
import { useAppCatalog } from '../../navigation/apps/app-catalog';
import {
  closeCommandPalette,
  commandSearchQuery,
  isCommandPaletteOpen,
} from '../../shell-state/commands';
import { findPaletteRows, type PaletteRow } from './palette-rows';

/**
 * Counted from the last change of the text, since each change clears the running timer.
 */
const COMMIT_DELAY_MS = 150;
const PROMPT = 'Search apps, commands, or navigate...';
/**
 * Also the stem of the row ids: the input's `aria-activedescendant` and the scrolling in `RowList`
 * both look for this id, a hyphen and the row's index.
 */
const LIST_ID = 'orvel-palette-list';

export function CommandPaletteOverlay() {
  const [isOpen] = useObservable(isCommandPaletteOpen);
  // Unmounting the closed palette drops its state, so each opening starts at the first row with
  // the shared query's text.
  return isOpen ? <Palette /> : null;
}

function Palette() {
  const [text, setText] = useState(commandSearchQuery());
  const [highlight, setHighlight] = useState(0);
  const rows = findPaletteRows(text, useAppCatalog());

  // The effect hands back the subscription's `dispose` as its cleanup, so a closed palette no
  // longer listens.
  useEffect(() => commandSearchQuery.subscribe(setText).dispose, []);
  useEffect(() => {
    const timer = setTimeout(() => commitQuery(text), COMMIT_DELAY_MS);
    return () => clearTimeout(timer);
  }, [text]);

  // Listens on the document, so that the keys still work after a click on a heading has taken the focus.
  useEffect(() => {
    // Sees the rows and highlight of the render that registered it, hence the effect's
    // dependencies. Without them Enter would run a row from an earlier list.
    function handleKey(event: KeyboardEvent): void {
      // While an input method composes, Enter and the arrows belong to its list of candidates and
      // must not run or move a row.
      if (event.isComposing) return;
      // Stays within the list: of 5 rows, index 4 remains 4. With no rows, the inner minimum is -1
      // and the outer maximum makes it 0.
      if (event.key === 'ArrowDown')
        setHighlight(Math.max(0, Math.min(highlight + 1, rows.length - 1)));
      else if (event.key === 'ArrowUp') setHighlight(Math.max(0, highlight - 1));
      else if (event.key === 'Enter') rows[highlight]?.run();
      else return;
      // Reached by the three handled keys alone. It keeps the arrows from moving the caret and
      // Enter from also clicking a focused button.
      event.preventDefault();
    }
    document.addEventListener('keydown', handleKey);
    return () => document.removeEventListener('keydown', handleKey);
  }, [rows, highlight]);

  return (
    <ModalLayer
      aria-label="Command palette"
      style={{ maxWidth: 600 }}
      onClose={closeCommandPalette}
    >
      <div className="orvel-palette-search">
        <Icon name="bi-search" />
        <input
          // biome-ignore lint/a11y/noAutofocus: the palette is opened in order to type into it
          autoFocus
          role="combobox"
          aria-label={PROMPT}
          aria-expanded={rows.length > 0}
          aria-controls={LIST_ID}
          aria-activedescendant={rows[highlight] && `${LIST_ID}-${highlight}`}
          placeholder={PROMPT}
          autoComplete="off"
          spellCheck={false}
          value={text}
          onChange={({ target }) => {
            setText(target.value);
            // The old index may lie beyond the end of the new, shorter list, so a changed text
            // starts again at its first row.
            setHighlight(0);
          }}
          onBlur={() => commitQuery(text)}
        />
      </div>
      {rows.length > 0 ? (
        <RowList rows={rows} highlight={highlight} onHighlight={setHighlight} />
      ) : (
        <p className="text-center text-body-secondary py-5 m-0">
          {!text.trim() && <Icon name="bi-search" className="d-block fs-3" />}
          {text.trim() ? 'No matching results' : 'No results found'}
        </p>
      )}
      <div className="orvel-modal-hints">
        <span className="orvel-keyboard-hint">
          <KeyCap name="↵" /> to select
        </span>
        <span className="orvel-keyboard-hint">
          <KeyCap name="↑↓" /> to navigate
        </span>
        <span className="orvel-keyboard-hint">
          <KeyCap name="esc" /> to close
        </span>
        <span className="ms-auto" role="status">
          {countOf(rows.length, 'result')}
        </span>
      </div>
    </ModalLayer>
  );
}

/** Takes over the typed text, unless the palette has closed: it would greet the next opening. */
function commitQuery(text: string): void {
  if (isCommandPaletteOpen()) commandSearchQuery(text);
}

function RowList({
  rows,
  highlight,
  onHighlight,
}: {
  rows: PaletteRow[];
  highlight: number;
  onHighlight(index: number): void;
}) {
  const list = useRef<HTMLDivElement>(null);
  useEffect(() => {
    // With `nearest`, a row already in full view does not move, so highlighting by mouse does not
    // make the list jump under the pointer.
    list.current?.querySelector(`#${LIST_ID}-${highlight}`)?.scrollIntoView({ block: 'nearest' });
  }, [highlight]);

  // Rows are paired with their index before they are grouped, so ids and highlight still refer to
  // the flat array: after two apps, the first command is index 2 and not 0. The buttons are kept
  // out of the tab order because the arrow keys choose among them.
  return (
    <div ref={list} id={LIST_ID} className="orvel-palette-list" role="listbox" aria-label="Results">
      {[...groupBy(rows.entries(), ([, row]) => row.heading)].map(([heading, entries]) => (
        <fieldset key={heading}>
          <legend>{heading}</legend>
          {entries.map(([index, row]) => (
            <button
              key={index}
              id={`${LIST_ID}-${index}`}
              type="button"
              role="option"
              tabIndex={-1}
              aria-selected={index === highlight}
              onMouseMove={() => onHighlight(index)}
              onClick={row.run}
            >
              <Icon name={glyphOf(row.iconClassName)} />
              <span className="orvel-fill">
                <span className="d-block text-truncate">{row.label}</span>
                <small className="d-block text-truncate">{row.detail}</small>
              </span>
              {row.shortcut && <KeyCap name={row.shortcut} />}
            </button>
          ))}
        </fieldset>
      ))}
    </div>
  );
}
