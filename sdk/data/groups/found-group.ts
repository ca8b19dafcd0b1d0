import type { UserContext } from '../../context/user-context';
import { newKeys } from '../../crypto/keys';
import { ASKED } from '../../orm/unasked';
import { TrustLevel } from '../../system/levels';
import { newid } from '../../util/ids';
import { setUserTrustLevel } from '../users/trust-levels';
import { type User, Users } from '../users/users';
import { type Group, Groups } from './groups';
import { saveGroupSecretKey } from './secret-key';

export const DEFAULT_GROUP_ICON = 'bi-people-fill';

export interface NewGroup {
  name: string;
  description?: string;
  iconClassName?: string;
  groupId?: string;
}

/**
 * Makes a group's keys and signed rows, and answers the personal copy of its row. The window founds groups by this, and
 * the tool by `createGroup`, which also writes the founder's membership.
 */
export async function foundGroup(
  userContext: UserContext,
  founder: User,
  details: NewGroup,
): Promise<Group> {
  const groupId = details.groupId || newid();
  const personalContext = userContext.userDataContext;
  const groupContext = userContext.getDataContext(groupId);
  // A new key in place of a living group's would make all of its secrets unreadable.
  if (await Groups(groupContext).get(groupId)) throw new Error(`Group ${groupId} already exists`);

  const { secretKey, ...publicKeys } = newKeys();
  await saveGroupSecretKey(personalContext, groupId, secretKey, publicKeys, ASKED);
  await Users(groupContext).save({ ...founder }, ASKED);
  await setUserTrustLevel(founder.userId, TrustLevel.Trusted, groupContext);

  // First the personal copy: it names the founder, by whose right the group's own rows are written.
  const personalCopy = await Groups(personalContext).signAndSave(
    {
      groupId,
      name: details.name.trim(),
      description: details.description?.trim() ?? '',
      iconClassName: details.iconClassName?.trim() || DEFAULT_GROUP_ICON,
      founderUserId: founder.userId,
      disabled: false,
      ...publicKeys,
    },
    ASKED,
  );
  await Groups(groupContext).signAndSave(personalCopy, ASKED);
  return personalCopy;
}
