import { type RefObject, useEffect, useRef, type WheelEvent } from 'react';
import { classNames } from '../../base/class-names';
import { Icon } from '../../components/icon';
import { isLauncher, type Tab } from '../../navigation/tabs/tab';
import { activeTabId } from '../../navigation/tabs/tab-state';
import { PALETTE_SHORTCUT_TEXT } from '../../shell-state/command-keys';
import { openCommandPalette } from '../../shell-state/commands';
import { GroupSwitcher } from '../groups/group-switcher';
import { TabsStripIndicators } from '../network/network-status-indicator';
import { CloseTabButton, TabLabel } from './tab-parts';
import type { OpenTabs } from './use-tabs';

export function TabStrip({ tabs, shown }: OpenTabs) {
  const row = useShownTabInSight(`${tabs.map(({ tabId }) => tabId)} ${shown.tabId}`);
  const toStripTab = (tab: Tab) => <StripTab key={tab.tabId} tab={tab} isActive={tab === shown} />;
  return (
    <header className="orvel-tab-strip">
      <GroupSwitcher />
      <button
        type="button"
        className="orvel-strip-button me-1"
        title={`Search everything (${PALETTE_SHORTCUT_TEXT})`}
        onClick={openCommandPalette}
      >
        <Icon name="bi-search" />
      </button>
      {tabs.filter(isLauncher).map(toStripTab)}
      <nav ref={row} className="orvel-tab-row" aria-label="Open tabs" onWheel={scrollSideways}>
        {tabs.filter((tab) => !isLauncher(tab)).map(toStripTab)}
      </nav>
      <TabsStripIndicators />
    </header>
  );
}

/** Keeps the shown tab in sight: titles, icons and controls get their widths one after another. */
function useShownTabInSight(tabsKey: string): RefObject<HTMLElement | null> {
  const row = useRef<HTMLElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the key stands for the row's tabs
  useEffect(() => {
    if (!row.current) return;
    const { current } = row;
    const observer = new ResizeObserver(() => {
      const tab = current.querySelector('.orvel-tab-active')?.getBoundingClientRect();
      if (!tab) return;
      // Not by `scrollIntoView`, which also has the Tab key go on from here.
      const { left, right } = current.getBoundingClientRect();
      current.scrollLeft += Math.min(0, tab.left - left) + Math.max(0, tab.right - right);
    });
    for (const element of [current, ...current.children]) observer.observe(element);
    return () => observer.disconnect();
  }, [tabsKey]);
  return row;
}

function StripTab({ tab, isActive }: { tab: Tab; isActive: boolean }) {
  return (
    <div className={classNames('orvel-tab', isActive && 'orvel-tab-active')}>
      <button
        type="button"
        className="orvel-tab-label"
        title={tab.title}
        aria-current={isActive && 'page'}
        onMouseDown={(event) => {
          event.preventDefault(); // the focus belongs in the tab, not on its label
          if (!isActive && document.activeElement instanceof HTMLElement)
            document.activeElement.blur();
        }}
        onClick={() => activeTabId(tab.tabId)}
      >
        <TabLabel tab={tab} />
      </button>
      {!isLauncher(tab) && <CloseTabButton tab={tab} />}
    </div>
  );
}

/** Scrolls the row by an ordinary wheel: there is no scroll bar, and most mice have no sideways one. */
function scrollSideways({ currentTarget, deltaY }: WheelEvent): void {
  currentTarget.scrollLeft += deltaY;
}
