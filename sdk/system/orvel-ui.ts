import type { ReactNode } from 'react';
import { platform } from '../util/platform';

/** Names a screen by its id, or else by a route. */
export interface OrvelUIProps {
  orvelUIId?: string;
  path?: string;
  uiCategory?: string;
  uiSubcategory?: string;
  uiEditMode?: string;
  props?: Record<string, unknown>;
  /** Shown when none is found. */
  children?: ReactNode;
}

/** Lets a package's screen embed another, through the finders that the window publishes. */
export function OrvelUI(props: OrvelUIProps): ReactNode {
  if (!platform.window) throw new Error('OrvelUI can only be used in the browser');
  const findScreen: (props: OrvelUIProps) => ReactNode = Reflect.get(
    platform.window,
    props.orvelUIId ? 'UILoader' : 'UIRouter',
  );
  return findScreen(props) || props.children;
}
