import type { DataContext } from '../../context/data-context';
import type { UserAddress } from '../../services/addresses';
import { TrustLevel } from '../../system/levels';
import { getUserTrustLevel, UserTrustLevels } from './trust-levels';
import { Users } from './users';

/** Whether the user has taken this person as a contact, by a trust level: any neighbour can leave a profile. */
export async function isContact(
  personal: DataContext,
  { userId, publicKey }: UserAddress,
): Promise<boolean> {
  const user = await Users(personal).get(userId);
  return user?.publicKey === publicKey && !!(await UserTrustLevels(personal).get(userId));
}

/** Whether the person is a contact whom the user does not distrust. Anybody else gets only a stranger's room. */
export async function isWelcome(personal: DataContext, user: UserAddress): Promise<boolean> {
  const trustLevel = await getUserTrustLevel(personal, user.userId);
  return trustLevel >= TrustLevel.Unknown && isContact(personal, user);
}
