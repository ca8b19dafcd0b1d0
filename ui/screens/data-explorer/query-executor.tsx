/*
 * Runs the SQL of the query tabs and keeps what each tab's last run gave. The tabs come from the
 * stored list, while outcomes live in this component's state under their tab's id, so they outlast
 * a change of tab but not the screen itself. A run goes from the pane to `execute`, which turns a
 * failed query into an error outcome, and returns to the pane as a prop. The write switch is one
 * state for all tabs.
 */
import { useState } from 'react';
import { errorMessage } from '../../../sdk/util/errors';
import { classNames } from '../../base/class-names';
import { Icon } from '../../components/icon';
import { LoadingIndicator } from '../../components/loading-indicator';
import { SectionHeading } from '../../components/section-heading';
import { API_MISSING, getDataExplorerApi } from './explorer-api';
import { ExplorerFrame } from './explorer-frame';
import { type QueryOutcome, QueryPane } from './query-pane';
import {
  activateQueryTab,
  addQueryTab,
  closeQueryTab,
  type QueryTab,
  useQueryTabs,
} from './query-tabs';

/** Runs SQL against the active store, read-only unless the user enables writes. */
export function QueryExecutor() {
  // `activeTab` is undefined until the stored tabs have loaded; the loading indicator stands in
  // until then.
  const { tabs, activeTab } = useQueryTabs();
  // Held here and not in the pane, because the pane is mounted anew for each tab. It starts off
  // whenever the screen is opened.
  const [isWriteEnabled, setIsWriteEnabled] = useState(false);
  const [outcomesByTabId, setOutcomesByTabId] = useState<Record<string, QueryOutcome>>({});

  function show({ id }: QueryTab, outcome: QueryOutcome): void {
    // The updater form matters: a query may end after another tab's outcome has changed, and
    // spreading an older map would undo that change. The tab's outcome is replaced whole, so
    // setting a result also ends `isRunning`.
    setOutcomesByTabId((outcomes) => ({ ...outcomes, [id]: outcome }));
  }

  async function run(tab: QueryTab, query: string): Promise<void> {
    show(tab, { isRunning: true });
    // The tab was fixed when the run began, so the outcome lands under it even if the user has
    // moved to another tab.
    show(tab, await execute(query, isWriteEnabled));
  }

  function close(tab: QueryTab): void {
    closeQueryTab(tab);
    show(tab, {});
  }

  return (
    <ExplorerFrame screen="Query" name="Query Executor">
      <SectionHeading title="SQL Query Executor" />
      {activeTab ? (
        <>
          <QueryTabBar tabs={tabs} activeTab={activeTab} onClose={close} />
          <QueryPane
            key={activeTab.id}
            tab={activeTab}
            outcome={outcomesByTabId[activeTab.id] ?? {}}
            isWriteEnabled={isWriteEnabled}
            onWriteEnabled={setIsWriteEnabled}
            onRun={(query) => void run(activeTab, query)}
            onClear={() => show(activeTab, {})}
          />
        </>
      ) : (
        <LoadingIndicator />
      )}
    </ExplorerFrame>
  );
}

async function execute(query: string, isWriteEnabled: boolean): Promise<QueryOutcome> {
  // The pane's button is disabled for blank text but its key chord is not, so this is what answers
  // Ctrl+Enter in an empty editor.
  if (!query.trim()) return { error: 'Please enter a query' };
  const api = getDataExplorerApi();
  if (!api) return { error: API_MISSING };
  try {
    // The `await` must stay: without it a rejected promise would leave the function past the
    // `catch`.
    return { result: await api.executeQuery(query, isWriteEnabled) };
  } catch (error) {
    return { error: errorMessage(error) || 'Query execution failed' };
  }
}

interface QueryTabBarProps {
  tabs: QueryTab[];
  activeTab: QueryTab;
  onClose(tab: QueryTab): void;
}

function QueryTabBar({ tabs, activeTab, onClose }: QueryTabBarProps) {
  return (
    <nav className="d-flex flex-wrap gap-2 mb-2" aria-label="Queries">
      {tabs.map((tab) => {
        // Comparing by identity works because `useQueryTabs` picks the active tab out of this same
        // array.
        const look = classNames('btn', tab === activeTab ? 'btn-primary' : 'orvel-apps-ghost');
        return (
          <div key={tab.id} className="btn-group btn-group-sm">
            <button
              type="button"
              className={look}
              aria-current={tab === activeTab}
              onClick={() => activateQueryTab(tab)}
            >
              {tab.name}
            </button>
            {tabs.length > 1 && (
              <button type="button" className={look} title="Close tab" onClick={() => onClose(tab)}>
                <Icon name="bi-x" />
              </button>
            )}
          </div>
        );
      })}
      <button
        type="button"
        className="btn btn-sm orvel-apps-ghost"
        title="New query tab"
        onClick={addQueryTab}
      >
        <Icon name="bi-plus-lg" />
      </button>
    </nav>
  );
}
