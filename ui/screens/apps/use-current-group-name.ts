import type { UserContext } from '../../../sdk/context/user-context';
import { Groups } from '../../../sdk/data/groups/groups';
import { useLiveQuery } from '../../base/hooks/use-live-query';

/** The active group's name. Empty until it is known. */
export function useCurrentGroupName(): string {
  return useLiveQuery({ read: readGroupName }).value ?? '';
}

async function readGroupName(userContext: UserContext): Promise<string> {
  const groupId = userContext.currentlyActiveGroupId();
  if (!groupId || groupId === userContext.userId) return 'Personal';
  return (await Groups(userContext.userDataContext).get(groupId))?.name || 'this group';
}
