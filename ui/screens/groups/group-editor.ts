/*
 * Builds the editable document for a group, whose row exists twice: in the group's own store and
 * as a copy in the user's. The document is based on the copy, while a save updates the group's row
 * first and then refreshes the copy from the result.
 */
import type { UserContext } from '../../../sdk/context/user-context';
import { type Group, Groups } from '../../../sdk/data/groups/groups';
import { personalCopyOfGroupRow } from '../../../sdk/data/groups/lifecycle';
import { type EditableDoc, initDoc } from '../../../sdk/orm/table/editable-doc';
import { REMOVED_TEXT } from './group-parts';

/** A document over the user's copy of a group's row. Its save signs the edits into the group's own row. */
export function editGroup(userContext: UserContext, opened: Group): EditableDoc<Group> {
  // Missing texts become empty strings, so the fields bound to them start with a string and not
  // undefined.
  const { groupId, description = '', iconClassName = '' } = opened;
  const personalCopies = Groups(userContext.userDataContext);

  // Both rows are read anew at save time, and just the edits are laid over the current one, so
  // changes that others made to different fields since opening are kept. If the group's store has
  // no row yet, the user's copy serves as the base. The copy is written last: when signing into
  // the group fails, it stays unchanged.
  async function write(_row: Group, edits: Partial<Group>): Promise<Group> {
    const personalCopy = await personalCopies.get(groupId);
    if (!personalCopy || personalCopy.disabled) throw new Error(REMOVED_TEXT);
    const groups = Groups(userContext.getDataContext(groupId));
    const current = (await groups.get(groupId)) ?? personalCopy;
    const saved = await groups.signAndSave({ ...current, ...edits });
    return personalCopies.signAndSave(personalCopyOfGroupRow(saved, personalCopy));
  }

  return initDoc({ ...opened, description, iconClassName }, personalCopies, write);
}
