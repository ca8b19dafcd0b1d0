import type { UserContext } from '../../../sdk/context/user-context';
import { Groups } from '../../../sdk/data/groups/groups';
import { GroupMembers } from '../../../sdk/data/groups/members';
import { readTrustLevels } from '../../../sdk/data/users/trust-levels';
import { type User, Users } from '../../../sdk/data/users/users';
import type { TrustLevel } from '../../../sdk/system/levels';

export interface PersonEntry {
  user: User;
  /** The personal store has their profile. */
  isContact: boolean;
  trustLevel?: TrustLevel;
  sharedGroups: { groupId: string; name: string }[];
}

/** The tables, in any store, that `readPeople` depends on. */
export const PEOPLE_TABLES = ['Users', 'UserTrustLevels', 'Groups', 'GroupMembers'];

/** Contacts and fellow members, by name. It takes two reads for each group, however many people. */
export async function readPeople(userContext: UserContext): Promise<PersonEntry[]> {
  const personal = userContext.userDataContext;
  const [contacts, trustLevelOf, groups] = await Promise.all([
    Users(personal).list(),
    readTrustLevels(personal),
    Groups(personal).list({ disabled: { $ne: true } }),
  ]);
  const entriesByUserId = new Map<string, PersonEntry>(
    contacts.map((user) => [
      user.userId,
      { user, isContact: true, trustLevel: trustLevelOf(user.userId), sharedGroups: [] },
    ]),
  );
  const rosters = groups.map(async ({ groupId, name }) => {
    const store = userContext.getDataContext(groupId);
    const members = await GroupMembers(store).list({ deleted: { $ne: true } });
    const memberIds = new Set(members.map(({ userId }) => userId));
    const areAllContacts = [...memberIds].every((userId) => entriesByUserId.has(userId));
    const profiles = areAllContacts ? [] : await Users(store).list();
    return { group: { groupId, name }, memberIds, profiles };
  });
  for (const { group, memberIds, profiles } of await Promise.all(rosters)) {
    for (const user of profiles) {
      if (!memberIds.has(user.userId) || entriesByUserId.has(user.userId)) continue;
      entriesByUserId.set(user.userId, { user, isContact: false, sharedGroups: [] });
    }
    for (const userId of memberIds) entriesByUserId.get(userId)?.sharedGroups.push(group);
  }
  entriesByUserId.delete(userContext.userId);
  const { compare } = new Intl.Collator();
  return [...entriesByUserId.values()].sort((a, b) => compare(a.user.name, b.user.name));
}

export function matchPeople(entries: PersonEntry[], searchText: string): PersonEntry[] {
  const wanted = foldName(searchText);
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
    (seen.has(name) ? duplicates : seen).add(name);
  }
  return duplicates;
}

export function foldName(name: string): string {
  return name.trim().toLocaleLowerCase();
}
