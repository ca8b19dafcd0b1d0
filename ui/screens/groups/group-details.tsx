/*
 * Loads one group from the user's own store and shows it as tabs under an editable header.
 * GroupDetails keeps the row live and settles the loading, failed and not-found cases; OpenGroup
 * then builds a single draft that the header and the Info tab both edit. Saving goes through
 * editGroup, and removal through removeGroup. A removed group still opens, but with a notice in
 * place of its members and its remove button.
 */
import type { UserContext } from '../../../sdk/context/user-context';
import { type Group, Groups } from '../../../sdk/data/groups/groups';
import { removeGroup } from '../../../sdk/data/groups/lifecycle';
import { escapeFilterText } from '../../../sdk/orm/query/filter-operands';
import type { EditableDoc } from '../../../sdk/orm/table/editable-doc';
import { getIconClassName } from '../../../sdk/orm/table/table';
import { useAction } from '../../base/hooks/use-action';
import { useDraft } from '../../base/hooks/use-draft';
import { useLiveQuery } from '../../base/hooks/use-live-query';
import { ask } from '../../base/message-boxes';
import { ActionButton } from '../../components/action-button';
import { ErrorAlert } from '../../components/error-alert';
import { Input } from '../../components/input';
import { LoadingIndicator } from '../../components/loading-indicator';
import { SaveButton } from '../../components/save-button';
import { Tabs } from '../../components/tabs';
import { TextField } from '../../components/text-field';
import { MarkdownEditorInline } from '../../editor/markdown-editor';
import { mainContentPath } from '../../navigation/main-content-path';
import { IDENTITY_GROUPS_PATH } from '../../navigation/routes/identity-routes';
import { ContextFiles } from '../files/context-files';
import { editGroup } from './group-editor';
import { GroupMembersUI } from './group-members';
import { GroupTile, RemovedNotice } from './group-parts';

/** One group: its members, its name and description, and its files. */
export function GroupDetails({ groupId }: { groupId: string }) {
  // The context is returned together with the row, so OpenGroup edits and removes through the same
  // context the row was read from. The subscription is on the user's own store, which is also
  // where editGroup writes its final copy. Changing groupId starts a new query.
  const { value, error } = useLiveQuery(
    {
      read: async (userContext) => ({
        userContext,
        group: await Groups(userContext.userDataContext).findOne({
          groupId: escapeFilterText(groupId),
        }),
      }),
      // Any change in the user's groups table triggers a reload, not just a change to this row.
      watch: ({ userDataContext }, reload) => [
        Groups(userDataContext).dataChanged.subscribe(reload),
      ],
    },
    [groupId],
  );
  // The order matters: without a value there is either an error or a read still under way, while a
  // value without a group means that the read finished and found no row. Once a value is held, an
  // error is not shown in its place.
  if (!value) return error ? <ErrorAlert text={error.message} /> : <LoadingIndicator />;
  const { userContext, group } = value;
  if (!group) return <p className="text-body-secondary">Group not found</p>;
  // The key makes React mount a fresh OpenGroup for another group, so the draft and other local
  // state of the previous one don't carry over.
  return <OpenGroup key={group.groupId} userContext={userContext} group={group} />;
}

function OpenGroup({ userContext, group }: { userContext: UserContext; group: Group }) {
  const { groupId, disabled } = group;
  // One draft serves the whole page: the name in the header and the name on the Info tab are bound
  // to the same doc.qs.name, so an edit in either place belongs to the same save.
  const doc = useDraft(group, (row) => editGroup(userContext, row));
  const remove = () => removeGroup(userContext, groupId);

  // Asking a removed group's store for its members would open it again, as one of the user's.
  const members = disabled ? (
    <RemovedNotice />
  ) : (
    <GroupMembersUI groupId={groupId} userContext={userContext} />
  );
  // The fields are rendered for a removed group too, but saving them is refused: the write in
  // editGroup reads the user's copy again and throws REMOVED_TEXT when it is disabled.
  const info = (
    <>
      <GroupFields doc={doc} />
      <hr className="my-4" />
      {disabled ? <RemovedNotice /> : <RemoveGroup name={group.name} remove={remove} />}
    </>
  );
  return (
    <>
      <div className="d-flex align-items-center gap-2 mb-3">
        <GroupTile iconClassName={getIconClassName(doc.table)} />
        <Input
          value={doc.qs.name}
          className="form-control border-0 bg-transparent fs-4 fw-medium px-1 py-0"
          aria-label="Group name"
        />
        <SaveButton doc={doc} deleteLabel="Remove" onDelete={remove} />
      </div>
      <Tabs
        contentClassName="mt-3"
        tabs={[
          { name: 'Members', content: members },
          { name: 'Info', content: info, lazy: true },
          { name: 'Files', content: <ContextFiles dataContextId={groupId} />, lazy: true },
        ]}
      />
    </>
  );
}

/**
 * Edits go into the draft and reach the store when it is saved. The group ID is passed as a plain
 * string and is read-only, since it is the key by which the row is found.
 */
function GroupFields({ doc }: { doc: EditableDoc<Group> }) {
  return (
    <>
      <TextField label="Name:" value={doc.qs.name} placeholder="Group name" title="Group name" />
      <TextField
        label="Icon Class Name:"
        value={doc.qs.iconClassName}
        placeholder="bi-people-fill"
        title="Icon class name (e.g., bi-people-fill, bi-house-fill, bi-star-fill)"
      />
      <TextField
        label="Group ID:"
        value={doc.groupId}
        className="form-control-plaintext font-monospace py-0"
        readOnly
      />
      <div className="small fw-semibold mb-1">Description:</div>
      <MarkdownEditorInline value={doc.qs.description} groupId={doc.groupId} label="Description" />
    </>
  );
}

function RemoveGroup({ name, remove }: { name: string; remove(): Promise<unknown> }) {
  const { isBusy, error, run } = useAction('Could not remove the group.');

  // The question is asked outside run(), so the button isn't busy while the user decides, and a
  // refusal ends without an error. With an empty name it reads "Remove this group from your
  // groups…".
  async function askAndRemove(): Promise<void> {
    const question = `Remove ${name || 'this group'} from your groups on all your devices? Other members keep it, and you can restore it from Groups.`;
    if (!(await ask(question))) return;
    // Navigation waits for the removal to succeed. If remove() rejects, the page stays where it is
    // and can show the error.
    run(async () => {
      await remove();
      mainContentPath(IDENTITY_GROUPS_PATH);
    });
  }

  return (
    <>
      <ErrorAlert text={error} />
      <ActionButton
        label={isBusy ? 'Removing…' : 'Remove group'}
        look="btn-outline-danger"
        isLarge
        disabled={isBusy}
        onClick={askAndRemove}
      />
      <div className="form-text">
        Hides it on all your devices. Other members keep it, and its data stays on your devices.
      </div>
    </>
  );
}
