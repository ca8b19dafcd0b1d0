/*
 * Fills the window with a header and the one tab on show. The layout reads the shown tab from
 * `useTabs` and the window's width from `isDesktop`, and hands both on to the title, the group
 * switcher and the pane. While it is mounted it also keeps the tab state in single-tab mode, so
 * the header's Apps button only has to make the launcher the active tab.
 */
import { useEffect } from 'react';
import { APP_SHELL_HEIGHT } from '../../base/app-shell-height';
import { useObservable } from '../../base/hooks/use-observable';
import { isDesktop } from '../../base/window-size';
import { Icon } from '../../components/icon';
import { isLauncher, launcherApp } from '../../navigation/tabs/tab';
import { setSingleTabMode } from '../../navigation/tabs/tab-actions';
import { activeTabId } from '../../navigation/tabs/tab-state';
import { PALETTE_SHORTCUT_TEXT } from '../../shell-state/command-keys';
import { openCommandPalette } from '../../shell-state/commands';
import { GroupSwitcher } from '../groups/group-switcher';
import { NotificationBell } from '../notification-bell';
import { RemovedAppNotice } from '../tabs/removed-app-notice';
import { TabPane } from '../tabs/tab-content';
import { ShownTitle } from '../tabs/tab-parts';
import { useTabs } from '../tabs/use-tabs';

/** One screen at a time: an app that is opened takes the place of the one on show. */
export function FullScreenLayout() {
  const [isWide] = useObservable(isDesktop);
  const { shown } = useTabs();
  useEffect(() => {
    setSingleTabMode(true);
    // The cleanup matters when the person changes to another layout: without it the tabs would
    // stay in single-tab mode there.
    return () => setSingleTabMode(false);
  }, []);

  // The pane is keyed by the tab's id, so another tab mounts a new pane instead of reusing the old
  // one with its state. On a narrow window the search button loses its shortcut text but keeps its
  // hidden label.
  return (
    <div className="d-flex flex-column" style={{ height: APP_SHELL_HEIGHT }}>
      <header className="orvel-tab-strip">
        <div className="orvel-strip-side">
          <GroupSwitcher isMobile={!isWide} />
          <button
            type="button"
            className="orvel-strip-button"
            aria-current={isLauncher(shown) && 'page'}
            onClick={() => activeTabId(launcherApp.tabId)}
          >
            <Icon name={launcherApp.iconClassName} />
            Apps
          </button>
        </div>
        <ShownTitle tab={shown} />
        <div className="orvel-strip-side justify-content-end">
          <NotificationBell compact />
          <button
            type="button"
            className="orvel-strip-button"
            title={`Search and navigate (${PALETTE_SHORTCUT_TEXT})`}
            onClick={openCommandPalette}
          >
            <Icon name="bi-search" />
            <span className="visually-hidden">Search and navigate</span>
            {isWide && PALETTE_SHORTCUT_TEXT}
          </button>
        </div>
      </header>
      <RemovedAppNotice />
      <main className="orvel-fill">
        <TabPane key={shown.tabId} tab={shown} isMobile={!isWide} isActive />
      </main>
    </div>
  );
}
