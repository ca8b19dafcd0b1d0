import type { UserContext } from '../../context/user-context';
import type { DeviceInfo } from '../../data/devices/device-records';
import { countedAmong, profilesInGroups } from '../../data/users/on-record';
import { isSelfSignedUser, sameUserIdentity } from '../../data/users/signing';
import { UserTrustLevels } from '../../data/users/trust-levels';
import { Users } from '../../data/users/users';
import { TrustLevel } from '../../system/levels';

/** What this user's stores say of the one at the other end of a connection. */
export type CallerStanding = 'unverified' | 'verified' | 'self';

/**
 * Whether the keys that the connection proved belong to the user it names, by the personal store or else by some group.
 * What the caller may do in a group still depends on the key that this group knows.
 */
export async function verifyRemoteContractIdentity(
  userContext: UserContext,
  remoteIdentity: DeviceInfo,
): Promise<boolean> {
  const own = await Users(userContext.userDataContext).get(remoteIdentity.userId);
  if (own && !sameUserIdentity(own, remoteIdentity)) return false;
  if (own?.signature) return isSelfSignedUser(own);
  const profiles = countedAmong(await profilesInGroups(userContext, remoteIdentity.userId));
  return profiles.some(
    ({ user }) => sameUserIdentity(user, remoteIdentity) && isSelfSignedUser(user),
  );
}

export async function isSelfTrustedContractCaller(
  userContext: UserContext,
  remoteIdentity: DeviceInfo,
): Promise<boolean> {
  return (await findCallerStanding(userContext, remoteIdentity)) === 'self';
}

export async function findCallerStanding(
  userContext: UserContext,
  remoteIdentity: DeviceInfo,
): Promise<CallerStanding> {
  if (!(await verifyRemoteContractIdentity(userContext, remoteIdentity))) return 'unverified';
  if (remoteIdentity.userId === userContext.userId) return 'self';
  const trust = await UserTrustLevels(userContext.userDataContext).get(remoteIdentity.userId);
  return trust?.trustLevel === TrustLevel.Self ? 'self' : 'verified';
}
