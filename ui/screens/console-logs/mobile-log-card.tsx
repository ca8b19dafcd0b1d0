/*
 * Draws one log row as a card: a line with the time, level, process and, if there is one, the
 * source, then the message. The time comes without its day.
 */
import { memo } from 'react';
import type { ConsoleLog } from '../../../sdk/logging/console-logs-table';
import type { ColorMode } from '../../base/color-mode';
import { LevelBadge, ProcessBadge } from './log-badges';
import { LogMessage } from './log-message';
import { SURFACES_BY_MODE } from './log-surfaces';
import { timestampToTime } from './log-time';

export interface MobileLogCardProps {
  log: ConsoleLog;
  colorMode: ColorMode;
}

/**
 * Because of memo, a card redraws only when it gets another log object or color mode; changing a
 * log in place would not show.
 */
export const MobileLogCard = memo(function MobileLogCard({ log, colorMode }: MobileLogCardProps) {
  return (
    <article
      className="px-3 py-2 border-bottom"
      style={{ background: SURFACES_BY_MODE[colorMode].panel }}
    >
      <div className="d-flex flex-wrap align-items-center gap-2 mb-1 small text-body-secondary">
        <span className="font-monospace">{timestampToTime(log.timestamp)}</span>
        <LevelBadge level={log.level} />
        <ProcessBadge process={log.process} isOnCard />
        {log.source && <span className="text-truncate">{log.source}</span>}
      </div>
      <LogMessage log={log} sectionMaxHeightPx={150} />
    </article>
  );
});
