import type { UserContext } from '../../context/user-context';
import { newKeys } from '../../crypto/keys';
import { GroupMemberRole, TrustLevel } from '../../system/levels';
import { deterministicGroupMemberId, newid } from '../../util/ids';
import { setUserTrustLevel } from '../users/trust-levels';
import { Users } from '../users/users';
import { type Group, Groups } from './groups';
import { GroupMembers } from './members';
import { saveGroupSecretKey } from './secret-key';

export const GROUP_NAME_MAX_LENGTH = 100;

export interface NewGroup {
  name: string;
  description?: string;
  iconClassName?: string;
  groupId?: string;
}

/** Founds a group as the signed-in user, and answers the personal copy of its row. */
export async function createGroup(userContext: UserContext, details: NewGroup): Promise<Group> {
  const name = checkedGroupName(details.name);
  const me = await userContext.getMe();
  if (!me) throw new Error('No signed-in user; cannot create a group');

  const groupId = details.groupId || newid();
  const personalContext = userContext.userDataContext;
  const groupContext = userContext.getDataContext(groupId);
  // A new key in place of a living group's would make all of its secrets unreadable.
  if (await Groups(groupContext).get(groupId)) throw new Error(`Group ${groupId} already exists`);

  const { secretKey, ...publicKeys } = newKeys();
  await saveGroupSecretKey(personalContext, groupId, secretKey, publicKeys);
  await Users(groupContext).save({ ...me });
  await setUserTrustLevel(me.userId, TrustLevel.Trusted, groupContext);

  // First the personal copy: it names the founder, by whose right the other two rows are written.
  const personalCopy = await Groups(personalContext).signAndSave({
    groupId,
    name,
    description: details.description?.trim() ?? '',
    iconClassName: details.iconClassName?.trim() || 'bi-people-fill',
    founderUserId: me.userId,
    disabled: false,
    ...publicKeys,
  });
  await Groups(groupContext).signAndSave(personalCopy);
  await GroupMembers(groupContext).signAndSave({
    groupMemberId: deterministicGroupMemberId(groupId, me.userId),
    groupId,
    userId: me.userId,
    role: GroupMemberRole.Founder,
    publicKey: me.publicKey,
  });
  return personalCopy;
}

/** Takes the group off the user's own list. Its store and their membership stay. */
export function removeGroup(userContext: UserContext, groupId: string): Promise<Group> {
  return setDisabled(userContext, groupId, true);
}

export function restoreGroup(userContext: UserContext, groupId: string): Promise<Group> {
  return setDisabled(userContext, groupId, false);
}

/** The group's row as the personal store should hold it: `disabled` is the user's own choice. */
export function personalCopyOfGroupRow(group: Group, personalCopy: Group | undefined): Group {
  if (!personalCopy || personalCopy.disabled === group.disabled) return group;
  const { disabled: _ofTheGroup, ...shared } = group;
  const { disabled } = personalCopy;
  return disabled === undefined ? shared : { ...shared, disabled };
}

function checkedGroupName(given: string): string {
  const name = given.trim();
  if (!name) throw new Error('Group name is required');
  if (name.length > GROUP_NAME_MAX_LENGTH) {
    throw new Error(`Group name must be ${GROUP_NAME_MAX_LENGTH} characters or less`);
  }
  return name;
}

async function setDisabled(
  { userId, userDataContext }: UserContext,
  groupId: string,
  disabled: boolean,
): Promise<Group> {
  const personalCopies = Groups(userDataContext);
  const copy = groupId === userId ? undefined : await personalCopies.get(groupId);
  if (!copy) throw new Error(`Not one of your groups: ${groupId}`);
  if ((copy.disabled ?? false) === disabled) return copy;
  return personalCopies.signAndSave({ ...copy, disabled });
}
