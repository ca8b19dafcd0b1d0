import type { DataExplorerApi } from '../../../shared/data-explorer';

export const API_MISSING = 'Data Explorer API not available';

/** The desktop's bridge to the store. Absent in a plain browser. */
export function getDataExplorerApi(): DataExplorerApi | undefined {
  return Reflect.get(window, 'desktopAPI')?.dataExplorer;
}
