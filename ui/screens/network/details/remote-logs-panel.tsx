/*
 * Queries the console logs of another device, lists them and offers them as a JSON download. The
 * form's filters are kept as strings and become a typed query only at the moment of loading, so
 * editing a filter does not send anything. The latest answer is held in one piece and serves both
 * the list and the export. Loading runs through `useAction`, which supplies the busy state and the
 * error text.
 */
import { type FormEvent, type ReactNode, useState } from 'react';
import type { RemoteLogQuery, RemoteLogs } from '../../../../sdk/contracts/system/network-shape';
import type { ConsoleLog, LogLevel } from '../../../../sdk/logging/console-logs-table';
import { camelCaseToSpaces } from '../../../../sdk/util/text';
import { abridged } from '../../../base/abridged';
import { useAction } from '../../../base/hooks/use-action';
import { networkDiagnosticsContract } from '../../../clients/network';
import { ActionButton } from '../../../components/action-button';
import { Badge } from '../../../components/badge';
import { Card } from '../../../components/card';
import { ErrorAlert } from '../../../components/error-alert';
import { Muted } from '../../../components/muted';
import { formatTime } from '../formats';
import { Id, Preview } from '../parts';

/**
 * Fills the level menu and also decides which level `filtersToQuery` accepts, so a level missing
 * here can be neither chosen nor sent.
 */
const LEVELS: LogLevel[] = ['debug', 'info', 'log', 'warn', 'error'];
/**
 * 0 stands for no lower time limit; `filtersToQuery` then leaves the start time out.
 */
const MINUTES_BY_RANGE = { '15 minutes': 15, '1 hour': 60, '6 hours': 360, 'All retained': 0 };
/**
 * Everything is a string because the values are bound directly to inputs and selects. `minutes`
 * has to match one of the values above as text: `'60'` preselects "1 hour". An empty string means
 * that the filter is off.
 */
const FIRST_FILTERS = { process: '', level: '', minutes: '60', search: '' };

type Filters = typeof FIRST_FILTERS;

/** Asks a connected device for its console's rows, and only when the user says so. */
export function RemoteLogsPanel({ deviceId }: { deviceId: string }) {
  const [filters, setFilters] = useState(FIRST_FILTERS);
  // Undefined until the first answer arrives, which disables the export and hides the list. An
  // answer without any logs still counts as a result.
  const [result, setResult] = useState<RemoteLogs>();
  const { isBusy: isLoading, error, run } = useAction();

  // If the request fails, `setResult` is not reached and the rows loaded earlier stay visible
  // beside the error. The query is built anew for each load, so a refresh with "1 hour" covers the
  // hour before that click.
  async function load(): Promise<void> {
    const query = filtersToQuery(filters);
    setResult(await networkDiagnosticsContract.tools.queryRemoteLogs({ deviceId, query }));
  }

  // Makes the `value` and `onChange` pair that turns an input or select into a controlled one for
  // the given filter. A change replaces that one field and copies the others.
  const bind = (name: keyof Filters) => ({
    value: filters[name],
    onChange: ({ currentTarget }: FormEvent<HTMLInputElement | HTMLSelectElement>) =>
      setFilters({ ...filters, [name]: currentTarget.value }),
  });
  const loadLabel = result ? 'Refresh' : 'Load logs';

  return (
    <Card
      title="Remote Console Logs"
      actions={
        <div className="d-flex gap-2">
          <ActionButton
            label="Export JSON"
            icon="bi-download"
            disabled={!result}
            onClick={() => result && download(deviceId, result)}
          />
          <ActionButton
            label={isLoading ? 'Loading...' : loadLabel}
            look="btn-outline-primary"
            isBusy={isLoading}
            onClick={() => run(load)}
          />
        </div>
      }
      bodyClassName="pb-0"
    >
      <div className="row g-2 mb-3">
        <Filter label="Process">
          <input
            className="form-control form-control-sm"
            placeholder="All processes"
            {...bind('process')}
          />
        </Filter>
        <Filter label="Level">
          <select className="form-select form-select-sm" {...bind('level')}>
            <option value="">All</option>
            {LEVELS.map((level) => (
              <option key={level} value={level}>
                {camelCaseToSpaces(level)}
              </option>
            ))}
          </select>
        </Filter>
        <Filter label="Time range">
          <select className="form-select form-select-sm" {...bind('minutes')}>
            {Object.entries(MINUTES_BY_RANGE).map(([range, minutes]) => (
              <option key={range} value={minutes}>
                {range}
              </option>
            ))}
          </select>
        </Filter>
        <Filter label="Message words">
          <input
            className="form-control form-control-sm"
            placeholder="BrowserWebRTC"
            {...bind('search')}
          />
        </Filter>
      </div>
      <ErrorAlert text={error} />
      {result && <LogList {...result} />}
    </Card>
  );
}

/**
 * Turns the form's strings into the query. With `minutes` at `'60'` the start is now minus 60 ×
 * 60,000 = 3,600,000 ms; with `'0'` it is undefined. The lookup in `LEVELS` narrows the string to
 * a `LogLevel` and yields undefined for the empty choice. Empty text fields become undefined as
 * well, so they are not sent as a search for an empty text.
 */
function filtersToQuery({ process, level, minutes, search }: Filters): RemoteLogQuery {
  return {
    sinceTimestamp: Number(minutes) > 0 ? Date.now() - Number(minutes) * 60_000 : undefined,
    level: LEVELS.find((known) => known === level),
    process: process || undefined,
    search: search || undefined,
    pageSize: 100,
    timeoutMs: 10_000,
  };
}

/**
 * Saves the answer as it was loaded, not as the filters in the form stand now. The browser
 * downloads through a temporary link that is never added to the page. The device id and the query
 * time in the name keep exports of different queries apart.
 */
function download(deviceId: string, result: RemoteLogs): void {
  const file = new Blob([JSON.stringify(result, null, 2)], { type: 'application/json' });
  const link = document.createElement('a');
  link.href = URL.createObjectURL(file);
  link.download = `remote-logs-${deviceId}-${result.queriedAt}.json`;
  link.click();
  // An object URL keeps its blob in memory until it is revoked, so it is released once the click
  // has been made.
  URL.revokeObjectURL(link.href);
}

function Filter({ label, children }: { label: string; children: ReactNode }) {
  return (
    // biome-ignore lint/a11y/noLabelWithoutControl: the control is its child
    <label className="col-6 col-md-3">
      <span className="small text-body-secondary">{label}</span>
      {children}
    </label>
  );
}

/**
 * `truncated` means that more logs matched than were returned, so the status line then asks for
 * narrower filters. The `status` role lets screen readers announce the new count after a refresh.
 */
function LogList({ logs, truncated, queriedAt }: RemoteLogs) {
  const which = truncated
    ? 'newest matching logs; narrow the filters to see a different slice'
    : 'matching logs';
  return (
    <div className="small mb-3">
      <div className="text-body-secondary mb-2" role="status">
        Showing {logs.length} {which}; queried {formatTime(queriedAt)}.
      </div>
      {logs.length === 0 ? (
        <Muted>No matching remote logs.</Muted>
      ) : (
        <ul
          className="orvel-remote-logs list-unstyled border rounded mb-0"
          // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard must be able to scroll it
          tabIndex={0}
          aria-label="Remote logs"
        >
          {logs.map((log) => (
            <LogRow key={log.logId} {...log} />
          ))}
        </ul>
      )}
    </div>
  );
}

/**
 * The row shows a shortened message. The foldable details exist only if there is a context or a
 * stack trace, and since `JSON.stringify` skips undefined properties, one that is undefined leaves
 * no entry.
 */
function LogRow({ timestamp, level, process, source, message, context, stackTrace }: ConsoleLog) {
  return (
    <li className="p-2">
      <div className="d-flex flex-wrap align-items-center column-gap-2">
        <Id id={new Date(timestamp).toLocaleTimeString()} />
        <Badge tone={level === 'error' ? 'danger' : 'secondary'}>{level}</Badge>
        <Badge>{process}</Badge>
        {source && <Muted>{source}</Muted>}
      </div>
      <div>{abridged(message)}</div>
      {(context || stackTrace) && (
        <details>
          <summary>Details</summary>
          <Preview text={JSON.stringify({ context, stackTrace }, null, 2)} />
        </details>
      )}
    </li>
  );
}
