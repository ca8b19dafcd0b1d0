/*
 * Describes the built-in screens as navigation entries and gathers them into one package, so that
 * code that looks up routes or lists apps can treat them like the apps of a stored package. The
 * entries are made once, as the module loads, and the same objects serve as the list and as the
 * package's `appNavs`. `findRouteOwner` puts this package first, so a built-in app wins its first
 * path segment over another package's app.
 */
import type { Package } from '../../../sdk/data/packages/packages';
import type { AppNav } from '../../../sdk/system/app-nav';

/** A package with the apps of the version that runs. */
export type AppPackage = Package & { appNavs?: AppNav[] };

/**
 * `showUnowned` in navigate.ts compares a tab's package with this id, to reuse only a built-in
 * app's tab for a route of no app.
 */
export const SYSTEM_APPS_PACKAGE_ID = 'system-apps';

export const searchApp = app('Search', 'search', 'bi-search', 'Search');
export const networkViewerApp = app(
  'Network Viewer',
  'network-viewer',
  'bi-diagram-3-fill',
  'Network',
);
export const consoleLogsApp = app('Console Logs', 'console-logs', 'bi-terminal');
export const dataExplorerApp = app('Data Explorer', 'data-explorer', 'bi-database', 'Data');
/**
 * Routes are matched by path before name, so `peer-types/1` belongs to this app.
 */
export const typesApp = app('Types', 'peer-types', 'bi-code-square');
export const variablesApp = app('Variables', 'variables', 'bi-braces');
export const toolsApp = app('Tools', 'tools', 'bi-tools');
export const packagesApp = app('Packages', 'packages', 'bi-box-fill');
export const identityApp = app('Identity', 'identity', 'bi-person-badge', 'Identity');
export const notificationsApp = app('Notifications', 'notifications', 'bi-bell-fill');
export const settingsApp = app('Settings', 'settings', 'bi-gear-fill');
export const mobileSettingsApp = app('Mobile Settings', 'mobile-settings', 'bi-phone-fill');

export const systemApps: AppNav[] = [
  searchApp,
  networkViewerApp,
  consoleLogsApp,
  dataExplorerApp,
  typesApp,
  variablesApp,
  toolsApp,
  packagesApp,
  identityApp,
  notificationsApp,
  settingsApp,
  // The property is set by a phone's shell.
  ...('__NATIVE_THEME' in globalThis ? [mobileSettingsApp] : []),
];

/** Presents the window's own screens as the apps of a package. It is never stored. */
export const systemPackage: AppPackage = {
  packageId: SYSTEM_APPS_PACKAGE_ID,
  name: 'System Apps',
  description: 'Core system functionality and management tools',
  appNavs: systemApps,
  createdBy: 'system',
  disabled: false,
  publishPublicKey: '',
  signature: '',
};

function app(
  name: string,
  navigationPath: string,
  iconClassName: string,
  displayName?: string,
): AppNav {
  // The key is left out when there is no display name, and a new tab is then titled by `name`.
  return { name, navigationPath, iconClassName, ...(displayName && { displayName }) };
}
