import type { DataContext } from '../../../sdk/context/data-context';
import { signedByKey } from '../../../sdk/crypto/signatures';
import { Groups } from '../../../sdk/data/groups/groups';
import { type GroupMember, GroupMembers } from '../../../sdk/data/groups/members';
import { awaitedUserIds } from '../../../sdk/data/invites';
import { getUserById, type UserLookupResult, usersCursor } from '../../../sdk/data/users/lookup';
import { keySucceeds } from '../../../sdk/data/users/signing';
import { noteUserTrustLevel, readTrustLevels } from '../../../sdk/data/users/trust-levels';
import { Users } from '../../../sdk/data/users/users';
import { GroupMemberRole, TrustLevel } from '../../../sdk/system/levels';

export interface MemberEntry {
  member: GroupMember;
  /** The person's profile, if a store of this device has one. */
  user?: UserLookupResult;
  /** Let in, and yet to accept. Of somebody who comes back, only the devices of whoever invited them know it. */
  isInvited?: boolean;
}

export interface Roster {
  entries: MemberEntry[];
  founder?: { userId: string; name?: string };
}

/** Whether the profile's key is another than was let in: recovered by its owner, or put in by somebody else. */
export function hasOtherKey({ member, user }: MemberEntry): boolean {
  return !!user && !!member.publicKey && !keySucceeds(user, member.publicKey);
}

/** A group's members with their profiles and trust. It reads whole tables, not person by person. */
export async function readRoster(store: DataContext): Promise<Roster> {
  const { dataContextId, userContext } = store;
  const [rows, validRoles, profiles, trustLevelOf, founder, awaitedIds, me] = await Promise.all([
    GroupMembers(store).list({ deleted: { $ne: true } }),
    GroupMembers(store).validRoles(),
    Users(store).list(),
    readTrustLevels(store),
    readFounder(store),
    awaitedUserIds(userContext.userDataContext, dataContextId),
    userContext.getMe(),
  ]);
  const rolesByUserId = new Map(validRoles);
  // A row says what somebody gave, which ends with their own role if whoever removed them had not heard of it. An Admin can
  // give it anew. Others would take the person, or themselves, for shut out, and may not have heard that somebody has.
  const isAdmin = (rolesByUserId.get(userContext.userId) ?? 0) >= GroupMemberRole.Admin;
  const listed = rows.filter(({ role, userId }) => isAdmin || !role || rolesByUserId.get(userId));
  const members = listed.map((row) => ({
    ...row,
    role: rolesByUserId.get(row.userId) ?? GroupMemberRole.None,
  }));
  const usersById = new Map<string, UserLookupResult>(
    profiles.map((user) => [
      user.userId,
      { ...user, source: 'currentDataContext', trustLevel: trustLevelOf(user.userId) },
    ]),
  );
  const unknown = members.filter(({ userId }) => !usersById.has(userId));
  for (const user of await bringIntoGroup(store, unknown)) usersById.set(user.userId, user);

  const entries = members.map((member) => {
    const user = usersById.get(member.userId);
    // A signed profile comes from the member's own device, once that has joined.
    const isNew = member.role > GroupMemberRole.None && !user?.signature;
    // A row that another Admin has signed is of an invite that they have accepted.
    const isToReturn = awaitedIds.has(member.userId) && signedByKey(member) === me?.publicKey;
    return { member, user, isInvited: isNew || isToReturn };
  });
  await fillInTrust(
    store,
    entries.flatMap(({ user }) => (user?.trustLevel === TrustLevel.Unknown ? [user] : [])),
  );
  return { entries: entries.toSorted(byName), founder };
}

function byName(a: MemberEntry, b: MemberEntry): number {
  return nameOf(a).localeCompare(nameOf(b));
}

function nameOf({ member, user }: MemberEntry): string {
  return user?.name || member.userId;
}

async function readFounder(store: DataContext): Promise<Roster['founder']> {
  const { dataContextId, userContext } = store;
  const group =
    (await Groups(store).get(dataContextId)) ??
    (await Groups(userContext.userDataContext).get(dataContextId));
  if (!group) return undefined;
  const options = { currentDataContext: store, includeTrustLevel: false };
  const userId = group.founderUserId;
  return { userId, name: (await getUserById(userId, options))?.name };
}

/** Copies the profiles that only the user's other stores have, so that every member sees them. */
async function bringIntoGroup(
  store: DataContext,
  members: GroupMember[],
): Promise<UserLookupResult[]> {
  if (members.length === 0) return [];
  const membersByUserId = new Map(members.map((member) => [member.userId, member]));
  const options = { currentDataContext: store, includeCurrentDataContext: false };
  const found: UserLookupResult[] = [];
  for await (const user of usersCursor({ userId: { $in: [...membersByUserId.keys()] } }, options)) {
    const member = membersByUserId.get(user.userId);
    // Another group may know them under a false or outdated key. Here, that would end their role.
    if (member && !hasOtherKey({ member, user })) found.push(user);
  }
  return Promise.all(
    found.map(async (user): Promise<UserLookupResult> => {
      const { source: _source, trustLevel: _trustLevel, ...profile } = user;
      try {
        await Users(store).save(profile);
        await noteUserTrustLevel(user.userId, TrustLevel.NewUser, store);
        return { ...profile, source: 'currentDataContext', trustLevel: TrustLevel.NewUser };
      } catch (error) {
        console.error('Failed to save user to group context:', error);
        return user;
      }
    }),
  );
}

/** Gives those whom the group has not rated the user's own trust in them, or else that of another group. */
async function fillInTrust({ userContext }: DataContext, users: UserLookupResult[]): Promise<void> {
  if (users.length === 0) return;
  const usersById = new Map(users.map((user) => [user.userId, user]));
  const options = { currentDataContext: userContext.userDataContext };
  const answers = usersCursor({ userId: { $in: [...usersById.keys()] } }, options);
  for await (const { userId, trustLevel } of answers)
    usersById.get(userId)!.trustLevel = trustLevel;
}
