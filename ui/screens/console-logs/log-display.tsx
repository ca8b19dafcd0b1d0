/*
 * Draws one log as a table row, with badges for level and process and a separate component for the
 * message. The order of the cells is fixed here, and the columns supply only their widths. Because
 * of `memo`, a row is drawn again only when its log or the columns array is a different object, so
 * callers should keep both stable.
 */
import { memo } from 'react';
import type { ConsoleLog } from '../../../sdk/logging/console-logs-table';
import { LevelBadge, ProcessBadge } from './log-badges';
import type { LogColumn } from './log-columns';
import { LogMessage } from './log-message';
import { timestampToDayAndTime } from './log-time';

export interface LogDisplayProps {
  log: ConsoleLog;
  columns: readonly LogColumn[];
}

/** One row of the table. */
export const LogDisplay = memo(function LogDisplay({ log, columns }: LogDisplayProps) {
  // A key without a column gets the width "auto", so a row can be drawn with an empty list of
  // columns.
  const sized = (key: LogColumn['key']) => ({
    width: columns.find((column) => column.key === key)?.width ?? 'auto',
  });
  return (
    <tr>
      <td className="text-truncate text-body-secondary ps-3 pe-0" style={sized('timestamp')}>
        <span className="font-monospace" style={{ fontSize: '0.71875rem' }}>
          {timestampToDayAndTime(log.timestamp)}
        </span>
      </td>
      <td className="overflow-hidden pe-0" style={sized('level')}>
        <LevelBadge level={log.level} />
      </td>
      <td className="overflow-hidden" style={sized('process')}>
        <ProcessBadge process={log.process} />
      </td>
      <td className="text-truncate text-body-secondary" style={sized('source')} title={log.source}>
        {log.source || '-'}
      </td>
      <td style={sized('message')}>
        <LogMessage log={log} />
      </td>
    </tr>
  );
});
