import { type Group, Groups } from '../../sdk/data/groups/groups';
import { bringBackPublicKeys } from '../../sdk/data/groups/secret-key';
import type { Account } from './account';

/**
 * Keeps the public keys in the personal copy of each group's row true to the group's secret key: another device of the
 * user, which runs an earlier release, may bring others. Answers how to stop.
 */
export async function keepGroupKeys({ userContext, keys }: Account): Promise<() => void> {
  const personalCopies = Groups(userContext.userDataContext);
  async function keep({ groupId }: Group): Promise<void> {
    try {
      await bringBackPublicKeys(userContext, groupId, keys.secretKey);
    } catch (error) {
      if (!userContext.disposed) console.warn(`Could not compare the keys of ${groupId}:`, error);
    }
  }
  const subscription = personalCopies.dataChanged.subscribe(({ op, dataObject }) => {
    if (op !== 'delete') void keep(dataObject);
  });
  for (const copy of await personalCopies.list()) await keep(copy);
  return () => subscription.unsubscribe();
}
