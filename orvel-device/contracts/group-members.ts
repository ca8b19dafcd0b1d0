/*
 * Answers who belongs to a data context and with which role. A group's list comes from its
 * verified authority; the personal store has just its user, shown as founder. Both paths end in
 * the same function, which turns a numeric role into a label and an access level.
 */
import type { DataContext } from '../../sdk/context/data-context';
import { provideSystemContract, readerTool } from '../../sdk/contracts/provider/system-provider';
import {
  type ContextMember,
  type GroupMembersContract,
  getGroupMembersContractDefinition,
} from '../../sdk/contracts/system/group-members';
import { getGroupAuthority } from '../../sdk/data/authority/authority';
import { accessLevelFromGroupRole, GroupMemberRole, getRoleLabel } from '../../sdk/system/levels';

export function provideGroupMembers(): void {
  provideSystemContract<GroupMembersContract>(getGroupMembersContractDefinition, (dataContext) => {
    const { dataContextId, userContext } = dataContext;
    // The personal store carries the user's id as its own, so no group authority is asked for it.
    const personal = dataContextId === userContext.userId;
    const getMembers = async () => ({
      dataContextId,
      personal,
      members: personal
        ? [member(dataContextId, GroupMemberRole.Founder, await userContext.getMe())]
        : await verifiedMembers(dataContext),
    });
    return { tools: { getMembers: readerTool(getMembers) } };
  });
}

/** The members by the group's authority, not its rows: one that nobody with the right has signed is no member. */
async function verifiedMembers({
  userContext,
  dataContextId,
}: DataContext): Promise<ContextMember[]> {
  // Roles and profiles are separate maps. Whoever has a role but no profile is still listed, only
  // without a name, and a role below Reader, such as None for the blocked, is filtered out.
  const { roles, users } = await getGroupAuthority(userContext, dataContextId);
  return [...roles]
    .filter(([, role]) => role >= GroupMemberRole.Reader)
    .map(([userId, role]) => member(userId, role, users.get(userId)));
}

function member(userId: string, role: number, profile?: { name?: string }): ContextMember {
  // An empty name counts as none: the key is left out rather than sent as an empty string.
  const name = profile?.name;
  return {
    userId,
    ...(name && { name }),
    role: getRoleLabel(role),
    accessLevel: accessLevelFromGroupRole(role),
  };
}
