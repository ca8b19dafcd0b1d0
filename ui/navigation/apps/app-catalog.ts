/*
 * Flattens the apps of packages into entries that hold what is needed to show, search and open
 * each one. `useAppCatalog` rebuilds the list when `allPackages` changes; `buildAppCatalog` does
 * the work through `catalogEntry`, which takes the route from `appPath`. The id
 * `SYSTEM_APPS_PACKAGE_ID` marks the built-in apps, which get routes without a package prefix and
 * 'system' as color and kind.
 */
import { useMemo } from 'react';
import { type AppColor, resolveAppColor } from '../../../sdk/system/app-colors';
import type { AppNav } from '../../../sdk/system/app-nav';
import { useObservable } from '../../base/hooks/use-observable';
import { allPackages } from './all-packages';
import { type AppPackage, SYSTEM_APPS_PACKAGE_ID, systemPackage } from './system-apps';

export const DEFAULT_APP_ICON = 'bi-box-seam';

export interface AppCatalogEntry {
  path: string;
  packageId: string;
  packageName: string;
  packageDescription?: string;
  navItem: AppNav;
  name: string;
  displayName: string;
  iconClassName: string;
  color: AppColor | 'system';
  kind: 'system' | 'package';
}

/** The apps of the packages, in their order, and then the built-in ones. */
export function buildAppCatalog(
  packages: readonly AppPackage[],
  system = systemPackage,
): AppCatalogEntry[] {
  // A package without a `disabled` flag counts as turned on, and one without `appNavs` adds
  // nothing.
  return [...packages, system]
    .filter(({ disabled }) => !disabled)
    .flatMap((owner) => (owner.appNavs ?? []).map((navItem) => catalogEntry(owner, navItem)));
}

export function useAppCatalog(): AppCatalogEntry[] {
  const [packages] = useObservable(allPackages);
  return useMemo(() => buildAppCatalog(packages), [packages]);
}

export function appPath(packageId: string, { name, navigationPath }: AppNav): string {
  if (packageId === SYSTEM_APPS_PACKAGE_ID) {
    // A given path is used as it stands; otherwise the name 'My App' gives 'my-app'.
    return navigationPath ?? name.replace(/\s/g, '-').toLowerCase();
  }
  // For the package 'crm', the name 'Q1 Report' gives `package-nav/crm/q1-report`. An empty
  // `navigationPath` falls back to the name.
  const path = `package-nav/${packageId}/${toPathWord(navigationPath || name)}`;
  return path.replace(/\/{2,}/g, '/');
}

/** A package's own name for an app, as it stands in the app's route. */
export function toPathWord(text: string): string {
  return text.replace(/[^a-zA-Z0-9]/g, '-').toLowerCase();
}

export function appMatchesQuery(entry: AppCatalogEntry, query: string): boolean {
  // An empty or blank query becomes '', which each entry's name contains, so the whole catalog
  // matches.
  const wanted = query.trim().toLowerCase();
  // Built-in apps are found by their own names only, not by those of the package that holds them.
  const ofPackage = entry.kind === 'package' ? [entry.packageName, entry.packageDescription] : [];
  return [entry.displayName, entry.name, ...ofPackage].some((text) =>
    text?.toLowerCase().includes(wanted),
  );
}

function catalogEntry(owner: AppPackage, navItem: AppNav): AppCatalogEntry {
  const { packageId } = owner;
  const isSystem = packageId === SYSTEM_APPS_PACKAGE_ID;
  return {
    path: appPath(packageId, navItem),
    packageId,
    packageName: owner.name,
    packageDescription: owner.description || undefined,
    navItem,
    name: navItem.name,
    displayName: navItem.displayName || navItem.name,
    iconClassName: navItem.iconClassName || DEFAULT_APP_ICON,
    color: isSystem ? 'system' : resolveAppColor(packageId, navItem),
    kind: isSystem ? 'system' : 'package',
  };
}
