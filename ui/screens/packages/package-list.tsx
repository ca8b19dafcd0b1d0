/*
 * Lists packages page by page, with one text field that both filters the list and, on submit, adds
 * what was typed. The text lives in the outer component and flows down to the rows, where each
 * change of it builds a new page loader, and a new loader resets the lazy list. Data changes,
 * reconnects and version switches in a row take the same path by raising a counter. While a
 * package is being added, a waiting view replaces the whole screen.
 */
import { useEffect, useMemo, useReducer, useState } from 'react';
import { type Package, Packages } from '../../../sdk/data/packages/packages';
import { packagesRootDir } from '../../../sdk/system/packages-root';
import { useTool } from '../../base/hooks/use-tool';
import { isDesktop } from '../../base/window-size';
import { openOnHost } from '../../clients/host-shell';
import { Icon } from '../../components/icon';
import { EmptyList } from '../../components/lists/empty-list';
import { LazyList } from '../../components/lists/lazy-list';
import { tablePages } from '../../components/lists/table-pages';
import { tallFoot } from '../../components/lists/tall-foot';
import type { LoadMore } from '../../components/lists/use-pages';
import { useTabTitle } from '../../navigation/tabs/use-tab-title';
import { addAndShow, textToAddition } from './add-by-text';
import { AddingView } from './adding-view';
import { LocalFolderGrantsPanel } from './local-folder-grants-panel';
import { PackageRow } from './package-row';
import { sortByUpdates } from './row-status';

const PROMPT = 'Search, add, or create package';
const PAGE_SIZE = 50;

/** The packages of the active store. Its search field also adds one. */
export function PackageList() {
  const [searchText, setSearchText] = useState('');
  const adding = useTool(addAndShow);
  useTabTitle('Packages');

  // Runs on submit, not while typing. Blank text stops here before anything is asked. The answer
  // of isWanted is awaited ahead of run, so the list stays on screen until the addition has been
  // confirmed as wanted.
  async function add(): Promise<void> {
    const text = searchText.trim();
    const addition = textToAddition(text);
    if (text && (await addition.isWanted())) await adding.run(addition);
  }

  // Stands after the hooks, which must run on each render. The rows unmount meanwhile and drop
  // their subscription, but the search text is kept, as its state belongs to this component.
  if (adding.pending) return <AddingView />;
  return (
    <div className="container-lg py-2">
      <form
        className="d-flex gap-2 mb-3"
        onSubmit={(event) => {
          event.preventDefault();
          void add();
        }}
      >
        <input
          className="form-control"
          placeholder={PROMPT}
          aria-label={PROMPT}
          // biome-ignore lint/a11y/noAutofocus: typing is what people come here for
          autoFocus={isDesktop()}
          value={searchText}
          onChange={({ target }) => setSearchText(target.value)}
        />
        <AddMenu />
      </form>
      <LocalFolderGrantsPanel />
      <Rows searchText={searchText} />
    </div>
  );
}

function AddMenu() {
  return (
    <div className="dropdown">
      <button
        type="button"
        className="btn btn-primary"
        data-bs-toggle="dropdown"
        aria-expanded="false"
        aria-label="Add a package"
      >
        <Icon name="bi-plus-lg" />
      </button>
      <div className="dropdown-menu dropdown-menu-end shadow">
        <a className="dropdown-item" href="#packages/newlocal">
          New Local Package
        </a>
        <button type="button" className="dropdown-item" disabled>
          Add Local Package
        </button>
        <button type="button" className="dropdown-item" disabled>
          Add Remote Package
        </button>
        <hr className="dropdown-divider" />
        <button
          type="button"
          className="dropdown-item"
          onClick={() => void openOnHost(packagesRootDir)}
        >
          Open Packages Directory
        </button>
      </div>
    </div>
  );
}

function Rows({ searchText }: { searchText: string }) {
  // The count itself is never shown. Raising it makes the memo below build a fresh loader, even
  // though the search text is the same, and so the list starts again from its first page.
  const [reloadCount, reload] = useReducer((count: number) => count + 1, 0);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each reload reads from a new cursor
  const loadMore = useMemo(() => packagePages(searchText.trim()), [searchText, reloadCount]);

  // Reloading on reconnect as well covers changes that were made while the connection was down.
  // The cleanup ends the subscription when the rows unmount, so no reload reaches a list that is
  // gone.
  useEffect(() => {
    const changes = Packages().dataChanged.subscribe(() => reload(), { onReconnect: reload });
    return () => void changes.unsubscribe();
  }, []);

  return (
    <LazyList
      loadMore={loadMore}
      resetTrigger={loadMore}
      scrollThreshold={0.6}
      renderItems={(packages) => (
        <ul className="list-group" aria-label="Packages">
          {packages.map((pkg) => (
            <PackageRow key={pkg.packageId} pkg={pkg} onSwitched={reload} />
          ))}
        </ul>
      )}
      {...tallFoot}
      emptyList={<EmptyList isSearch={searchText.trim() !== ''} canCreate />}
    />
  );
}

/**
 * Builds a loader for one search text, which the caller has already trimmed. A package matches if
 * its name, description or remote repo does.
 */
function packagePages(searchText: string): LoadMore<Package> {
  const matches = { $matchWords: searchText };
  const filter = { $or: [{ name: matches }, { description: matches }, { remoteRepo: matches }] };
  const nextPage = tablePages(
    {
      table: Packages(),
      searchText,
      sortBy: ['-packageId'],
      // An empty search sends an empty filter, so all packages are listed.
      getFilter: () => (searchText ? filter : {}),
    },
    PAGE_SIZE,
  );
  // Only the first page of an unfiltered list is sorted by updates. With 120 packages, the first
  // 50 are ranked among themselves, while the next 50 and the last 20 are passed on as the table
  // gives them. Ranking reads the version status of each package on the page, so it costs more
  // than the page itself.
  return async (listed) => {
    const page = await nextPage(listed);
    return listed.length === 0 && !searchText ? sortByUpdates(page) : page;
  };
}
