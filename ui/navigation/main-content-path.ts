import { computed } from '../../sdk/events/observable';
import { navigateTo } from './navigate';
import { joinRoute, splitRoute } from './routes/parse-route';
import { currentRoute } from './tabs/tab-state';

/**
 * The window's route. Writing it navigates, and it then reads as that navigation has settled.
 *
 * @example
 * mainContentPath('contacts');
 * mainContentPath(); // 'identity/people'
 */
export const mainContentPath = computed({
  read: () => currentRoute(),
  write(route) {
    if (route !== currentRoute()) navigateTo(route);
  },
});

/** Reads a parameter of the window's route. Given a value it sets it; null and '' remove it. */
export function queryParam(name: string, value?: string | null): string | undefined {
  const [path, query] = splitRoute(mainContentPath());
  const valuesByName = new Map(new URLSearchParams(query));
  if (value === undefined || valuesByName.get(name) === value) return valuesByName.get(name);

  if (value) valuesByName.set(name, value);
  else valuesByName.delete(name);
  mainContentPath(joinRoute(path, new URLSearchParams([...valuesByName])));
  return queryParam(name);
}
