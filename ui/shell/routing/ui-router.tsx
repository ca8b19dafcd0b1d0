// Packages call these two as plain functions, so they use no hooks.
import type { ReactNode } from 'react';
import { mainContentPath } from '../../navigation/main-content-path';
import type { UIRouteRequest } from '../../navigation/routes/match-route';
import { findRoute } from '../../navigation/routes/registry';
import { UIHost, type UIHostProps } from './ui-host';

/** The view of the first route that matches; nothing when none does. */
export function UIRouter(request: UIRouteRequest): ReactNode {
  const { props, uiCategory } = request;
  const route = findRoute({ ...request, path: request.path || mainContentPath() }, props);
  if (!route) return null;
  return UILoader({ orvelUIId: route.orvelUIId, props, screen: uiCategory === 'screen' });
}

/** The view with that id, whose package's bundle is loaded if need be. */
export function UILoader({ orvelUIId, props, screen }: UIHostProps): ReactNode {
  return <UIHost key={orvelUIId} orvelUIId={orvelUIId} props={props} screen={screen} />;
}
