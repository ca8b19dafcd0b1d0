import type { UserContext } from '../../../sdk/context/user-context';
import { type Group, Groups } from '../../../sdk/data/groups/groups';
import { personalCopyOfGroupRow } from '../../../sdk/data/groups/lifecycle';
import type { EditableDoc } from '../../../sdk/orm/table/editable-doc';
import { REMOVED_TEXT } from './group-parts';

export interface GroupEditor {
  doc: EditableDoc<Group>;
  save(): Promise<void>;
}

const EDITABLE_FIELDS = ['name', 'iconClassName', 'description'] as const;

/**
 * A document over the user's copy of a group's row. Its save puts only the edited fields on the row
 * as it is by then: the whole document would undo what another Admin has changed meanwhile.
 */
export function editGroup(userContext: UserContext, opened: Group): GroupEditor {
  const { groupId, description = '', iconClassName = '' } = opened;
  const personalCopies = Groups(userContext.userDataContext);
  const doc = personalCopies.initDoc({ ...opened, description, iconClassName });
  let unedited = doc.toJS();
  doc.q.subscribe((changeCount) => {
    if (changeCount === 0) unedited = doc.toJS();
  });

  async function save(): Promise<void> {
    const edited = EDITABLE_FIELDS.filter((name) => doc[name] !== unedited[name]);
    const edits = Object.fromEntries(edited.map((name) => [name, doc[name]]));
    const personalCopy = await personalCopies.get(groupId);
    if (!personalCopy || personalCopy.disabled) throw new Error(REMOVED_TEXT);

    const groups = Groups(userContext.getDataContext(groupId));
    const current = (await groups.get(groupId)) ?? personalCopy;
    const saved = await groups.signAndSave({ ...current, ...edits });
    await personalCopies.signAndSave(personalCopyOfGroupRow(saved, personalCopy));
    await doc.load();
  }

  return { doc, save };
}
