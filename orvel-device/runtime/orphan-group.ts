import { DataContext } from '../../sdk/context/data-context';
import type { UserContext } from '../../sdk/context/user-context';
import { authorityOfUnlisted } from '../../sdk/data/authority/authority';
import { Groups, groupsTableName } from '../../sdk/data/groups/groups';
import { personalCopyOfGroupRow } from '../../sdk/data/groups/lifecycle';
import { bringBackGroupKey, GroupKeyCopies } from '../../sdk/data/groups/secret-key';
import { isSelfSignedUser } from '../../sdk/data/users/signing';
import { type User, Users } from '../../sdk/data/users/users';
import { UNASKED } from '../../sdk/orm/unasked';
import { GroupMemberRole } from '../../sdk/system/levels';
import { USERS_TABLE } from '../store/table-kinds';
import { openTrackedStore } from '../store/tracked-tables';

/** The earliest date of a person's decision. What the program writes by itself counts up from 1: see `UNASKED`. */
const EARLIEST_DECISION = Date.UTC(1970, 0, 2);

/** A profile bears no date of its own. */
export interface OwnProfile {
  readonly user: User;
  readonly writtenAt: number;
}

/**
 * Lists a group whose store is here, but which the personal store does not know, as one that the user has
 * removed: they may have, and can restore it. Does nothing if they are not in it any more. Answers their own
 * profile there, which has been lost with the list.
 */
export async function listOrphanGroup(
  userContext: UserContext,
  groupId: string,
): Promise<OwnProfile | undefined> {
  // A data context of its own: `getDataContext` would open the group for everybody.
  const group = new DataContext(userContext, groupId);
  try {
    const copy = await GroupKeyCopies(group).get(groupId);
    const authority = await authorityOfUnlisted(group, copy?.founderKey);
    const role = authority.roles.get(userContext.userId) ?? GroupMemberRole.None;
    // Until the founder's own row arrives, the store has the one that came with the invite.
    const known = authority.group ?? (await Groups(group).get(groupId));
    if (known && role > GroupMemberRole.None) {
      await bringBackGroupKey(group);
      const removed = { ...known, disabled: true };
      const row = personalCopyOfGroupRow(removed, undefined, authority.founderKey);
      // Another device may have the group, and say later what the user has decided there.
      await Groups(userContext.userDataContext).save(row, { ...UNASKED, insertOnly: true });
    }
    return await ownProfileIn(group);
  } finally {
    await group.dispose();
  }
}

/**
 * Leaves out the groups that the user has not removed: `listOrphanGroup` lists a group as removed after the personal
 * store was lost. Such a row bears no date of a clock.
 */
export async function removedByUser(
  { userDataContext }: UserContext,
  removedIds: readonly string[],
): Promise<string[]> {
  const { log } = await openTrackedStore(userDataContext);
  const changes = log.liveChangesOfAll(groupsTableName, removedIds);
  return removedIds.filter((groupId) =>
    changes.get(groupId)?.active.some(({ createdAt }) => createdAt > EARLIEST_DECISION),
  );
}

/** Stores the user's own profile again as their groups have it, or the start's nameless one would replace it there. */
export async function bringBackOwnProfile(
  userContext: UserContext,
  found: readonly OwnProfile[],
): Promise<void> {
  const me = await userContext.getMe();
  if (!me || me.name) return;
  const [latest] = found
    .filter(({ user }) => user.name && user.publicKey === me.publicKey && isSelfSignedUser(user))
    .sort((a, b) => b.writtenAt - a.writtenAt);
  if (latest) await Users(userContext.userDataContext).save(latest.user, UNASKED);
}

async function ownProfileIn(group: DataContext): Promise<OwnProfile | undefined> {
  const { userId } = group.userContext;
  const user = await Users(group).get(userId);
  const { log } = await openTrackedStore(group);
  const { active } = log.liveChangesOf(USERS_TABLE, userId);
  return user && { user, writtenAt: Math.max(...active.map(({ createdAt }) => createdAt)) };
}
