import type { UserContext } from '../../../sdk/context/user-context';
import { type Group, Groups } from '../../../sdk/data/groups/groups';
import { personalCopyOfGroupRow } from '../../../sdk/data/groups/lifecycle';
import { GroupMembers } from '../../../sdk/data/groups/members';
import { type EditableDoc, initDoc } from '../../../sdk/orm/table/editable-doc';
import { GroupMemberRole } from '../../../sdk/system/levels';
import { REMOVED_TEXT } from './group-parts';

/**
 * A document over the user's copy of a group's row. Its save signs the edits into the group's own
 * row, which may be newer than the copy.
 */
export function editGroup(userContext: UserContext, opened: Group): EditableDoc<Group> {
  const { groupId, description = '', iconClassName = '' } = opened;
  const personalCopies = Groups(userContext.userDataContext);

  async function write(_row: Group, edits: Partial<Group>): Promise<Group> {
    const personalCopy = await personalCopies.get(groupId);
    if (!personalCopy || personalCopy.disabled) throw new Error(REMOVED_TEXT);
    const store = userContext.getDataContext(groupId);
    const role = await GroupMembers(store).roleOf(userContext.userId);
    if (role < GroupMemberRole.Admin) throw new Error('Only Admins can change this group.');
    const groups = Groups(store);
    const current = (await groups.get(groupId)) ?? personalCopy;
    const saved = await groups.signAndSave({ ...current, ...edits });
    return personalCopies.signAndSave(personalCopyOfGroupRow(saved, personalCopy));
  }

  return initDoc({ ...opened, description, iconClassName }, personalCopies, write);
}
