import type { DataContext } from '../../context/data-context';
import { TrustLevel } from '../../system/levels';
import { getUserTrustLevel, UserTrustLevels } from './trust-levels';
import { type User, Users } from './users';

type Identity = Pick<User, 'userId' | 'publicKey'>;

/**
 * Whether the user has taken this person as a contact: they have a trust level then. A profile alone
 * says nothing, for every neighbour on the network leaves one in the personal store.
 */
export async function isContact(personal: DataContext, identity: Identity): Promise<boolean> {
  const { userId, publicKey } = identity;
  const user = await Users(personal).get(userId);
  return user?.publicKey === publicKey && !!(await UserTrustLevels(personal).get(userId));
}

/** A contact whom the user distrusts gets no more room than a stranger. */
export async function isWelcome(personal: DataContext, identity: Identity): Promise<boolean> {
  const trustLevel = await getUserTrustLevel(personal, identity.userId);
  return trustLevel >= TrustLevel.Unknown && isContact(personal, identity);
}
