import type { GroupAuthority } from '../../../sdk/data/authority/authority';
import type { Roles } from '../../../sdk/data/authority/counted-memberships';
import { GroupMembers, type GroupMembersTable } from '../../../sdk/data/groups/members';
import { GroupMemberRole } from '../../../sdk/system/levels';
import type { SyncContext } from '../context';
import { MembershipVersions } from './membership-versions';
import { Memberships } from './memberships';

export const SIGNED_IN_A_TURN = 10;

/** A member's device that may sign again what others have decided, and what it goes by. */
export interface Renewer {
  readonly context: SyncContext;
  readonly authority: GroupAuthority;
  readonly leaders: Roles;
  readonly known: MembershipVersions;
  readonly members: GroupMembersTable;
  readonly ownRole: GroupMemberRole;
}

export async function renewerOf(context: SyncContext): Promise<Renewer> {
  const { dataContext, store } = context;
  const known = await MembershipVersions.of(store);
  const { authority, leaders } = await Memberships.of(context, []);
  const ownRole = authority.roles.get(dataContext.userContext.userId) ?? GroupMemberRole.None;
  return { context, authority, leaders, known, members: GroupMembers(dataContext), ownRole };
}
