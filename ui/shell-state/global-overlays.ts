import type { ComponentType } from 'react';
import { observable } from '../../sdk/events/observable';

export interface GlobalOverlay {
  id: string;
  Component: ComponentType;
}

/** The components that are drawn above every layout, in this order. */
export const globalOverlays = observable<GlobalOverlay[]>([]);

/**
 * Shows a component above whatever else the window shows, in place of one with the same id.
 *
 * @example
 * registerGlobalOverlay('my-package:timer', RunningTimer);
 */
export function registerGlobalOverlay(id: string, Component: ComponentType): void {
  globalOverlays([...overlaysOtherThan(id), { id, Component }]);
}

export function unregisterGlobalOverlay(id: string): void {
  const others = overlaysOtherThan(id);
  if (others.length < globalOverlays().length) globalOverlays(others);
}

function overlaysOtherThan(id: string): GlobalOverlay[] {
  return globalOverlays().filter((overlay) => overlay.id !== id);
}
