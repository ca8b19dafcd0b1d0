import type { AppNav } from '../../../sdk/system/app-nav';
import { parseRoute } from '../routes/parse-route';
import { allPackages } from './all-packages';
import { toPathWord } from './app-catalog';
import { type AppPackage, systemPackage } from './system-apps';

/** The app that a route belongs to, and so the tab in which it opens. */
export interface AppReference {
  navItem: AppNav;
  package: AppPackage;
}

export const launcherNavItem: AppNav = {
  name: 'Apps',
  navigationPath: '',
  iconClassName: 'bi-grid-3x3-gap',
};

/** `findRouteOwner`, with a warning when there is none. */
export function determineAppFromPath(route?: string): AppReference | undefined {
  const owner = findRouteOwner(route);
  if (!owner) console.warn(`No app found for path: ${parseRoute(route).pathname.toLowerCase()}`);
  return owner;
}

export function findRouteOwner(route?: string): AppReference | undefined {
  const [first, packageId, ...rest] = parseRoute(route).pathname.toLowerCase().split('/');
  if (!first) return { navItem: launcherNavItem, package: systemPackage };

  const apps = [systemPackage, ...allPackages()].flatMap((owner) =>
    (owner.appNavs ?? []).map((navItem) => ({ navItem, package: owner })),
  );
  const byFirstSegment = apps.find((app) => rootOf(app) === first);
  if (byFirstSegment || first !== 'package-nav') return byFirstSegment;

  // An app's own path may hold slashes, so any run of leading segments may be the one.
  const below = `${rest.join('/')}/`;
  return apps.find((app) => {
    const root = toPathWord(rootOf(app));
    const isAtRoot = below[root.length] === '/' && toPathWord(below.slice(0, root.length)) === root;
    return app.package.packageId === packageId && isAtRoot;
  });
}

/** The app's own part of its routes, in lower case. */
export function rootOf({ navItem }: AppReference): string {
  return (navItem.navigationPath || navItem.name).toLowerCase();
}

export function isSameApp(a: AppReference, b?: AppReference): boolean {
  return a.package.packageId === b?.package.packageId && rootOf(a) === rootOf(b);
}
