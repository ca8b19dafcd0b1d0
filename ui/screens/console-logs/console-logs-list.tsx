/*
 * Holds the state of the log screen: the chosen level, process and search text, which the filter
 * bar edits and the feed turns into rows. The scroll area is shared by two parts, since the panel
 * receives the ref and the follow hook scrolls through it. The footer shows the count of matching
 * logs and offers to clear them all.
 */
import { useRef, useState } from 'react';
import { countOf } from '../../../sdk/util/text';
import { colorMode } from '../../base/color-mode';
import { useObservable } from '../../base/hooks/use-observable';
import { ask } from '../../base/message-boxes';
import { ActionButton } from '../../components/action-button';
import { useFollowNewest } from './follow-newest';
import { LogFilters } from './log-filters';
import { LogPanel } from './log-panel';
import { ALL } from './log-query';
import { SURFACES_BY_MODE } from './log-surfaces';
import { useLogFeed } from './use-log-feed';

const FOOTER_HEIGHT_PX = 50;

/** What every process of the application has written to its console. */
export function ConsoleLogsList() {
  const [mode] = useObservable(colorMode);
  const [level, setLevel] = useState(ALL);
  const [process, setProcess] = useState(ALL);
  const [searchText, setSearchText] = useState('');
  const scrollArea = useRef<HTMLDivElement>(null);
  // Must come before the feed, which takes this callback as its second argument.
  const followNewest = useFollowNewest(scrollArea);
  // `total` and `clearAll` serve the footer. Everything else that the feed returns is spread onto
  // the panel, so a new member of the feed becomes a prop there.
  const { total, clearAll, ...feed } = useLogFeed({ level, process, searchText }, followNewest);

  async function askToClear(): Promise<void> {
    // Declining the question leaves the logs untouched.
    if (await ask('Are you sure you want to clear all console logs?')) await clearAll();
  }

  return (
    <div className="d-flex flex-column h-100 border rounded-3 overflow-hidden">
      <LogFilters
        levelFilter={level}
        setLevelFilter={setLevel}
        processFilter={process}
        setProcessFilter={setProcess}
        searchText={searchText}
        setSearchText={setSearchText}
      />
      <LogPanel {...feed} colorMode={mode} scrollArea={scrollArea} />
      <footer
        className="d-flex flex-shrink-0 align-items-center px-3 border-top"
        style={{ height: FOOTER_HEIGHT_PX, background: SURFACES_BY_MODE[mode].bar }}
      >
        {total > 0 && (
          <span className="small text-body-secondary">
            <i className="bi bi-list-ul me-2" aria-hidden />
            {countOf(total, 'log')}
          </span>
        )}
        <ActionButton
          label="Clear All"
          icon="bi-trash"
          look="btn-outline-danger ms-auto"
          onClick={askToClear}
        />
      </footer>
    </div>
  );
}
