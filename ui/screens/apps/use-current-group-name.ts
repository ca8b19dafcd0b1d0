/*
 * Reads the name of the active group through a live query, for components to show.
 */
import type { UserContext } from '../../../sdk/context/user-context';
import { storeNameOf } from '../../../sdk/data/groups/store-name';
import { useLiveQuery } from '../../base/hooks/use-live-query';
import { activeStoreId } from '../../navigation/switch-group';

/** The active group's name. Empty until it is known. */
export function useCurrentGroupName(): string {
  return useLiveQuery({ read: readGroupName }).value ?? '';
}

async function readGroupName(userContext: UserContext): Promise<string> {
  // A nameless store gives 'this group', so the hook's empty string means that no name has been
  // read.
  return (await storeNameOf(userContext, activeStoreId(userContext))) || 'this group';
}
