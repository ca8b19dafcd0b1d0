/*
 * Lists the groups that are disabled in the user's store, in a section that can be folded out, and
 * restores them one by one. A live query supplies the list, and a single action does the restoring
 * for all rows. A restored group is not taken out by hand: the row goes when the store reports the
 * change and the query no longer finds it.
 */
import { useState } from 'react';
import { getUserContext } from '../../../sdk/context/current';
import { Groups } from '../../../sdk/data/groups/groups';
import { restoreGroup } from '../../../sdk/data/groups/lifecycle';
import { useAction } from '../../base/hooks/use-action';
import { useLiveQuery } from '../../base/hooks/use-live-query';
import { ActionButton } from '../../components/action-button';
import { ErrorAlert } from '../../components/error-alert';
import { GroupName, GroupTile, sortedByName } from './group-parts';

/** The groups that the user took off their list, each with the way back. */
export function RemovedGroups() {
  // The rows share one action, so this tells which of them is being restored. It is not reset
  // afterwards and therefore counts only while the action is busy.
  const [restoringId, setRestoringId] = useState<string>();
  const restoring = useAction('Could not restore the group.');
  const { value: groups = [], error } = useLiveQuery({
    read: async ({ userDataContext }) =>
      sortedByName(await Groups(userDataContext).list({ disabled: true })),
    watch: ({ userDataContext }, reload) => [Groups(userDataContext).dataChanged.subscribe(reload)],
  });
  const errorText = error ? error.message || 'Could not load removed groups.' : restoring.error;
  // The section stays away while the list is loading or empty, but an error brings it up even
  // without groups. The return has to follow the hooks, which React needs in the same order on
  // each render.
  if (groups.length === 0 && !errorText) return null;

  function restore(groupId: string): void {
    setRestoringId(groupId);
    restoring.run(async () => restoreGroup(await getUserContext(), groupId));
  }

  return (
    <details className="mt-4">
      <summary className="text-body-secondary mb-2">Removed groups ({groups.length})</summary>
      <ErrorAlert text={errorText} />
      <ul className="list-group">
        {groups.map((group) => {
          const isRestoring = restoring.isBusy && restoringId === group.groupId;
          return (
            <li key={group.groupId} className="list-group-item d-flex align-items-center gap-3">
              <GroupTile iconClassName={group.iconClassName} />
              <div className="flex-grow-1 overflow-hidden">
                <GroupName group={group} />
                <div className="small font-monospace text-body-secondary text-truncate">
                  {group.groupId}
                </div>
              </div>
              <ActionButton
                label={isRestoring ? 'Restoring…' : 'Restore'}
                disabled={isRestoring}
                onClick={() => restore(group.groupId)}
              />
            </li>
          );
        })}
      </ul>
    </details>
  );
}
