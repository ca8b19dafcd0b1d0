/*
 * Draws the parts of a tab that the strip and the phone bar are built from; they keep no state and
 * act only through `closeTab`.
 */
import { glyphOf, Icon } from '../../components/icon';
import { isLauncher, launcherApp, type Tab } from '../../navigation/tabs/tab';
import { closeTab } from '../../navigation/tabs/tab-actions';

export function TabLabel({ tab }: { tab: Tab }) {
  return (
    <>
      <Icon name={glyphOf(tab.iconClassName)} />
      <span className="text-truncate">{tab.title}</span>
    </>
  );
}

/** Names the one screen on show, where there is no strip of tabs to do so. */
export function ShownTitle({ tab }: { tab: Tab }) {
  // The launcher gets the plain title of `launcherApp`, without an icon.
  return (
    <h1 className="orvel-strip-title">
      {isLauncher(tab) ? launcherApp.title : <TabLabel tab={tab} />}
    </h1>
  );
}

/**
 * Makes no check for the launcher; callers leave the button out there.
 */
export function CloseTabButton({ tab }: { tab: Tab }) {
  return (
    <button
      type="button"
      className="orvel-tab-close"
      aria-label={`Close ${tab.title}`}
      onClick={() => closeTab(tab.tabId)}
    >
      <Icon name="bi-x" />
    </button>
  );
}
