import type { UserContext } from '../../context/user-context';
import { ASKED } from '../../orm/unasked';
import { GroupMemberRole } from '../../system/levels';
import { deterministicGroupMemberId, newid } from '../../util/ids';
import { foundGroup, type NewGroup } from './found-group';
import { type Group, Groups } from './groups';
import { withKeysOf } from './keys';
import { GroupMembers } from './members';

export type { NewGroup };

export const GROUP_NAME_MAX_LENGTH = 100;

/** Founds a group as the signed-in user, and answers the personal copy of its row. */
export async function createGroup(userContext: UserContext, details: NewGroup): Promise<Group> {
  const name = checkedGroupName(details.name);
  const me = await userContext.getMe();
  if (!me) throw new Error('No signed-in user; cannot create a group');

  const groupId = details.groupId || newid();
  const isOurs = userContext.groupIds().includes(groupId);
  try {
    const personalCopy = await foundGroup(userContext, me, { ...details, groupId, name });
    await GroupMembers(userContext.getDataContext(groupId)).signAndSave(
      {
        groupMemberId: deterministicGroupMemberId(groupId, me.userId),
        groupId,
        userId: me.userId,
        role: GroupMemberRole.Founder,
        publicKey: me.publicKey,
      },
      ASKED,
    );
    return personalCopy;
  } catch (error) {
    if (!isOurs) await dropHalfMade(userContext, groupId);
    throw error;
  }
}

/** Removes a group whose founding has failed, on a full disk, say: it would be listed, and never work. */
async function dropHalfMade(userContext: UserContext, groupId: string): Promise<void> {
  const personalCopies = Groups(userContext.userDataContext);
  await personalCopies.delete(groupId, ASKED).catch(() => {}); // the disk may be too full for this as well
  userContext.removeGroupDataContext(groupId);
}

/** Takes the group off the user's own list. Its store and their membership stay. */
export function removeGroup(userContext: UserContext, groupId: string): Promise<Group> {
  return setDisabled(userContext, groupId, true);
}

export function restoreGroup(userContext: UserContext, groupId: string): Promise<Group> {
  return setDisabled(userContext, groupId, false);
}

/**
 * The group's row as the personal store should hold it: `disabled` is the user's own choice, and what
 * we know of the group's keys and of the founder's is not for others to say.
 */
export function personalCopyOfGroupRow(
  group: Group,
  personalCopy: Group | undefined,
  founderKey = personalCopy?.founderKey,
): Group {
  const { disabled: ofTheGroup, founderKey: _ofOthers, ...shared } = group;
  const disabled = personalCopy ? personalCopy.disabled : ofTheGroup;
  return {
    ...withKeysOf(shared, personalCopy),
    ...(disabled !== undefined && { disabled }),
    ...(founderKey && { founderKey }),
  };
}

/** The name without blanks around it; fails for one that is empty or too long. */
export function checkedGroupName(given: string): string {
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
  return personalCopies.signAndSave({ ...copy, disabled }, ASKED);
}
