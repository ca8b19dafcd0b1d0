import { GroupsTable } from '../data/groups/groups';
import { GroupMembersTable } from '../data/groups/members';
import { UsersTable } from '../data/users/users';
import { ClientProxyDataSource } from '../orm/sources/client-proxy-data-source';
import type { DataSourceFactory } from '../orm/types';
import { peekUserContext, setUserContext } from './current';
import { UserContext } from './user-context';

/** The window's start-up: a user context whose tables send every call to the host. */
export function setDefaultClientUserContext(userId: string): void {
  if (peekUserContext()) return;
  const createProxy: DataSourceFactory = (metaData, schema, groupId) =>
    new ClientProxyDataSource(metaData, schema, groupId ?? userId);
  // The host runs the checks of these tables.
  for (const table of [GroupsTable, GroupMembersTable, UsersTable]) table.isPassthrough = true;
  setUserContext(new UserContext(userId, createProxy));
}
