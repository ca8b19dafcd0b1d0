/*
 * Divides the catalog into the sections of the home screen, leaving its arguments unchanged.
 */
import { type AppCatalogEntry, appMatchesQuery } from '../../navigation/apps/app-catalog';
import type { Pins } from './pinned-apps';

export type SectionName = 'pinned' | 'more' | 'system';

/** The apps that match the search, each in one section. Pins of absent apps are skipped. */
export function homeSections(
  catalog: readonly AppCatalogEntry[],
  pins: Pins,
  searchText: string,
): Record<SectionName, AppCatalogEntry[]> {
  const matching = catalog.filter((entry) => appMatchesQuery(entry, searchText));
  // Pinned apps are taken out here, so no app appears in two sections.
  const others = matching.filter(({ path }) => !pins.includes(path));
  // Keeps the order of the pins. The Set makes an app that is pinned twice appear once.
  return {
    pinned: [...new Set(pins)].flatMap((pin) => matching.find(({ path }) => path === pin) ?? []),
    more: others
      .filter(({ kind }) => kind === 'package')
      .sort((a, b) => a.displayName.localeCompare(b.displayName)),
    system: others.filter(({ kind }) => kind === 'system'),
  };
}
