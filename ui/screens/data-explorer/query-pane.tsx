/*
 * Edits one tab's SQL and shows what its last run gave. Typed text is held as unsaved text laid
 * over the tab's stored query, and is written back after a pause, on blur, before a run and on
 * unmount. Running hands the text to the parent, whose outcome comes back as a prop and decides
 * what stands under the editor: an error, a loading indicator, a result or, with none of these,
 * the example queries.
 */
import { type KeyboardEvent, useEffect, useId, useState } from 'react';
import type { ExplorerQueryResult } from '../../../shared/data-explorer';
import { useLatest } from '../../base/hooks/use-latest';
import { plainFailure } from '../../base/plain-failure';
import { ActionButton } from '../../components/action-button';
import { BusyLabel } from '../../components/busy-label';
import { LoadingIndicator } from '../../components/loading-indicator';
import { StatusAlert } from '../../components/status-alert';
import { QueryResult } from './query-result';
import { type QueryTab, saveQuery } from './query-tabs';

/** What has become of a tab's last query. At most one of the three is set. */
export interface QueryOutcome {
  /**
   * An outcome with no field set stands for a tab that has not run yet or was cleared.
   */
  isRunning?: boolean;
  result?: ExplorerQueryResult;
  error?: string;
}

export interface QueryPaneProps {
  tab: QueryTab;
  outcome: QueryOutcome;
  isWriteEnabled: boolean;
  onWriteEnabled(isOn: boolean): void;
  onRun(query: string): void;
  onClear(): void;
}

/**
 * Counted anew from each change: keystrokes at 0 ms and 200 ms lead to one save, at about 500 ms.
 */
const TYPING_PAUSE_MS = 300;

const EXAMPLES_BY_LABEL = {
  'List all tables': "SELECT * FROM sqlite_master WHERE type='table'",
  'Show Users table schema': 'PRAGMA table_info(Users)',
  'List all indexes': "SELECT name, sql FROM sqlite_master WHERE type='index'",
  'Show attached databases': 'PRAGMA database_list',
};

/** One tab's editor, and under it what its last query gave. Its key must be the tab's id. */
export function QueryPane(props: QueryPaneProps) {
  const { tab, isWriteEnabled, onWriteEnabled, onRun, onClear } = props;
  const { isRunning = false, result, error } = props.outcome;
  const id = useId();
  const { text, edit, save } = useQueryText(tab);

  function run(): void {
    // Saving first makes the stored query the one that is run. `text` belongs to this render, so
    // clearing the unsaved text does not change what `onRun` gets.
    save();
    onRun(text);
  }

  function runOnChord(event: KeyboardEvent): void {
    // Enter alone falls through and breaks the line as usual; only with Cmd or Ctrl does it run
    // the query.
    if (event.key !== 'Enter' || !(event.metaKey || event.ctrlKey)) return;
    event.preventDefault();
    run();
  }

  return (
    <>
      <div className="card card-body gap-2 mb-3">
        <div className="d-flex justify-content-between">
          <label className="fw-semibold" htmlFor={id}>
            SQL Query
          </label>
          <label className="form-check form-switch mb-0">
            <input
              type="checkbox"
              role="switch"
              className="form-check-input"
              aria-checked={isWriteEnabled}
              checked={isWriteEnabled}
              onChange={({ target }) => onWriteEnabled(target.checked)}
            />
            Enable Writes
          </label>
        </div>
        <textarea
          id={id}
          className="form-control font-monospace"
          rows={6}
          placeholder="Enter your SQL query here..."
          spellCheck={false}
          value={text}
          onChange={({ target }) => edit(target.value)}
          onBlur={save}
          onKeyDown={runOnChord}
        />
        <div className="d-flex align-items-center gap-3">
          <button
            type="button"
            className="btn btn-primary"
            disabled={isRunning || !text.trim()}
            onClick={run}
          >
            <BusyLabel label="Execute Query" busyLabel="Executing..." isBusy={isRunning} />
          </button>
          <small className="text-body-secondary">Press Cmd/Ctrl + Enter to execute</small>
          {isWriteEnabled && (
            <small className="text-warning-emphasis">
              Writes change this device alone. For everybody, use the app or its tools.
            </small>
          )}
        </div>
      </div>
      {error && (
        <StatusAlert tone="danger">
          <b>Error:</b> {plainFailure(error)}
        </StatusAlert>
      )}
      {isRunning && <LoadingIndicator />}
      {result && <QueryResult result={result} onClear={onClear} />}
      {!(error || isRunning || result) && <Examples onChoose={edit} />}
    </>
  );
}

/** The editor's text. It is stored after a pause in the typing, and when the editor goes away. */
function useQueryText(tab: QueryTab) {
  // Undefined means that nothing is unsaved, whereas an empty string is an edit that has to be
  // stored. This state is why the pane needs its key: carried over to another tab, the text would
  // be saved under that tab's id.
  const [unsavedText, setUnsavedText] = useState<string>();

  function save(): void {
    // `saveQuery` ignores an id that is no longer in the list, so the save on unmount does not
    // bring a closed tab back.
    if (unsavedText !== undefined) saveQuery(tab.id, unsavedText);
    setUnsavedText(undefined);
  }

  // The timer and the unmount cleanup go through this ref to reach the save of the latest render,
  // which sees the latest text.
  const latestSave = useLatest(save);
  useEffect(() => {
    if (unsavedText === undefined) return;
    const timer = setTimeout(() => latestSave.current(), TYPING_PAUSE_MS);
    // Each change cancels the timer before it, which is what turns the delay into a pause in the
    // typing.
    return () => clearTimeout(timer);
  }, [unsavedText, latestSave]);
  // The effect does nothing but return its cleanup. Unmounting cancels a pending timer, so without
  // this the text typed during the last pause would be lost.
  useEffect(() => () => latestSave.current(), [latestSave]);

  // With `??` an emptied editor stays empty; `||` would bring the stored query back.
  return { text: unsavedText ?? tab.query, edit: setUnsavedText, save };
}

/**
 * A chosen example goes through `edit`, so it replaces the editor's text and is stored like
 * typing, but does not run.
 */
function Examples({ onChoose }: { onChoose(query: string): void }) {
  return (
    <section className="card card-body">
      <h3 className="h6">Example Queries</h3>
      <div className="d-flex flex-wrap gap-2">
        {Object.entries(EXAMPLES_BY_LABEL).map(([label, query]) => (
          <ActionButton key={label} label={label} onClick={() => onChoose(query)} />
        ))}
      </div>
    </section>
  );
}
