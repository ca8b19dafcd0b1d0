import type { UserContext } from '../../context/user-context';
import { GroupMemberRole, type TrustLevel } from '../../system/levels';
import { type Group, Groups } from '../groups/groups';
import { GroupMembers } from '../groups/members';
import { UserTrustLevels } from './trust-levels';
import { type User, Users } from './users';

/** Somebody whom the user knows: a contact, a fellow member of a group, or both. */
export interface PersonEntry {
  user: User;
  isContact: boolean;
  /** The user's trust in a contact. Others have none. */
  trustLevel?: TrustLevel;
  sharedGroups: { groupId: string; name: string }[];
}

/** The tables, in any store, that `readPeople` depends on. */
export const PEOPLE_TABLES = ['Users', 'UserTrustLevels', 'Groups', 'GroupMembers'];

/** Contacts and fellow members, by name, without neighbours that were only met. Takes two reads for each group. */
export async function readPeople(userContext: UserContext): Promise<PersonEntry[]> {
  const personal = userContext.userDataContext;
  const [met, trustRows, groups] = await Promise.all([
    Users(personal).list(),
    UserTrustLevels(personal).list(),
    Groups(personal).list({ disabled: { $ne: true } }),
  ]);
  const metById = new Map(met.map((user) => [user.userId, user]));
  const entriesByUserId = new Map<string, PersonEntry>();
  for (const { userId, trustLevel } of trustRows) {
    const user = metById.get(userId);
    if (!user) continue;
    entriesByUserId.set(userId, { user, isContact: true, trustLevel, sharedGroups: [] });
  }
  const rosters = await Promise.allSettled(
    groups.map((group) => readRoster(userContext, group, metById)),
  );
  // A damaged group says so elsewhere, and must not hide everybody else.
  const readable = rosters.flatMap((roster) => (roster.status === 'fulfilled' ? roster.value : []));
  for (const { group, memberIds, profilesById } of readable) {
    for (const userId of memberIds) {
      const user = metById.get(userId) ?? profilesById.get(userId);
      if (!user) continue;
      const entry = entriesByUserId.get(userId) ?? { user, isContact: false, sharedGroups: [] };
      entry.sharedGroups.push(group);
      entriesByUserId.set(userId, entry);
    }
  }
  entriesByUserId.delete(userContext.userId);
  const { compare } = new Intl.Collator();
  return [...entriesByUserId.values()].sort((a, b) => compare(a.user.name, b.user.name));
}

async function readRoster(
  userContext: UserContext,
  { groupId, name }: Group,
  metById: ReadonlyMap<string, User>,
) {
  const store = userContext.getDataContext(groupId);
  const memberIds = (await GroupMembers(store).validRoles())
    .filter(([, role]) => role >= GroupMemberRole.Reader)
    .map(([userId]) => userId);
  const areAllMet = memberIds.every((userId) => metById.has(userId));
  const profiles = areAllMet ? [] : await Users(store).list();
  const profilesById = new Map(profiles.map((user) => [user.userId, user]));
  return { group: { groupId, name }, memberIds, profilesById };
}
