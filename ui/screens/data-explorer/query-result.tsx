// biome-ignore-all lint/suspicious/noArrayIndexKey: a result's rows and columns have only their places

import { countOf } from '../../../sdk/util/text';
import type { ExplorerQueryResult } from '../../../shared/data-explorer';
import { ActionButton } from '../../components/action-button';
import { Badge } from '../../components/badge';
import { useGrowingItems } from '../../components/lists/growing-list';
import { SCROLLABLE } from '../../components/scrollable';
import { StatusAlert } from '../../components/status-alert';
import { cellText } from './cell-text';

/** The rows that are drawn at once. A result may hold a million, which would freeze the window. */
const ROWS_PER_STEP = 100;

/**
 * Shows a finished query in one of two forms: a write gets a message with the number of rows it
 * changed, a read gets the table of its rows.
 */
export function QueryResult({ result, onClear }: { result: ExplorerQueryResult; onClear(): void }) {
  // A write that comes without a count is shown as having affected zero rows.
  const { isWriteOperation, changesCount = 0, rowCount } = result;
  const title = isWriteOperation ? 'Write Result' : 'Query Results';
  // For a read this is the count of the whole result, not of the rows drawn so far. For a write
  // the same text serves both the badge and the message.
  const count = isWriteOperation
    ? `${countOf(changesCount, 'row')} affected`
    : countOf(rowCount, 'row');
  return (
    <section className="card" aria-label={title}>
      <div className="card-header d-flex align-items-center gap-2">
        <h3 className="h6 mb-0">{title}</h3>
        <Badge>{count}</Badge>
        <ActionButton label="Clear" look="orvel-apps-ghost ms-auto" onClick={onClear} />
      </div>
      {isWriteOperation ? (
        <StatusAlert tone="success" className="m-3">
          Query executed successfully. {count}.
        </StatusAlert>
      ) : (
        <ResultTable {...result} />
      )}
    </section>
  );
}

/**
 * Names and values are matched by place alone: the first value of each row stands under the first
 * column name.
 */
function ResultTable({ columns, rows }: ExplorerQueryResult) {
  // Called before the return for an empty result, since React needs the same hooks in the same
  // order on every render. `shown` holds the rows to draw now, and `end` goes below the table.
  const { shown, end } = useGrowingItems(rows, ROWS_PER_STEP);
  if (rows.length === 0) {
    return (
      <p className="text-body-secondary m-3">Query executed successfully but returned no rows.</p>
    );
  }
  return (
    <>
      <div className="table-responsive" {...SCROLLABLE}>
        <table className="orvel-card-table table table-sm table-hover font-monospace small">
          <thead>
            <tr>
              {columns.map((name, column) => (
                <th key={column}>{name}</th>
              ))}
            </tr>
          </thead>
          <tbody>
            {shown.map((values, row) => (
              <tr key={row}>
                {values.map((value, column) => (
                  <Cell key={column} value={value} />
                ))}
              </tr>
            ))}
          </tbody>
        </table>
      </div>
      {end}
    </>
  );
}

function Cell({ value }: { value: unknown }) {
  // Null gets its own look to tell it from a text that reads "null", which goes through `cellText`
  // and is drawn upright.
  if (value === null) return <td className="fst-italic text-body-secondary">null</td>;
  return (
    <td>
      <div className="orvel-query-cell">{cellText(value)}</div>
    </td>
  );
}
