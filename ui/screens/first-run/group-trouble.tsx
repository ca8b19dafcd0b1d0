/*
 * Tells the user that a group doesn't open and offers two ways on: the personal store or, after a
 * question, deletion of the local database. The trouble's text is searched for the id of a known
 * group, so that the user reads a name instead.
 */
import { peekUserContext } from '../../../sdk/context/current';
import { useAction } from '../../base/hooks/use-action';
import { ask } from '../../base/message-boxes';
import { ActionButton } from '../../components/action-button';
import { activeStoreId, switchGroup } from '../../navigation/switch-group';
import { useGroupNames } from '../notifications/source-names';
import { DELETE_DATABASE_QUESTION, deleteLocalDatabase } from '../settings/maintenance';
import { StartTrouble } from './start-trouble';

/** Whether the window was to show a group, and not the personal store. */
export function isGroupActive(): boolean {
  const userContext = peekUserContext();
  // Without a user context the answer is false, the same as for the personal store.
  return userContext !== undefined && activeStoreId(userContext) !== userContext.userId;
}

/** Stands in place of a group that does not open, and leads its user to everything else. */
export function GroupTrouble({ text }: { text: string }) {
  const deletion = useAction();
  // The first group whose id occurs in the text is taken. Without a match the default empty array
  // leaves groupId undefined, and the text is shown as it came.
  const [[groupId, name] = []] = [...useGroupNames()].filter(([id]) => text.includes(id));
  const openPersonal = () => {
    const userContext = peekUserContext();
    if (userContext) switchGroup(userContext, userContext.userId);
  };
  // The name is inserted through a function because replace would otherwise interpret patterns
  // such as "$&" within it.
  return (
    <StartTrouble
      text={groupId ? text.replace(groupId, () => `"${name}"`) : text}
      heading="This group does not open"
    >
      <ActionButton label="Open Personal" look="btn-outline-secondary" onClick={openPersonal} />
      <ActionButton
        label="Delete Local Database"
        look="btn-outline-danger"
        isBusy={deletion.isBusy}
        onClick={async () =>
          (await ask(DELETE_DATABASE_QUESTION)) &&
          deletion.run(() => deleteLocalDatabase({ reloads: true }))
        }
      />
    </StartTrouble>
  );
}
