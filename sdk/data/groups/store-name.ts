import type { UserContext } from '../../context/user-context';
import { Groups } from './groups';

/** What lists call a store: "Personal", or the group's name. Empty for a group without one. */
export async function storeNameOf(userContext: UserContext, storeId: string): Promise<string> {
  if (storeId === userContext.userId) return 'Personal';
  return (await Groups(userContext.userDataContext).get(storeId))?.name ?? '';
}
