/*
 * Turns typed text into results grouped by section, shown as cards that open their target. The
 * text lives in `GlobalSearch`; `useSearch` waits for a pause in typing, calls `searchSections`
 * and keeps the answer and a busy flag in one state object. The status line, the spinner and the
 * results read that object, so they change together. While the field is empty, an invitation takes
 * the place of the results.
 */
import { useEffect, useState } from 'react';
import { countOf } from '../../../sdk/util/text';
import { abridged, SUMMARY_MAX_LENGTH } from '../../base/abridged';
import { Badge } from '../../components/badge';
import { EmptyState } from '../../components/empty-state';
import { glyphOf, Icon } from '../../components/icon';
import { useAppCatalog } from '../../navigation/apps/app-catalog';
import { SEARCH_SOURCES, type SearchSection, searchSections } from './search-sections';

interface SearchState {
  /**
   * What the last finished search found. It stays here while a newer search runs.
   */
  sections: SearchSection[];
  /**
   * Turns true when the typing pause is over, not at the first keystroke.
   */
  isSearching: boolean;
}

const TYPING_PAUSE_MS = 300;
const PROMPT = 'Search across apps, tools, types, and people...';
/**
 * Both the first state and the state for blank text. As it is one shared object, setting it again
 * is no change to React.
 */
const NOTHING_FOUND: SearchState = { sections: [], isSearching: false };

/** Finds apps, tools, value types and people as the user types. */
export function GlobalSearch() {
  const [text, setText] = useState('');
  const search = useSearch(text);
  return (
    <div className="orvel-search p-2">
      <h2 className="h4 mb-3">
        <Icon name="bi-search" className="me-2" />
        Search Everything
      </h2>
      <div className="orvel-search-field">
        <Icon name="bi-search" className="start-0 ms-3" />
        <input
          className="form-control form-control-lg"
          placeholder={PROMPT}
          aria-label={PROMPT}
          // biome-ignore lint/a11y/noAutofocus: typing here is all that the screen is for
          autoFocus
          value={text}
          onChange={({ target }) => setText(target.value)}
        />
        {search.isSearching && (
          <span className="spinner-border spinner-border-sm end-0 me-3" aria-hidden />
        )}
      </div>
      <div className="small text-body-secondary mt-2 mb-3" role="status">
        {text.trim() && statusOf(search)}
      </div>
      {text ? !search.isSearching && <Results sections={search.sections} /> : <Invitation />}
    </div>
  );
}

/**
 * Each change of the text or the catalog runs the cleanup of the effect, then starts a new timer.
 * With `m` typed at 0 ms and `a` at 200 ms, the first timer is cleared and a single search for
 * `ma` starts at 500 ms.
 */
function useSearch(text: string): SearchState {
  const apps = useAppCatalog();
  const [state, setState] = useState(NOTHING_FOUND);
  useEffect(() => {
    if (!text.trim()) return setState(NOTHING_FOUND);
    // Belongs to this run of the effect alone, so a later run cannot reset the flag of an earlier
    // search.
    let isOvertaken = false;
    const timer = setTimeout(async () => {
      // Changes the flag only, so the sections found before survive until the new ones arrive.
      setState((last) => ({ ...last, isSearching: true }));
      const sections = await searchSections(text, apps);
      // Answers may come out of order. Without this check a slow search for `ma` could replace the
      // results for `map`.
      if (!isOvertaken) setState({ sections, isSearching: false });
    }, TYPING_PAUSE_MS);
    return () => {
      // The flag silences a search that is already under way; clearing the timer stops one that
      // has not begun.
      isOvertaken = true;
      clearTimeout(timer);
    };
  }, [text, apps]);
  return state;
}

function statusOf({ sections, isSearching }: SearchState): string {
  if (isSearching) return 'Searching...';
  // Counts across the sections: 2 apps and 3 tools make 5 results.
  const count = sections.flatMap(({ results }) => results).length;
  return count > 0 ? `Found ${countOf(count, 'result')}` : 'No results found';
}

function Results({ sections }: { sections: SearchSection[] }) {
  if (sections.length === 0) {
    return (
      <EmptyState
        icon="bi-search"
        heading="No results found"
        advice="Try different keywords or check your spelling"
      />
    );
  }
  // The category is the React key, so no two sections may share one.
  return sections.map((section) => <Section key={section.category} {...section} />);
}

function Section({ category, results }: SearchSection) {
  return (
    <section className="mb-4" aria-label={category}>
      <h3 className="h6">
        {category} <Badge className="ms-1">{results.length}</Badge>
      </h3>
      <div className="row row-cols-1 row-cols-md-2 row-cols-lg-3 g-2">
        {results.map(({ key, icon, name, caption, open }) => (
          <div key={key} className="col">
            <button
              type="button"
              className="orvel-search-card card flex-row align-items-center gap-3 w-100 px-3 py-2 text-start"
              onClick={open}
            >
              <Icon name={glyphOf(icon)} className="fs-4 text-body-secondary" />
              <span className="d-grid">
                <span className="fw-medium text-truncate">
                  {abridged(name, SUMMARY_MAX_LENGTH)}
                </span>
                <small className="orvel-search-caption text-truncate">{caption}</small>
              </span>
            </button>
          </div>
        ))}
      </div>
    </section>
  );
}

/**
 * The badges come from `SEARCH_SOURCES`, so a source added there shows up here too. Apps are
 * searched apart from that list and get no badge.
 */
function Invitation() {
  return (
    <EmptyState
      icon="bi-search"
      heading="Search across everything"
      advice="Find apps, tools, types, and people all in one place."
    >
      {SEARCH_SOURCES.map(({ category, config }) => (
        <span key={category} className="badge bg-body-secondary text-body mx-1 px-3 py-2">
          <Icon name={config.iconClass} className="me-2" />
          {category}
        </span>
      ))}
    </EmptyState>
  );
}
