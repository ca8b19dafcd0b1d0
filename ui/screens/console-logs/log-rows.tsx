import type { ConsoleLog } from '../../../sdk/logging/console-logs-table';
import type { ColorMode } from '../../base/color-mode';
import { useGrowingItems } from '../../components/lists/growing-list';
import { type LogColumn, totalWidth } from './log-columns';
import { LogDisplay } from './log-display';
import { MobileLogCard } from './mobile-log-card';

export interface LogRowsProps {
  /** Newest first. */
  rows: readonly ConsoleLog[];
  /** The columns of the table. When absent, the rows are cards. */
  columns?: readonly LogColumn[];
  colorMode: ColorMode;
}

const DRAWN_PER_STEP = 50;

const TABLE_STYLE = {
  tableLayout: 'fixed',
  '--bs-table-bg': 'transparent',
  '--bs-table-color': 'var(--bs-body-color)',
  '--bs-table-border-color': 'rgba(var(--bs-body-color-rgb), 0.1)',
} as const;

/** The newest rows, and more of them as the user scrolls up: the screen may follow new ones for days. */
export function LogRows({ rows, columns, colorMode }: LogRowsProps) {
  const { shown, end } = useGrowingItems(rows, DRAWN_PER_STEP);
  const drawn = shown.toReversed();
  return (
    <div className="position-relative">
      <div className="position-absolute" style={{ top: 400 }}>
        {end}
      </div>
      {columns ? (
        <table
          className="table table-hover mb-0"
          style={{ ...TABLE_STYLE, width: totalWidth(columns) }}
        >
          <tbody>
            {drawn.map((log) => (
              <LogDisplay key={log.logId} log={log} columns={columns} />
            ))}
          </tbody>
        </table>
      ) : (
        drawn.map((log) => <MobileLogCard key={log.logId} log={log} colorMode={colorMode} />)
      )}
    </div>
  );
}
