/*
 * Hands each change of a stored variable's row to the watchers of its data context and name. The
 * first watch for a user context creates its map of places and the one data-changed subscription
 * that feeds it; later watches only add to the map. Stopping a watch takes the watcher out of the
 * map, while the subscription stays.
 */
import type { DataContext } from '../../context/data-context';
import type { UserContext } from '../../context/user-context';
import type { DataChangedEvent } from '../../orm/types';
import { type PersistentVarRow, PersistentVars } from './persistent-vars-table';

export type RowWatcher = (event: DataChangedEvent<PersistentVarRow>) => void;
type WatchersByPlace = Map<string, Set<RowWatcher>>;

const watchersByUserContext = new WeakMap<UserContext, WatchersByPlace>();

/** Reports changes of these rows until the answered function is called. All variables share one subscription. */
export function watchVariableRow(
  store: DataContext,
  names: readonly string[],
  watcher: RowWatcher,
): () => void {
  const watchersByPlace = watchersOf(store.userContext);
  const places = names.map((name) => placeOf(store.dataContextId, name));
  for (const place of places) {
    watchersByPlace.set(place, (watchersByPlace.get(place) ?? new Set()).add(watcher));
  }
  return () => {
    for (const place of places) {
      const watchers = watchersByPlace.get(place);
      if (watchers?.delete(watcher) && watchers.size === 0) watchersByPlace.delete(place);
    }
  };
}

function watchersOf(userContext: UserContext): WatchersByPlace {
  const known = watchersByUserContext.get(userContext);
  if (known) return known;
  const watchersByPlace: WatchersByPlace = new Map();
  watchersByUserContext.set(userContext, watchersByPlace);
  userContext.subscribeToDataChangedAcrossAllGroups<PersistentVarRow>(
    PersistentVars.metaData.name,
    ({ dataContextId, data }) => {
      const watchers = watchersByPlace.get(placeOf(dataContextId, data.dataObject.name));
      // Goes over a copy, because a watcher may start or stop watches while it runs. One added
      // meanwhile waits for the next event, where the live set would still reach it in this pass.
      for (const watcher of [...(watchers ?? [])]) watcher(data);
    },
  );
  return watchersByPlace;
}

function placeOf(dataContextId: string, name: string): string {
  return `${dataContextId}:${name}`;
}
