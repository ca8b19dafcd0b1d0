import type { DataContext } from '../../context/data-context';
import { Users } from '../users/users';

/** Whether somebody who was let in has ever been here: a member's own device brings their signed profile. */
export async function hasCome(group: DataContext, userId: string): Promise<boolean> {
  return !!(await Users(group).get(userId))?.signature;
}
