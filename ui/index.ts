// What packages' screens find as `OrvelUI`. Everything else here is the window's own.

export * from './base/hooks/use-observable';
export * from './base/hooks/use-on-screen';
export * from './base/hooks/use-promise';
export * from './base/hooks/use-rows';
export * from './base/hooks/use-subscription';
export * from './base/hooks/use-tool';
export { isDesktop } from './base/window-size';
export { openLink } from './clients/host-shell';
export { Autocomplete, DataGrid } from './components/grid/index';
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
export type { IOrvelUIRoute } from './navigation/routes/match-route';
export type { IOrvelUI } from './navigation/routes/registry';
export { RootLayoutHost, RootLayoutHost as TabsLayoutApp } from './shell/root-layout-host';
