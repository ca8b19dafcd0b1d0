// The built-in screens, one line each.
import type { ComponentType, ReactNode } from 'react';
import type { InternalOrvelUI } from '../navigation/routes/registry';
import { ConsoleLogsList } from '../screens/console-logs/console-logs-list';
import { DataExplorerList } from '../screens/data-explorer/data-explorer-list';
import { QueryExecutor } from '../screens/data-explorer/query-executor';
import { DefaultListScreen } from '../screens/default-list/default-list-screen';
import { MARKDOWN_FIELDS } from '../screens/fields/markdown-field';
import { IdentityScreen } from '../screens/identity/identity-screen';
import { NetworkViewerList } from '../screens/network/network-viewer-list';
import { NotificationsScreen } from '../screens/notifications/notifications-screen';
import { NOTIFICATIONS_PATH } from '../screens/notifications/open-notification';
import { PackageDetails } from '../screens/packages/details/package-details';
import { PackageList } from '../screens/packages/package-list';
import { PackageNewLocal } from '../screens/packages/package-new-local';
import { GlobalSearch } from '../screens/search/global-search';
import { SettingsPage } from '../screens/settings/settings-page';
import { ToolDetails } from '../screens/tools/tool-details';
import { ToolList } from '../screens/tools/tool-list';
import { PeerTypeDetails } from '../screens/value-types/peer-type-details';
import { PeerTypeLists } from '../screens/value-types/peer-type-lists';
import { VariableDetails } from '../screens/variables/variable-details';
import { VariableList } from '../screens/variables/variable-list';

/** Screens by their whole path, which no package can replace: they come before the registry. */
export const FIXED_SCREENS = new Map<string, ComponentType>([
  ['search', GlobalSearch],
  ['settings', SettingsPage],
  ['profile', SettingsPage],
]);

/** Registered as the window loads. A package's route with a higher priority wins over them. */
export const ROUTED_SCREENS: InternalOrvelUI[] = [
  screenAt('console-logs', ConsoleLogsList),
  screenAt('network-viewer', NetworkViewerList, {
    orvelUIId: 'network-viewer-list-ui',
    priority: 2,
  }),
  {
    orvelUIId: '00identity0screen00000001',
    component: IdentityScreen,
    routes: [
      {
        uiCategory: 'screen',
        priority: 3,
        // Takes `identity` itself and anything after a slash or question mark, such as
        // `identity/keys`, but not `identityx`. `screenAt` compares whole paths, so this screen
        // needs an entry of its own. A request without a path is treated as an empty one and does
        // not match.
        isMatch: (_props, { path = '' }) => /^identity($|[/?])/.test(path),
      },
    ],
  },
  screenAt('packages', PackageList, { orvelUIId: '00m5fre6r5m2p2wd1m4x6nx0b', priority: 1 }),
  screenAt(NOTIFICATIONS_PATH, NotificationsScreen),
  screenAt('data-explorer', DataExplorerList, { orvelUIId: 'data-explorer-list-ui', priority: 2 }),
  screenAt('data-explorer/query', QueryExecutor, {
    orvelUIId: 'data-explorer-query-ui',
    priority: 2,
  }),
  screenAt('peer-types', PeerTypeLists, { orvelUIId: '00m5fshz2g6ea23v8z6y0a1cj', priority: 2 }),
  screenAt('variables', VariableList, { orvelUIId: '00m5fshz2g6ea23v8z6y0a1ci', priority: 2 }),
  ...MARKDOWN_FIELDS,
  {
    orvelUIId: '00m5fql0x5v48vyrk5bllzdrr',
    component: DefaultListScreen,
    routes: [
      {
        uiCategory: 'screen',
        uiSubcategory: 'list',
        uiEditMode: 'view',
        // The last resort for a path of one segment, as for `orders`: with the lowest priority in
        // this list, it gives way to the other entries that match. A missing path matches too,
        // because the negated `undefined` is true. A path with a slash is refused, which leaves
        // `variables/x1` free to go on to the detail screens.
        isMatch: (_props, { path }) => !path?.includes('/'),
        priority: Number.MIN_SAFE_INTEGER,
      },
    ],
  },
];

/** Screens of single records, by the first segment of a path that no route claims. Each is given the second segment. */
export const DETAIL_SCREENS = new Map<string, (id: string) => ReactNode>([
  ['tools', (id) => (id === 'tests' ? <ToolList /> : <ToolDetails toolId={id} />)],
  ['variables', (id) => <VariableDetails persistentVarId={id} />],
  ['peer-types', (id) => <PeerTypeDetails peerTypeId={id} />],
  [
    'packages',
    (id) => (id === 'newlocal' ? <PackageNewLocal /> : <PackageDetails packageId={id} />),
  ],
]);

/**
 * Makes the registry entry for a screen that has exactly one path. The comparison is strict, with
 * no prefixes: `packages` opens the list, while `packages/abc` does not match here and is left to
 * `DETAIL_SCREENS`, which receives `abc`. The router lowers the case of a route's path before it
 * asks the registry, so a path given here has to be in lower case to be found that way.
 */
function screenAt(
  path: string,
  component: ComponentType,
  { orvelUIId, priority }: { orvelUIId?: string; priority?: number } = {},
): InternalOrvelUI {
  // An id or priority that the caller omits is passed on as undefined, as happens for
  // `console-logs`; nothing is filled in here.
  return {
    orvelUIId,
    component,
    routes: [
      { uiCategory: 'screen', priority, isMatch: (_props, request) => request.path === path },
    ],
  };
}
