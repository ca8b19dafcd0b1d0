// The built-in screens, one line each.
import type { ComponentType, ReactNode } from 'react';
import type { InternalOrvelUI } from '../navigation/routes/registry';
import { ConsoleLogsList } from '../screens/console-logs/console-logs-list';
import { DefaultListScreen } from '../screens/default-list/default-list-screen';
import { MARKDOWN_FIELDS } from '../screens/fields/markdown-field';
import { IdentityScreen } from '../screens/identity/identity-screen';
import { NetworkViewerList } from '../screens/network/network-viewer-list';
import { NotificationsScreen } from '../screens/notifications/notifications-screen';
import { NOTIFICATIONS_PATH } from '../screens/notifications/open-notification';
import { PackageDetails } from '../screens/packages/details/package-details';
import { PackageList } from '../screens/packages/package-list';
import { PackageNewLocal } from '../screens/packages/package-new-local';
import { AppearanceSettings } from '../screens/settings/appearance-settings';

/** By whole path. These come before the registry, so no package can take their place. */
export const FIXED_SCREENS = new Map<string, ComponentType>([
  ['settings', AppearanceSettings],
  ['profile', AppearanceSettings],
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
        isMatch: (_props, { path = '' }) => /^identity($|[/?])/.test(path),
      },
    ],
  },
  screenAt('packages', PackageList, { orvelUIId: '00m5fre6r5m2p2wd1m4x6nx0b', priority: 1 }),
  screenAt(NOTIFICATIONS_PATH, NotificationsScreen),
  ...MARKDOWN_FIELDS,
  {
    orvelUIId: '00m5fql0x5v48vyrk5bllzdrr',
    component: DefaultListScreen,
    routes: [
      {
        uiCategory: 'screen',
        uiSubcategory: 'list',
        uiEditMode: 'view',
        isMatch: (_props, { path }) => !path?.includes('/'),
        priority: Number.MIN_SAFE_INTEGER,
      },
    ],
  },
];

/** By first segment, for a longer path that no route claims. Each is given the second segment. */
export const DETAIL_SCREENS = new Map<string, (id: string) => ReactNode>([
  [
    'packages',
    (id) => (id === 'newlocal' ? <PackageNewLocal /> : <PackageDetails packageId={id} />),
  ],
]);

function screenAt(
  path: string,
  component: ComponentType,
  { orvelUIId, priority }: { orvelUIId?: string; priority?: number } = {},
): InternalOrvelUI {
  return {
    orvelUIId,
    component,
    routes: [
      { uiCategory: 'screen', priority, isMatch: (_props, request) => request.path === path },
    ],
  };
}
