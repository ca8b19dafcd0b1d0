import type { ReactNode } from 'react';
import { useObservable } from '../../base/hooks/use-observable';
import { mainContentPath } from '../../navigation/main-content-path';
import { canonicalizeRoute } from '../../navigation/routes/canonical-route';
import { parseRoute } from '../../navigation/routes/parse-route';
import { orvelUIRoutes } from '../../navigation/routes/registry';
import { DETAIL_SCREENS, FIXED_SCREENS } from '../screens';
import { FailureCard } from './error-cards';
import { MissingScreen } from './missing-screen';
import { UIRouter } from './ui-router';

/** The screen of a built-in app's route; without a path, of the window's route. */
export function Router({ path }: { path?: string }): ReactNode {
  useObservable(orvelUIRoutes);
  const route = canonicalizeRoute(useObservable(path ?? mainContentPath)[0]);
  try {
    return chooseScreen(route);
  } catch (error) {
    return <RouteError route={route} error={error} />;
  }
}

function chooseScreen(route: string): ReactNode {
  const path = parseRoute(route).pathname.toLowerCase();
  const FixedScreen = FIXED_SCREENS.get(path);
  if (FixedScreen) return <FixedScreen />;

  const [first = '', id] = path.split('/');
  const screen =
    UIRouter({ path, uiCategory: 'screen', props: {} }) || (id && DETAIL_SCREENS.get(first)?.(id));
  if (screen) return screen;
  // A link may lead to a screen that is below none of its package's apps.
  if (first === 'package-nav' && id) return <MissingScreen packageId={id} />;
  throw new Error(`Unrecognized route: ${route}`);
}

function RouteError({ route, error }: { route: string; error: unknown }) {
  return (
    <FailureCard heading="Error loading route">
      <pre>{`route: ${route}\n${error}`}</pre>
      {/* biome-ignore lint/a11y/useValidAnchor: the empty route is the launcher's */}
      <a href="#">Home</a>
    </FailureCard>
  );
}
