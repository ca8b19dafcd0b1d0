import type { DataExplorerApi } from '../../../shared/data-explorer';

export const API_MISSING = 'Data Explorer API not available';

/** Nothing in a page without the desktop's bridge. */
export function getDataExplorerApi(): DataExplorerApi | undefined {
  return Reflect.get(window, 'desktopAPI')?.dataExplorer;
}
