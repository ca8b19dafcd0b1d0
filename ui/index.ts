// What packages' screens find as `OrvelUI`. Everything else here is the window's own.

export { useObservable, useObservableState } from './base/hooks/use-observable';
export { useOnScreen } from './base/hooks/use-on-screen';
export { usePromise } from './base/hooks/use-promise';
export { useRows } from './base/hooks/use-rows';
export { useSubscription } from './base/hooks/use-subscription';
export { useTool } from './base/hooks/use-tool';
export { isDesktop } from './base/window-size';
export { openLink } from './clients/host-shell';
export { notificationHostControls } from './clients/notifications';
export { useFileUrl } from './clients/use-file-url';
export { Autocomplete, DataGrid, type GridColumn } from './components/grid/index';
export { LayoutPicker } from './components/layout-picker';
export { InverseLazyList } from './components/lists/inverse-lazy-list';
export { SortableList } from './components/lists/sortable-list';
export {
  ANDROID_LOCAL_NETWORK_HELP,
  CHROME_LOCAL_NETWORK_HELP,
  connectOnLocalNetwork,
  localNetworkAccess,
  localNetworkAndroidNoticeDismissed,
  localNetworkOfferDismissed,
  setLocalNetworkConnectHandler,
  shouldOfferLocalNetwork,
} from './components/local-network/local-network';
export {
  LocalNetworkHomeCards,
  LocalNetworkRow,
} from './components/local-network/local-network-cards';
export { ResponsiveSectionNav } from './components/responsive-section-nav';
export { ScreenTabBody, Tabs } from './components/tabs';
export { Typeahead } from './components/typeahead/typeahead';
export { MarkdownEditor, MarkdownEditorInline } from './editor/markdown-editor';
export { MarkdownWithMentions, mentionUrlTransform } from './mentions/markdown-with-mentions';
export { MentionChip, MentionGroupContext } from './mentions/mention-chip';
export { openMention } from './mentions/open-mention';
export { useMentionPlace } from './mentions/use-mention-place';
export { mainContentPath } from './navigation/main-content-path';
export { goToTabPath } from './navigation/navigate';
export type { IOrvelUIRoute } from './navigation/routes/match-route';
export type { IOrvelUI } from './navigation/routes/registry';
export { closeCurrentTab, updateActiveTabTitle } from './navigation/tabs/tab-actions';
export { activeTabId, activeTabs } from './navigation/tabs/tab-state';
export { getConsoleTheme } from './shell/layouts/console-theme';
export { OperatorConsolePanel } from './shell/layouts/operator-console-panel';
export { getRootLayout, getRootLayouts } from './shell/layouts/root-layouts';
export { RootLayoutHost, RootLayoutHost as TabsLayoutApp } from './shell/root-layout-host';
export { TabContent, TabErrorBoundary } from './shell/tabs/tab-content';
export { TabsLayoutInternal } from './shell/tabs/tabs-layout';
export {
  globalOverlays,
  registerGlobalOverlay,
  unregisterGlobalOverlay,
} from './shell-state/global-overlays';
export {
  DEFAULT_ROOT_LAYOUT_ID,
  selectedRootLayoutId,
  setRootLayout,
} from './shell-state/layout-choice';
export {
  closeConsole,
  DEFAULT_CONSOLE_PANEL_STATE,
  initializeOperatorConsole,
  openConsole,
  operatorConsolePanel,
  setConsoleDock,
  setConsoleMaximized,
  setConsoleSize,
  toggleConsole,
} from './shell-state/operator-console';
