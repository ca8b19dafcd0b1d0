/*
 * Turns typed text into a delayed search, lists the results, and reports picks and removals to the
 * caller. useSearch watches the query and fills the list state, which Typeahead draws and also
 * changes on keys, pointer and focus. The selection belongs to the caller: pick and remove hand a
 * new array to onSelectionChange, and the badges change when the next props arrive. The arrow keys
 * leave the focus in the text field and move activeIndex instead.
 */
import {
  type KeyboardEvent,
  type ReactNode,
  useEffect,
  useId,
  useInsertionEffect,
  useRef,
  useState,
} from 'react';
import { installTypeaheadStyles } from './typeahead-styles';

export interface TypeaheadItem {
  id: string;
  /** The first of these three that holds a text labels the item's badge; else the id does. */
  name?: unknown;
  title?: unknown;
  label?: unknown;
}

export interface TypeaheadProps<Item extends TypeaheadItem> {
  /** A new function searches again, so keep it stable. */
  searchFn(query: string): Promise<readonly Item[]>;
  onSelectionChange(items: Item[]): void;
  renderItem(item: Item, isActive: boolean): ReactNode;
  renderBadge?(item: Item): ReactNode;
  /** The control keeps no selection of its own. */
  selectedItems?: readonly Item[];
  multiSelect?: boolean;
  maxSelections?: number;
  placeholder?: string;
  className?: string;
  disabled?: boolean;
  minSearchLength?: number;
  debounceMs?: number;
  maxResults?: number;
}

interface ResultList<Item> {
  results: readonly Item[];
  isOpen: boolean;
  /**
   * It is -1 while no option is marked.
   */
  activeIndex: number;
}

/**
 * One shared array, because a fresh one as the default for selectedItems would restart the search
 * effect on every render.
 */
const NO_ITEMS: readonly never[] = [];
const NO_RESULTS: ResultList<never> = { results: NO_ITEMS, isOpen: false, activeIndex: -1 };

/**
 * Searches as the user types, and shows what they pick as badges.
 *
 * @example
 * <Typeahead
 *   multiSelect
 *   searchFn={searchPeople}
 *   selectedItems={guests}
 *   onSelectionChange={setGuests}
 *   renderItem={(person) => person.name}
 * />
 */
export function Typeahead<Item extends TypeaheadItem>(props: TypeaheadProps<Item>) {
  const { selectedItems = NO_ITEMS, onSelectionChange, multiSelect, disabled } = props;
  const { placeholder = 'Search...', className = 'form-control', renderBadge = labelOf } = props;
  const [query, setQuery] = useState('');
  const { list, setList, isSearching } = useSearch(props, query);
  const { results, activeIndex } = list;
  const isListShown = list.isOpen && results.length > 0;
  const isSinglePickMade = !multiSelect && selectedItems.length > 0;
  const listId = useId();
  const activeId = isListShown && activeIndex >= 0 ? `${listId}-${activeIndex}` : undefined;
  const outer = useRef<HTMLDivElement>(null);
  const input = useRef<HTMLInputElement>(null);
  // Set by remove and read by the effect that runs once the single pick is gone.
  const awaitsFocus = useRef(false);

  useInsertionEffect(installTypeaheadStyles, []);

  useEffect(() => {
    function closeOnPressOutside(event: Event): void {
      // The event's path is settled when it is dispatched, so a pressed element that has since
      // left the page still counts as inside.
      if (!event.composedPath().includes(outer.current!)) setList(closed);
    }
    document.addEventListener('mousedown', closeOnPressOutside);
    return () => document.removeEventListener('mousedown', closeOnPressOutside);
  }, [setList]);

  useEffect(() => {
    if (activeId) document.getElementById(activeId)?.scrollIntoView({ block: 'nearest' });
  }, [activeId]);

  // The field can take the focus only once the single pick, which disables it, is gone.
  useEffect(() => {
    if (!isSinglePickMade && awaitsFocus.current) input.current?.focus();
    // Reset on each run, so that one removal asks for the focus just once.
    awaitsFocus.current = false;
  }, [isSinglePickMade]);

  function pick(item: Item | undefined): void {
    // The item is undefined when an index points at no result, as with Enter among several results
    // while activeIndex is -1. Without maxSelections there is no limit.
    if (!item || selectedItems.length >= (props.maxSelections ?? Infinity)) return;
    onSelectionChange(multiSelect ? [...selectedItems, item] : [item]);
    setQuery('');
    setList(NO_RESULTS);
    input.current?.focus();
  }

  function remove({ id }: Item): void {
    // After a single pick the field is still disabled when focus is called below, so the effect
    // above has to do it later. With multiSelect the call below is enough.
    awaitsFocus.current = isSinglePickMade;
    onSelectionChange(selectedItems.filter((item) => item.id !== id));
    input.current?.focus();
  }

  const activate = (index: number) => setList({ ...list, activeIndex: index });

  const listActionsByKey: Record<string, () => void> = {
    // With no option marked, -1 becomes 0 and Tab picks the first result.
    Tab: () => pick(results[Math.max(activeIndex, 0)]),
    // Picks the only result at once. Among several, the arrows must have chosen one.
    Enter: () => pick(results.length === 1 ? results[0] : results[activeIndex]),
    // With 3 results, Down leads from -1 to 0 and from 2 back to 0.
    ArrowDown: () => activate((activeIndex + 1) % results.length),
    // With 3 results, Up leads from 2 to 1, and from 0 or -1 to the last, 3 - 1 = 2.
    ArrowUp: () => activate((activeIndex > 0 ? activeIndex : results.length) - 1),
    Escape() {
      setList(closed);
      input.current?.blur();
    },
  };

  function handleKey(event: KeyboardEvent): void {
    const lastPicked = selectedItems.at(-1);
    // Backspace in an empty field removes the last badge whether or not a list is open. The other
    // keys count only while options are shown, so that Tab otherwise still moves the focus on.
    const action =
      event.key === 'Backspace' && !query && lastPicked
        ? () => remove(lastPicked)
        : isListShown && listActionsByKey[event.key];
    // While an input method is composing text, keys such as Enter belong to it and must not pick
    // anything.
    if (!action || event.nativeEvent.isComposing) return;
    event.preventDefault();
    action();
  }

  return (
    <div ref={outer} className="typeahead">
      {/* biome-ignore lint/a11y: it only widens the field for the pointer */}
      <div className="typeahead-box" onClick={() => input.current?.focus()}>
        {selectedItems.map((item) => (
          <span key={item.id} className="badge text-bg-primary">
            <span className="text-truncate">{renderBadge(item)}</span>
            <button
              type="button"
              className="btn-close btn-close-white"
              aria-label="Remove"
              disabled={disabled}
              onClick={(event) => {
                event.stopPropagation();
                remove(item);
              }}
            />
          </span>
        ))}
        <input
          ref={input}
          type="text"
          role="combobox"
          className={`typeahead-input ${className}`}
          autoComplete="off"
          aria-label={placeholder}
          aria-autocomplete="list"
          aria-expanded={isListShown}
          aria-controls={isListShown ? listId : undefined}
          aria-activedescendant={activeId}
          placeholder={isSinglePickMade ? 'Selection made' : placeholder}
          disabled={disabled || isSinglePickMade}
          value={query}
          onChange={(event) => setQuery(event.target.value)}
          onFocus={() =>
            setList((now) => ({ ...now, isOpen: now.isOpen || now.results.length > 0 }))
          }
          onKeyDown={handleKey}
        />
        {isSearching && (
          <span className="spinner-border spinner-border-sm text-secondary" role="status">
            <span className="visually-hidden">Loading...</span>
          </span>
        )}
      </div>
      {isListShown && (
        <div id={listId} role="listbox" aria-label="Results" className="dropdown-menu show shadow">
          {results.map((item, index) => (
            // biome-ignore lint/a11y/useKeyWithClickEvents: the field has the focus and the keys
            <div
              key={item.id}
              id={`${listId}-${index}`}
              role="option"
              tabIndex={-1}
              aria-selected={index === activeIndex}
              className="typeahead-option"
              onMouseMove={() => index !== activeIndex && activate(index)}
              onClick={() => pick(item)}
            >
              {props.renderItem(item, index === activeIndex)}
            </div>
          ))}
        </div>
      )}
      {list.isOpen && results.length === 0 && !isSearching && (
        <div role="status" className="dropdown-menu show shadow px-3 text-body-secondary">
          No results found
        </div>
      )}
    </div>
  );
}

function useSearch<Item extends TypeaheadItem>(props: TypeaheadProps<Item>, query: string) {
  const { searchFn, selectedItems = NO_ITEMS } = props;
  const { minSearchLength = 1, debounceMs = 300, maxResults = 10 } = props;
  const [list, setList] = useState<ResultList<Item>>(NO_RESULTS);
  const [isSearching, setIsSearching] = useState(false);

  useEffect(() => {
    // A query that is too short clears the list at once, without the delay. setList returns
    // nothing, so the effect has no cleanup in this case.
    if (query.length < minSearchLength) return setList(NO_RESULTS);
    // Each run of the effect has a flag of its own, so an answer to an older query is dropped even
    // when it arrives after the newer one.
    let isOutdated = false;

    async function search(): Promise<void> {
      setIsSearching(true);
      try {
        // Items already picked go out before the cut, so they take up no places: of 12 found with
        // 2 picked, a limit of 10 still shows 10.
        const results = (await searchFn(query))
          .filter(({ id }) => !selectedItems.some((picked) => picked.id === id))
          .slice(0, maxResults);
        if (!isOutdated) setList({ results, isOpen: true, activeIndex: -1 });
      } catch (error) {
        console.error('Search error:', error);
        if (!isOutdated) setList((now) => ({ ...now, results: NO_ITEMS }));
      }
      if (!isOutdated) setIsSearching(false);
    }

    // The cleanup cancels this timer at the next keystroke, so the search starts only once typing
    // has paused for debounceMs.
    const timer = setTimeout(() => void search(), debounceMs);
    return () => {
      isOutdated = true;
      clearTimeout(timer);
      // An outdated search no longer resets this itself, so the cleanup has to.
      setIsSearching(false);
    };
  }, [query, searchFn, minSearchLength, debounceMs, maxResults, selectedItems]);

  return { list, setList, isSearching };
}

function closed<Item>(list: ResultList<Item>): ResultList<Item> {
  // Keeps the results, so that focusing the field can open them again. A list that is already
  // closed comes back as the same object, which gives React no change to render.
  return list.isOpen ? { ...list, isOpen: false, activeIndex: -1 } : list;
}

/**
 * Passes over whatever is not a string with text in it: an item with an empty name and the title
 * "Team" is labelled "Team".
 */
function labelOf({ id, name, title, label }: TypeaheadItem): string {
  return (
    [name, title, label].find((text): text is string => typeof text === 'string' && text !== '') ??
    id
  );
}
