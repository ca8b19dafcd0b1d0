/*
 * Searches people by name or shared group and finds names that occur more than once, ignoring
 * case.
 */
import type { PersonEntry } from '../../../sdk/data/users/people';

export function matchPeople(entries: PersonEntry[], searchText: string): PersonEntry[] {
  const wanted = foldName(searchText);
  // A blank search returns the same array, not a copy.
  if (!wanted) return entries;
  const matches = ({ name }: { name: string }) => name.toLocaleLowerCase().includes(wanted);
  return entries.filter(({ user, sharedGroups }) => matches(user) || sharedGroups.some(matches));
}

/** The names, as `foldName` gives them, that more than one person has. */
export function duplicateNames(entries: readonly PersonEntry[]): Set<string> {
  const seen = new Set<string>();
  const duplicates = new Set<string>();
  for (const { user } of entries) {
    const name = foldName(user.name);
    // The first sighting goes into seen and later ones into duplicates: "Ann", "ann " and "Bo"
    // give just "ann".
    (seen.has(name) ? duplicates : seen).add(name);
  }
  return duplicates;
}

export function foldName(name: string): string {
  return name.trim().toLocaleLowerCase();
}
