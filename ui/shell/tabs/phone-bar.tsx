/*
 * Draws the header of a narrow window: the group switcher, the shown tab's title, and a button
 * whose menu takes the place of the strip of tabs. `TabsMenu` holds whether that menu is open and
 * reads the notification summary for both its button and the content. `MenuContent` is mounted
 * only while the menu is open, so its own view state starts afresh each time. Choosing a tab
 * writes `activeTabId`, and the new choice comes back down through the props.
 */
import { useState } from 'react';
import type { NotificationSummary } from '../../../sdk/contracts/system/notifications-shape';
import { countOf } from '../../../sdk/util/text';
import { APP_SHELL_HEIGHT } from '../../base/app-shell-height';
import { useDropdown } from '../../base/hooks/use-dropdown';
import {
  hasNotificationBadge,
  notificationBadgeLabel,
  useNotificationSummary,
} from '../../clients/notifications';
import { Icon } from '../../components/icon';
import { isLauncher, launcherApp, type Tab } from '../../navigation/tabs/tab';
import { activeTabId } from '../../navigation/tabs/tab-state';
import { bellIconOf, NotificationBadge } from '../../screens/notifications/notification-badge';
import { NotificationsPanel } from '../../screens/notifications/notifications-panel';
import { openCommandPalette } from '../../shell-state/commands';
import { GroupSwitcher } from '../groups/group-switcher';
import { TabsStripIndicators } from '../network/network-status-indicator';
import { MenuItem, StripMenu } from '../strip-menu';
import { CloseTabButton, ShownTitle, TabLabel } from './tab-parts';
import type { OpenTabs } from './use-tabs';

/**
 * The width is 24rem, or the window's width less 1rem where that is smaller: at 16px per rem, a
 * 320px window gives min(384, 304) = 304px.
 */
const MENU_STYLE = {
  right: '0.25rem',
  width: 'min(24rem, 100vw - 1rem)',
  maxHeight: `calc(${APP_SHELL_HEIGHT} - 60px)`,
};

export function PhoneBar({ tabs, shown }: OpenTabs) {
  return (
    <header className="orvel-tab-strip">
      <div className="orvel-strip-side">
        <GroupSwitcher isMobile />
      </div>
      <ShownTitle tab={shown} />
      <div className="orvel-strip-side justify-content-end">
        <TabsStripIndicators compact notifications={false} />
        <TabsMenu tabs={tabs} shown={shown} />
      </div>
    </header>
  );
}

function TabsMenu({ tabs, shown }: OpenTabs) {
  const { isOpen, close, rootProps, toggleProps } = useDropdown();
  const summary = useNotificationSummary();
  // The launcher is left out: with it and two apps open, the count is 2.
  const count = tabs.filter((tab) => !isLauncher(tab)).length;
  // Parts that don't apply are `false` and are filtered out before joining, so with no tabs and no
  // badge the label is just "Menu".
  const labels = [
    'Menu',
    count > 0 && countOf(count, 'tab'),
    hasNotificationBadge(summary) && notificationBadgeLabel(summary),
  ];

  // `count > 0 && count` yields `false` for no tabs, which React leaves blank; a bare `count &&`
  // would print a 0.
  return (
    <div className="orvel-strip-anchor" {...rootProps}>
      <button
        type="button"
        className="orvel-strip-button"
        aria-label={labels.filter(Boolean).join(', ')}
        {...toggleProps}
      >
        <span className="position-relative lh-1">
          <Icon name="bi-list" className="fs-5 text-body-secondary" />
          <NotificationBadge summary={summary} />
        </span>
        {count > 0 && count}
      </button>
      {isOpen && (
        <StripMenu style={MENU_STYLE} onClose={close}>
          <MenuContent tabs={tabs} shown={shown} summary={summary} close={close} />
        </StripMenu>
      )}
    </div>
  );
}

interface MenuContentProps extends OpenTabs {
  summary: NotificationSummary;
  close(): void;
}

/** The content of the open menu: the tabs, or the notifications. Each opening begins with the tabs. */
function MenuContent({ tabs, shown, summary, close }: MenuContentProps) {
  // 'back' draws the same menu as 'menu', but records that the user came from the notifications.
  // The bell button is mounted anew then, and takes the focus; on a first opening it does not.
  const [view, setView] = useState<'menu' | 'notifications' | 'back'>('menu');
  if (view === 'notifications') {
    return <NotificationsPanel fillHeight onClose={close} onBack={() => setView('back')} />;
  }
  // `filter` makes a new array, so reversing it in place leaves the caller's `tabs` in order. A
  // launcher followed by A and B gives B, A.
  const newestFirst = tabs.filter((tab) => !isLauncher(tab)).reverse();
  const notificationsLabel = notificationBadgeLabel(summary);

  function search(): void {
    close();
    openCommandPalette();
  }

  // Compares ids, not objects, because the launcher's row is drawn from `launcherApp`, while
  // `shown` may be another object from the list.
  const itemOf = (tab: Tab) => (
    <MenuItem
      isActive={tab.tabId === shown.tabId}
      onClick={() => {
        activeTabId(tab.tabId);
        close();
      }}
    >
      <TabLabel tab={tab} />
    </MenuItem>
  );

  // Closing a tab from its row does not call `close`, unlike choosing one, so several tabs can be
  // closed in turn.
  return (
    <>
      <div className="orvel-menu-row">
        {itemOf(launcherApp)}
        <button
          type="button"
          className="orvel-tab-close fs-6"
          title="Search"
          aria-label="Search"
          onClick={search}
        >
          <Icon name="bi-search" />
        </button>
        <button
          type="button"
          className="orvel-tab-close fs-6 position-relative"
          title={notificationsLabel}
          aria-label={notificationsLabel}
          // biome-ignore lint/a11y/noAutofocus: the focus comes back from the panel that this opened
          autoFocus={view === 'back'}
          onClick={() => setView('notifications')}
        >
          <Icon name={bellIconOf(summary)} />
          <NotificationBadge summary={summary} />
        </button>
      </div>
      {newestFirst.length > 0 && <hr className="dropdown-divider" />}
      {newestFirst.map((tab) => (
        <div key={tab.tabId} className="orvel-menu-row">
          {itemOf(tab)}
          <CloseTabButton tab={tab} />
        </div>
      ))}
    </>
  );
}
