import { authorityOf, type GroupAuthority } from '../../../sdk/data/authority/authority';
import type { Roles } from '../../../sdk/data/authority/counted-memberships';
import {
  type GroupMember,
  GroupMembers,
  type GroupMembersTable,
  membershipOf,
} from '../../../sdk/data/groups/members';
import { GroupMemberRole } from '../../../sdk/system/levels';
import { pausingEvery } from '../../../sdk/util/timers';
import type { SyncContext } from '../context';
import { MembershipVersions, type SignedVersion } from './membership-versions';
import { Memberships } from './memberships';

export const SIGNED_IN_A_TURN = 10;

/** A member's device that may sign again what others have decided, and what it goes by. */
export interface Renewer {
  readonly context: SyncContext;
  readonly authority: GroupAuthority;
  readonly leaders: Roles;
  readonly known: MembershipVersions;
  readonly members: GroupMembersTable;
  /** By which the user's word on members counts. Whoever a leaver had lowered has more until others have settled that. */
  readonly ownRole: GroupMemberRole;
}

/** Whether the user's device may, as that of an Admin. */
export async function maySignAgain({ dataContext, store }: SyncContext): Promise<boolean> {
  const { groupDataContexts, userId } = dataContext.userContext;
  // To ask for its authority would open a group again that the user has just removed.
  if (!store.groupId || groupDataContexts.get(store.groupId) !== dataContext) return false;
  const { roles } = await authorityOf(dataContext);
  return (roles.get(userId) ?? GroupMemberRole.None) >= GroupMemberRole.Admin;
}

export async function renewerOf(context: SyncContext): Promise<Renewer> {
  const { dataContext, store } = context;
  const known = await MembershipVersions.of(store);
  const { authority, leaders } = await Memberships.of(context, []);
  const { userId } = dataContext.userContext;
  const held = authority.roles.get(userId) ?? GroupMemberRole.None;
  const counted = leaders.get(authority.keys.get(userId) ?? '') ?? GroupMemberRole.None;
  const ownRole = Math.min(held, counted) as GroupMemberRole;
  return { context, authority, leaders, known, members: GroupMembers(dataContext), ownRole };
}

/** Where one cannot be signed, the others still are. Answers whether all were. */
export async function signEach<Word extends SignedVersion>(
  { context }: Renewer,
  words: readonly Word[],
  sign: (member: GroupMember, word: Word) => Promise<unknown>,
): Promise<boolean> {
  const pause = pausingEvery(SIGNED_IN_A_TURN);
  let isWhole = true;
  for (const word of words) {
    await pause();
    try {
      await context.exclusively(async () => {
        const member = await membershipOf(context.dataContext, word.userId);
        if (member) await sign(member, word);
      });
    } catch (error) {
      isWhole = false;
      console.warn(`What was decided of ${word.userId} cannot be signed again:`, error);
    }
  }
  return isWhole;
}
