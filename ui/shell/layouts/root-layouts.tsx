/*
 * Joins the layout choices of the shell state to the components that draw them, and renders the
 * chosen one. The choices live apart from the components, and the id links the two.
 */
import type { ComponentType } from 'react';
import { useObservable } from '../../base/hooks/use-observable';
import {
  DEFAULT_ROOT_LAYOUT_ID,
  LAYOUT_CHOICES,
  selectedRootLayoutId,
} from '../../shell-state/layout-choice';
import { TabsLayoutInternal } from '../tabs/tabs-layout';
import { FullScreenLayout } from './full-screen-layout';
import { TabsWithConsoleLayout } from './tabs-with-console-layout';

/** The frame of the whole window. */
export interface RootLayout {
  id: string;
  name: string;
  description: string;
  iconClassName: string;
  Component: ComponentType;
}

/**
 * A choice whose id has no key here has no component to draw.
 */
const COMPONENTS_BY_ID = {
  tabs: TabsLayoutInternal,
  'tabs-with-console': TabsWithConsoleLayout,
  fullscreen: FullScreenLayout,
};

const ROOT_LAYOUTS = LAYOUT_CHOICES.map((choice) => ({
  ...choice,
  Component: COMPONENTS_BY_ID[choice.id],
}));

export function getRootLayouts(): readonly RootLayout[] {
  return ROOT_LAYOUTS;
}

export function getRootLayout(id: string): RootLayout | undefined {
  return ROOT_LAYOUTS.find((layout) => layout.id === id);
}

export function ChosenLayout() {
  const [id] = useObservable(selectedRootLayoutId);
  // An id that matches no layout, such as an outdated one, falls back to the default layout
  // instead of leaving the window empty.
  const Layout = getRootLayout(id)?.Component ?? COMPONENTS_BY_ID[DEFAULT_ROOT_LAYOUT_ID];
  return <Layout />;
}
