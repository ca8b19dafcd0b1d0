/*
 * Lays out the window's tabs: a strip or a phone bar by width, then a pane for each tab. Switching
 * tabs only changes which pane is active, so the others stay mounted.
 */
import { APP_SHELL_HEIGHT } from '../../base/app-shell-height';
import { useObservable } from '../../base/hooks/use-observable';
import { isDesktop } from '../../base/window-size';
import { PhoneBar } from './phone-bar';
import { RemovedAppNotice } from './removed-app-notice';
import { TabPane } from './tab-content';
import { TabStrip } from './tab-strip';
import { useTabs } from './use-tabs';

/** The open tabs above their contents; in a narrow window, a bar whose menu lists them. */
export function TabsLayoutInternal({ fillContainer }: { fillContainer?: boolean }) {
  const [isWide] = useObservable(isDesktop);
  const { tabs, shown } = useTabs();
  // When `shown` is the fallback `launcherApp`, the list lacks it, so it is appended; otherwise no
  // pane would be active. Both checks compare objects, not ids.
  return (
    <div
      className="d-flex flex-column"
      style={{ height: fillContainer ? '100%' : APP_SHELL_HEIGHT }}
    >
      {isWide ? <TabStrip tabs={tabs} shown={shown} /> : <PhoneBar tabs={tabs} shown={shown} />}
      <RemovedAppNotice />
      <main className="orvel-fill">
        {(tabs.includes(shown) ? tabs : [...tabs, shown]).map((tab) => (
          <TabPane key={tab.tabId} tab={tab} isMobile={!isWide} isActive={tab === shown} />
        ))}
      </main>
    </div>
  );
}
