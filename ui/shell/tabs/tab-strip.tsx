import { useEffect, useRef, type WheelEvent } from 'react';
import { classNames } from '../../base/class-names';
import { Icon } from '../../components/icon';
import { isLauncher, type Tab } from '../../navigation/tabs/tab';
import { activeTabId } from '../../navigation/tabs/tab-state';
import { openCommandPalette } from '../../shell-state/commands';
import { GroupSwitcher } from '../groups/group-switcher';
import { TabsStripIndicators } from '../network/network-status-indicator';
import { CloseTabButton, TabLabel } from './tab-parts';
import type { OpenTabs } from './use-tabs';

export function TabStrip({ tabs, shown }: OpenTabs) {
  return (
    <header className="orvel-tab-strip">
      <GroupSwitcher />
      <button
        type="button"
        className="orvel-strip-button me-1"
        title="Search everything (Cmd+K)"
        onClick={openCommandPalette}
      >
        <Icon name="bi-search" />
      </button>
      <nav className="orvel-tab-row" aria-label="Open tabs" onWheel={scrollSideways}>
        {tabs.map((tab) => (
          <StripTab key={tab.tabId} tab={tab} isActive={tab === shown} />
        ))}
      </nav>
      <TabsStripIndicators />
    </header>
  );
}

function StripTab({ tab, isActive }: { tab: Tab; isActive: boolean }) {
  const element = useRef<HTMLDivElement>(null);
  useEffect(() => {
    if (isActive) element.current?.scrollIntoView({ block: 'nearest', inline: 'nearest' });
  }, [isActive]);

  return (
    <div ref={element} className={classNames('orvel-tab', isActive && 'orvel-tab-active')}>
      <button
        type="button"
        className="orvel-tab-label"
        title={tab.title}
        aria-current={isActive && 'page'}
        onClick={() => activeTabId(tab.tabId)}
      >
        <TabLabel tab={tab} />
      </button>
      {!isLauncher(tab) && <CloseTabButton tab={tab} />}
    </div>
  );
}

/** The row has no scroll bar, and most mice have no sideways wheel. */
function scrollSideways({ currentTarget, deltaY }: WheelEvent): void {
  currentTarget.scrollLeft += deltaY;
}
