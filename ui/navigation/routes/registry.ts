// Every screen, built in or from a package, is a view under an id, and a route that leads to it.
// The registry lives as long as the page. Only the views of a removed package are taken out.
import type { ComponentType } from 'react';
import { type ZodTypeAny, z } from 'zod';
import { observable } from '../../../sdk/events/observable';
import { newid } from '../../../sdk/util/ids';
import { type IOrvelUIRoute, isRouteMatch, type UIProps, type UIRouteRequest } from './match-route';

// biome-ignore lint/suspicious/noExplicitAny: a view's props are checked by its schema as it is shown
type View = ComponentType<any>;

export interface IOrvelUI {
  orvelUIId: string;
  content?: View;
  /** Must allow `__lastPackageReload`, which every view is given. `z.object({})` takes any props. */
  propsSchema: ZodTypeAny;
}

export interface InternalOrvelUI {
  orvelUIId?: string;
  component: View;
  propsSchema?: ZodTypeAny;
  routes?: Partial<IOrvelUIRoute>[];
}

/** Owns the built-in views. It is neither the provider of system contracts nor "system-apps". */
const BUILT_IN_UI_PACKAGE_ID = '000orvel0system000package';

/** Highest priority first; among equals, in the order of registration. */
export const orvelUIRoutes = observable<readonly IOrvelUIRoute[]>([]);
export const orvelUIsById = new Map<string, IOrvelUI>();

/** The time at which a package's views were last loaded again, which makes them all render. */
export const packageReloaded = observable(0);

export function registerOrvelUIRoute(route: IOrvelUIRoute): void {
  const others = orvelUIRoutes().filter(({ orvelUIId }) => orvelUIId !== route.orvelUIId);
  orvelUIRoutes([...others, route].sort((a, b) => (b.priority ?? 0) - (a.priority ?? 0)));
}

/** Removes the former routes of an updated package: they come first, and so would hide its new ones. */
export function dropOrvelUIRoutes(former: readonly IOrvelUIRoute[]): void {
  orvelUIRoutes(orvelUIRoutes().filter((route) => !former.includes(route)));
}

export function getOrvelUIRoutes(): IOrvelUIRoute[] {
  return [...orvelUIRoutes()];
}

export function registerInternalOrvelUI({
  orvelUIId = newid(),
  component,
  propsSchema,
  routes = [],
}: InternalOrvelUI): void {
  orvelUIsById.set(orvelUIId, {
    orvelUIId,
    content: component,
    propsSchema: propsSchema ?? z.object({}),
  });
  for (const route of routes) {
    registerOrvelUIRoute({ packageId: BUILT_IN_UI_PACKAGE_ID, orvelUIId, propsSchema, ...route });
  }
}

export function findRoute(
  request: UIRouteRequest,
  props: UIProps = {},
  routes = orvelUIRoutes(),
): IOrvelUIRoute | undefined {
  return routes.find((route) => {
    try {
      return isRouteMatch(route, request, props);
    } catch (error) {
      // A route without a path is tried for every screen, also for the one where its package could be removed.
      if (route.path) throw error;
      console.warn(`Skipping the failing route of ${route.orvelUIId}:`, error);
      return false;
    }
  });
}
