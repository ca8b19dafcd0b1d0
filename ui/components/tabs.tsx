import { type KeyboardEvent, type ReactNode, useId, useState } from 'react';
import { classNames } from '../base/class-names';
import { splitRoute } from '../navigation/routes/parse-route';
import { useTabPath } from '../navigation/tabs/tab-context';

export interface ScreenTab {
  /** Shown in the strip. It also identifies the tab, without regard to letter case. */
  name: string;
  content: ReactNode;
  /** Shown first. */
  active?: boolean;
  /** Renders the content only once the tab is first shown. */
  lazy?: boolean;
  /** Renders the content anew each time that the tab is shown. */
  transient?: boolean;
}

export interface TabsProps {
  tabs: readonly ScreenTab[];
  /** Shows this tab whatever the user clicks. */
  activeTabName?: string;
  contentClassName?: string;
}

const STEPS_BY_KEY: Record<string, number> = { ArrowLeft: -1, ArrowRight: 1 };

/** The tab used last, on any screen: who reads one package's "Versions" wants the next one's too. */
let lastUsedTabName = '';

/**
 * Tabs inside a screen. Hidden ones stay mounted, so they keep their state.
 *
 * @example
 * <Tabs tabs={[{ name: 'Info', content: <Info /> }, { name: 'Log', content: <Log />, lazy: true }]} />
 */
export function Tabs({ tabs, activeTabName, contentClassName = 'mt-2' }: TabsProps) {
  const id = useId();
  const route = useTabPath();
  const [chosenName, setChosenName] = useState(() => {
    const routeTabName = new URLSearchParams(splitRoute(route)[1]).get('tab');
    const wanted = tabs.find((tab) => tab.active)?.name || routeTabName || lastUsedTabName;
    lastUsedTabName = (findTab(tabs, wanted) ?? tabs[0])?.name ?? '';
    return lastUsedTabName;
  });
  const shown = findTab(tabs, activeTabName) ?? findTab(tabs, chosenName) ?? tabs[0];

  function choose({ name }: ScreenTab): void {
    lastUsedTabName = name;
    setChosenName(name);
  }

  function moveByArrow(event: KeyboardEvent, index: number): void {
    const step = STEPS_BY_KEY[event.key];
    if (!step) return;
    event.preventDefault();
    const nextIndex = (index + step + tabs.length) % tabs.length;
    choose(tabs[nextIndex]!);
    document.getElementById(`${id}-tab-${nextIndex}`)?.focus();
  }

  return (
    <>
      <div className="nav nav-tabs" role="tablist">
        {tabs.map((tab, index) => (
          <button
            key={tab.name}
            id={`${id}-tab-${index}`}
            type="button"
            role="tab"
            className={classNames('nav-link', tab === shown && 'active')}
            aria-selected={tab === shown}
            aria-controls={`${id}-pane-${index}`}
            tabIndex={tab === shown ? 0 : -1}
            onClick={() => choose(tab)}
            onKeyDown={(event) => moveByArrow(event, index)}
          >
            {tab.name}
          </button>
        ))}
      </div>
      <div className={contentClassName}>
        {tabs.map((tab, index) => (
          <div
            key={tab.name}
            id={`${id}-pane-${index}`}
            role="tabpanel"
            aria-labelledby={`${id}-tab-${index}`}
            hidden={tab !== shown}
          >
            <PaneContent tab={tab} isShown={tab === shown} />
          </div>
        ))}
      </div>
    </>
  );
}

/** A pane for a tab's content that scrolls below the screen's heading and the tab strip. */
export function ScreenTabBody({ children }: { children?: ReactNode }) {
  return (
    <div
      style={{ maxHeight: 'calc(100dvh - var(--orvel-above-tab-body, 138px))', overflowY: 'auto' }}
    >
      {children}
    </div>
  );
}

function PaneContent({ tab, isShown }: { tab: ScreenTab; isShown: boolean }) {
  const [wasShown, setWasShown] = useState(isShown);
  if (isShown && !wasShown) setWasShown(true);
  const isNeeded = tab.transient ? isShown : wasShown || !tab.lazy;
  return isNeeded ? tab.content : null;
}

function findTab(tabs: readonly ScreenTab[], name?: string): ScreenTab | undefined {
  return tabs.find((tab) => tab.name.toLowerCase() === name?.toLowerCase());
}
