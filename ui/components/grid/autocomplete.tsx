/*
 * Keeps the owner's `value` apart from a small list state: whether the list is open, what is typed
 * and which choice is highlighted. Typing sets the query, `useChoices` turns it into choices from
 * a fixed list or a loader, and a key or click hands the picked option to `onChange`. The query is
 * then dropped, and the field shows the label of the `value` that the owner passes back.
 * Highlighting a choice leaves the focus in the input and points to the option by its id, so the
 * input's blur can close the list.
 */
import {
  type KeyboardEvent,
  type Ref,
  useEffect,
  useId,
  useImperativeHandle,
  useRef,
  useState,
} from 'react';
import { classNames } from '../../base/class-names';
import { type Live, useLiveValue } from '../../base/hooks/use-live-value';
import { ListBox } from './list-box';
import { type LoadOptions, useLoadedOptions } from './use-loaded-options';

export interface AutocompleteProps<Option> {
  value: Live<Option | null>;
  options?: Live<readonly Option[]>;
  getOptionKey(option: Option): string;
  getOptionLabel(option: Option): string;
  /** The control never changes `value` itself. */
  onChange(option: NoInfer<Option> | null): void;
  /** Loads the choices, in place of `options`. A new function loads them again, so keep it stable. */
  loadOptions?: LoadOptions<Option>;
  /** The number of characters that must be typed before choices are offered. */
  minLength?: number;
  /**
   * Cuts a fixed list and loaded choices alike, 100 by default. Further matches are left out
   * without a notice.
   */
  maxResults?: number;
  /**
   * Matters for `loadOptions`; a fixed list is filtered at each keystroke.
   */
  debounceMs?: number;
  /** The accessible name. */
  label?: string;
  placeholder?: string;
  disabled?: boolean;
  required?: boolean;
  invalid?: boolean;
  /** Whether it has a clear button. Unless it is required, it has. */
  clearable?: boolean;
  inputRef?: Ref<HTMLInputElement>;
}

interface ListState {
  isOpen: boolean;
  /** Absent while the user is not typing. */
  query?: string;
  /**
   * The highlighted choice's place among the shown choices, or -1 for none.
   */
  activeIndex: number;
}

/**
 * Has no `query`, so setting it also drops the typed text, and the field goes back to the label of
 * `value`.
 */
const CLOSED: ListState = { isOpen: false, activeIndex: -1 };

/**
 * A text field that picks one option, from a fixed list or from a loader.
 *
 * @example
 * <Autocomplete
 *   label="Owner"
 *   options={people}
 *   value={owner}
 *   getOptionKey={(person) => person.userId}
 *   getOptionLabel={(person) => person.name}
 *   onChange={setOwner}
 * />
 */
export function Autocomplete<Option>(props: AutocompleteProps<Option>) {
  const { getOptionKey, getOptionLabel, onChange, label = '', disabled, required, invalid } = props;
  const value = useLiveValue(props.value).value ?? null;
  const [list, setList] = useState(CLOSED);
  const isShown = list.isOpen && !disabled;
  const { choices, status } = useChoices(props, list.query ?? '', isShown);
  // Undefined for -1, and also when the choices have become fewer than the index.
  const activeChoice = choices[list.activeIndex];
  const hasClearButton = (props.clearable ?? !required) && value !== null;
  const listId = useId();
  const activeId =
    isShown && activeChoice !== undefined ? `${listId}-${list.activeIndex}` : undefined;
  const outer = useRef<HTMLDivElement>(null);
  const input = useRef<HTMLInputElement>(null);
  // The component needs the element's ref for itself, so the owner's ref is given the same element
  // here.
  useImperativeHandle(props.inputRef, () => input.current!, []);

  // The browser scrolls to what gets the focus, but the highlighted option never gets it by key,
  // so it is scrolled into view here.
  useEffect(() => {
    if (activeId) document.getElementById(activeId)?.scrollIntoView({ block: 'nearest' });
  }, [activeId]);

  // Keeps the query, so the typed text and the filtered choices stay while the highlight moves.
  const activate = (activeIndex: number) => setList({ ...list, isOpen: true, activeIndex });

  function choose(option: Option | undefined): void {
    // Reached by Tab with nothing highlighted and by Enter on an empty list. Neither may report a
    // choice.
    if (option === undefined) return;
    onChange(option);
    setList(CLOSED);
  }

  /** The action of a key; nothing for one that keeps its usual meaning. */
  function actionOf(key: string): (() => void) | undefined {
    const { activeIndex, query } = list;
    const lastIndex = choices.length - 1;
    // Also opens a closed list. With three choices the index goes from -1 to 0, 1, 2 and stays at
    // 2; with none it stays at -1.
    if (key === 'ArrowDown') return () => activate(Math.min(activeIndex + 1, lastIndex));
    // With no list and no typed text there is nothing to drop, so Escape goes on to whatever
    // surrounds the field.
    if (key === 'Escape' && (isShown || query !== undefined)) return () => setList(CLOSED);
    // While the list is closed, ArrowUp and Enter pass through, and in a grid they move between
    // cells.
    if (!isShown) return undefined;
    // Goes round to the end: with three choices, both 0 and -1 lead to 2.
    if (key === 'ArrowUp') return () => activate(activeIndex > 0 ? activeIndex - 1 : lastIndex);
    return key === 'Enter' ? () => choose(activeChoice ?? choices[0]) : undefined;
  }

  function handleKey(event: KeyboardEvent): void {
    // During composition the keys belong to the input method, where Enter accepts a word and not a
    // choice.
    if (event.nativeEvent.isComposing || event.ctrlKey || event.metaKey || event.altKey) return;
    // Tab picks the highlighted choice but has no action below, so its default stays and the focus
    // moves on.
    if (event.key === 'Tab' && isShown) choose(activeChoice);
    const action = actionOf(event.key);
    if (!action) return;
    event.preventDefault();
    // A surrounding grid would otherwise take the same arrow or Enter as a move to another cell.
    event.stopPropagation();
    action();
  }

  // These buttons stay out of the tab order, and their `tabIndex` of -1 also makes the grid's key
  // handling pass over them.
  const innerButton = (name: string, icon: string, action: () => void) => (
    <button
      type="button"
      tabIndex={-1}
      aria-label={name}
      disabled={disabled}
      onMouseDown={(event) => event.preventDefault()} // the focus stays in the input
      onClick={() => {
        // Without the focus in the input, no key would reach an opened list and no blur would
        // close it.
        input.current?.focus();
        action();
      }}
    >
      <i className={`bi ${icon}`} aria-hidden />
    </button>
  );

  // The field shows the query before the label of `value`. An emptied field has the query `''`,
  // which `??` keeps, so it stays empty until the blur; emptying it does not report `null`, the
  // clear button does.
  return (
    <div ref={outer} className={classNames('orvel-autocomplete', hasClearButton && 'has-clear')}>
      <input
        ref={input}
        type="text"
        role="combobox"
        className={classNames('form-control form-control-sm', invalid && 'is-invalid')}
        autoComplete="off"
        aria-label={props.label}
        aria-autocomplete="list"
        aria-expanded={isShown}
        aria-controls={isShown ? listId : undefined}
        aria-activedescendant={activeId}
        aria-invalid={invalid}
        placeholder={props.placeholder}
        disabled={disabled}
        required={required}
        value={list.query ?? (value === null ? '' : getOptionLabel(value))}
        onChange={(event) => setList({ isOpen: true, query: event.target.value, activeIndex: -1 })}
        onFocus={(event) => event.target.select()}
        onBlur={() => setList(CLOSED)}
        onKeyDown={handleKey}
      />
      <div className="orvel-autocomplete-buttons">
        {hasClearButton && innerButton(`Clear ${label}`, 'bi-x-lg', () => onChange(null))}
        <span className="vr" />
        {innerButton(`Show ${label} choices`, 'bi-chevron-down', () =>
          setList({ ...CLOSED, isOpen: !list.isOpen }),
        )}
      </div>
      {isShown && (
        <ListBox id={listId} label={`${label} choices`} anchor={outer}>
          {status && (
            <div
              role="status"
              className={`px-3 py-1 small ${status.isError ? 'text-danger-emphasis' : 'text-body-secondary'}`}
            >
              {status.text}
            </div>
          )}
          {choices.map((option, index) => (
            // biome-ignore lint/a11y/useKeyWithClickEvents: the input has the focus and the keys
            <div
              key={getOptionKey(option)}
              id={`${listId}-${index}`}
              role="option"
              tabIndex={-1}
              aria-selected={value !== null && getOptionKey(option) === getOptionKey(value)}
              className={classNames('dropdown-item small', index === list.activeIndex && 'active')}
              onMouseMove={() => index !== list.activeIndex && activate(index)}
              onClick={() => choose(option)}
            >
              {getOptionLabel(option)}
            </div>
          ))}
        </ListBox>
      )}
    </div>
  );
}

/** The choices for the query, or the line that says why there are none. */
function useChoices<Option>(
  props: AutocompleteProps<Option>,
  query: string,
  isShown: boolean,
): { choices: readonly Option[]; status?: { text: string; isError?: boolean } } {
  const { loadOptions, getOptionLabel, minLength = 0, maxResults = 100, debounceMs = 150 } = props;
  const options = useLiveValue(props.options ?? []).value;
  const isLongEnough = query.length >= minLength;
  // The query is held back while the list is closed or the text is too short.
  const loaded = useLoadedOptions(
    loadOptions,
    isShown && isLongEnough ? query : undefined,
    debounceMs,
  );

  if (loaded.isLoading) return { choices: [], status: { text: 'Loading…' } };
  if (loaded.error) return { choices: [], status: { text: loaded.error, isError: true } };
  if (!isLongEnough)
    return { choices: [], status: { text: `Type at least ${minLength} characters` } };

  // Both sides are lowercased, so "AN" finds "Hanna". An empty query matches every option, so a
  // list opened by its button is not narrowed to the current value.
  const typed = query.toLocaleLowerCase();
  const matches = (option: Option) =>
    !typed || getOptionLabel(option).toLocaleLowerCase().includes(typed);
  // Loaded options are not matched against the query again: choosing what fits is the loader's
  // task.
  const choices = (loadOptions ? loaded.options : options.filter(matches)).slice(0, maxResults);
  return choices.length > 0 ? { choices } : { choices, status: { text: 'No matches' } };
}
