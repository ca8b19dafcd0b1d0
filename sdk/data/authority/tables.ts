/*
 * Collects the tables a group's authority is read from, two out of the user's personal data
 * context and three out of the group's own. The name 'Groups' is looked up in both, so
 * `pinnedGroups` and `groups` must not be swapped: the founder comes from the personal copy.
 */
import type { DataContext } from '../../context/data-context';
import type { Table } from '../../orm/table/table';
import type { Group, GroupsTable } from '../groups/groups';
import type { GroupMember, GroupMembersTable } from '../groups/members';
import { type User, Users } from '../users/users';

export const groupsTableName = 'Groups';
export const groupMembersTableName = 'GroupMembers';

/**
 * Of the pinned groups, `get` and `dataChanged` are enough, so something slimmer than a whole
 * table fits.
 */
export interface AuthoritySource extends Omit<AuthorityTables, 'pinnedGroups'> {
  pinnedGroups: Pick<Table<Group>, 'dataChanged' | 'get'>;
}

export interface AuthorityTables {
  pinnedGroups: Table<Group>;
  personalUsers: Table<User>;
  groups: GroupsTable;
  members: GroupMembersTable;
  users: Table<User>;
}

/** The tables that a group's authority is read from, some by name, because their classes stand on the authority. */
export function authorityTables(groupContext: DataContext): AuthorityTables {
  const personalContext = groupContext.userContext.userDataContext;
  const { tableContainer } = groupContext;
  return {
    pinnedGroups: personalContext.tableContainer.getTable<Group>(groupsTableName),
    personalUsers: Users(personalContext),
    groups: tableContainer.getTable<Group, GroupsTable>(groupsTableName),
    members: tableContainer.getTable<GroupMember, GroupMembersTable>(groupMembersTableName),
    users: Users(groupContext),
  };
}
