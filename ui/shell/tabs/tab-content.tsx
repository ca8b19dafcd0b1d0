import { type FocusEvent, memo, type ReactNode, useLayoutEffect, useRef } from 'react';
import { classNames } from '../../base/class-names';
import { useObservable } from '../../base/hooks/use-observable';
import { ErrorBoundary } from '../../components/error-boundary';
import { SYSTEM_APPS_PACKAGE_ID } from '../../navigation/apps/system-apps';
import { isIdentityPath } from '../../navigation/routes/identity-routes';
import { orvelUIRoutes } from '../../navigation/routes/registry';
import { isLauncher, type Tab } from '../../navigation/tabs/tab';
import { TabIsActiveContext, TabPathContext } from '../../navigation/tabs/tab-context';
import { initializedTabs } from '../../navigation/tabs/tab-state';
import { AppsHome } from '../../screens/apps/apps-home';
import { FormerMemberNotice } from '../../screens/apps/former-member-notice';
import { FailureCard, RetryButton } from '../routing/error-cards';
import { MissingScreen } from '../routing/missing-screen';
import { Router } from '../routing/system-router';
import { UIRouter } from '../routing/ui-router';

export interface TabContentProps {
  tab: Tab;
  isMobile: boolean;
  isActive: boolean;
}

export interface TabErrorBoundaryProps {
  tabTitle: string;
  tabId: string;
  /** The tab's route. Another one clears the failure of the last. */
  path?: string;
  children?: ReactNode;
}

/** One tab's place in the shell. While it is hidden, its screen stays as it was. */
export function TabPane(props: TabContentProps) {
  const { tab, isActive } = props;
  const focusProps = useReturningFocus(isActive);
  return (
    <div className="orvel-tab-pane" hidden={!isActive} {...focusProps}>
      <TabErrorBoundary tabTitle={tab.title} tabId={tab.tabId} path={tab.path}>
        <TabContent {...props} />
      </TabErrorBoundary>
    </div>
  );
}

/** Gives a tab that is shown again the focus that it has lost, so that its user types on where they were. */
function useReturningFocus(isActive: boolean) {
  const pane = useRef<HTMLDivElement>(null);
  const lastFocused = useRef<HTMLElement>(null);
  useLayoutEffect(() => {
    const { activeElement, body } = document;
    const isElsewhere = activeElement !== body && activeElement?.checkVisibility();
    if (!isActive || isElsewhere) return;
    pane.current?.scrollIntoView({ block: 'nearest' }); // the Tab key goes on from here
    lastFocused.current?.focus({ preventScroll: true });
  }, [isActive]);
  return {
    ref: pane,
    onFocus({ target }: FocusEvent<HTMLElement>) {
      lastFocused.current = target;
    },
  };
}

/** The screen of a tab; nothing until that is first shown, so restored tabs cost nothing at the start. */
export function TabContent({ tab, isMobile, isActive }: TabContentProps) {
  if (isActive) initializedTabs.add(tab.tabId);
  if (!initializedTabs.has(tab.tabId)) return null;
  return (
    <TabIsActiveContext value={isActive}>
      <TabPathContext value={tab.path}>
        {isLauncher(tab) ? (
          <AppsHome isMobile={isMobile} />
        ) : (
          <AppScreen packageId={tab.packageId} path={tab.path} isMobile={isMobile} />
        )}
      </TabPathContext>
    </TabIsActiveContext>
  );
}

export function TabErrorBoundary({ tabTitle, tabId, path, children }: TabErrorBoundaryProps) {
  return (
    <ErrorBoundary
      key={tabId}
      logText={`TabErrorBoundary caught error in tab "${tabTitle}":`}
      resetKey={path}
      renderFailure={({ error, retry }) => (
        <FailureCard heading={`Something went wrong in "${tabTitle}"`}>
          <div className="font-monospace small">{error.message || 'Unknown error'}</div>
          <RetryButton label="Try Again" onClick={retry} />
        </FailureCard>
      )}
    >
      {children}
    </ErrorBoundary>
  );
}

const AppScreen = memo(function AppScreen({
  packageId,
  path,
  isMobile,
}: Pick<Tab, 'packageId' | 'path'> & { isMobile: boolean }) {
  // A package's routes may arrive after its tab has opened.
  useObservable(orvelUIRoutes);
  const isBuiltIn = packageId === SYSTEM_APPS_PACKAGE_ID;
  const scrollsItself = isBuiltIn && isIdentityPath(path);
  return (
    <div
      className={classNames(
        'h-100',
        scrollsItself ? 'overflow-hidden' : `overflow-auto ${isMobile ? 'p-2' : 'p-3'}`,
      )}
    >
      {isBuiltIn ? <Router path={path} /> : <PackageScreen packageId={packageId} path={path} />}
    </div>
  );
});

/** A package's screen, which stays open with what was typed there when the user is removed from the group. */
function PackageScreen({ packageId, path }: Pick<Tab, 'packageId' | 'path'>) {
  const screen = UIRouter({ path, uiCategory: 'screen', props: {} });
  if (!screen) return <MissingScreen packageId={packageId} />;
  return (
    <>
      <FormerMemberNotice />
      {screen}
    </>
  );
}
