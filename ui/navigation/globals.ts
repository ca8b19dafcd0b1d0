// The few values that the whole window shares. This module is published as `window.globals`.
import { type Group, Groups } from '../../sdk/data/groups/groups';
import { getMe, type User } from '../../sdk/data/users/users';
import { observable } from '../../sdk/events/observable';
import { reloadPackageFolders } from './packages/reload-folders';
import { _mainContentPath } from './tabs/tab-state';

export { isDesktop, windowHeight, windowWidth } from '../base/window-size';
export { initializeHashNavigation } from './hash-navigation';
export { mainContentPath, queryParam } from './main-content-path';
export { packageReloaded } from './routes/registry';
export { _mainContentPath };

/** The signed-in user's row, as it was when the window started. */
export let me: User | undefined;
/** The `Groups` rows of the active store, as they were when the window started. */
export const groups = observable<Group[]>([]);

let hasStarted = false;

export async function loadGlobals(): Promise<true> {
  if (hasStarted) return true;
  hasStarted = true;
  await _mainContentPath.loadingPromise; // by then the user context has loaded too, which knows the active store
  me = await getMe();
  await reloadPackageFolders();
  groups(await Groups().list());
  return true;
}
