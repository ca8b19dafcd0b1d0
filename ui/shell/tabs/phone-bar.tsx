import { countOf } from '../../../sdk/util/text';
import { APP_SHELL_HEIGHT } from '../../base/app-shell-height';
import { useDropdown } from '../../base/hooks/use-dropdown';
import { Icon } from '../../components/icon';
import { isLauncher, launcherApp, type Tab } from '../../navigation/tabs/tab';
import { activeTabId } from '../../navigation/tabs/tab-state';
import { openCommandPalette } from '../../shell-state/commands';
import { GroupSwitcher } from '../groups/group-switcher';
import { TabsStripIndicators } from '../network/network-status-indicator';
import { MenuItem, StripMenu } from '../strip-menu';
import { CloseTabButton, ShownTitle, TabLabel } from './tab-parts';
import type { OpenTabs } from './use-tabs';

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
        <TabsStripIndicators compact />
        <TabsMenu tabs={tabs} shown={shown} />
      </div>
    </header>
  );
}

function TabsMenu({ tabs, shown }: OpenTabs) {
  const { isOpen, close, rootProps, toggleProps } = useDropdown();
  const newestFirst = tabs.filter((tab) => !isLauncher(tab)).reverse();
  const count = newestFirst.length;

  function search(): void {
    close();
    openCommandPalette();
  }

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

  return (
    <div className="orvel-strip-anchor" {...rootProps}>
      <button
        type="button"
        className="orvel-strip-button"
        aria-label={count > 0 ? `Menu, ${countOf(count, 'tab')}` : 'Menu'}
        {...toggleProps}
      >
        <Icon name="bi-list" className="fs-5" />
        {count > 0 && count}
      </button>
      {isOpen && (
        <StripMenu style={MENU_STYLE} onClose={close}>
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
          </div>
          {count > 0 && <hr className="dropdown-divider" />}
          {newestFirst.map((tab) => (
            <div key={tab.tabId} className="orvel-menu-row">
              {itemOf(tab)}
              <CloseTabButton tab={tab} />
            </div>
          ))}
        </StripMenu>
      )}
    </div>
  );
}
