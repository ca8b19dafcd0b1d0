/*
 * Shows one group's data and members and lets the user start a synchronization of it. The details
 * come from the diagnostics tools, while both sync actions go through the separate control tools.
 * A successful action reloads the details, and its message, like that of a failed one, appears
 * under the buttons. The two actions share a wrapper that turns a rejected call into an ordinary
 * unsuccessful result.
 */
import type {
  GroupDetails,
  NetworkControlResult,
  NetworkControlTools,
} from '../../../../sdk/contracts/system/network-shape';
import { errorMessage } from '../../../../sdk/util/errors';
import { useTool } from '../../../base/hooks/use-tool';
import { ask } from '../../../base/message-boxes';
import { networkControlContract, networkDiagnosticsContract } from '../../../clients/network';
import { ActionButton } from '../../../components/action-button';
import { Badge } from '../../../components/badge';
import { Card } from '../../../components/card';
import { type Column, ColumnTable } from '../../../components/column-table';
import { StatusAlert } from '../../../components/status-alert';
import { TermList } from '../../../components/term-list';
import { Id, NamedId, Trust } from '../parts';
import { usePolled } from '../use-polled';
import { DetailsModal } from './details-modal';

export interface GroupDetailsModalProps {
  /** A group's id, or for the personal store the user's. */
  groupId: string;
  onClose(): void;
}

/**
 * Names may be empty and then show a dash, so the id column is what identifies a member in each
 * case.
 */
const MEMBER_COLUMNS: Column<GroupDetails['members'][number]>[] = [
  { title: 'User', cell: ({ userName }) => userName || '-' },
  { title: 'User ID', cell: ({ userId }) => <Id id={userId} /> },
  { title: 'Role', cell: ({ role }) => <Badge>{role}</Badge> },
  { title: 'Trust Level', cell: ({ trustLevel }) => <Trust level={trustLevel} /> },
];

/**
 * While nothing is loaded, or the group has no name, the heading falls back to a general title.
 * The id under it is taken from the loaded group and not from the prop, so it appears only once
 * there is a group.
 */
export function GroupDetailsModal({ groupId, onClose }: GroupDetailsModalProps) {
  // No interval is passed here, unlike in the device dialog. `reload` is handed to
  // `Synchronization`, which calls it after an action that reports success.
  const {
    value: group,
    isLoading,
    isMissing,
    reload,
  } = usePolled(
    async () => (await networkDiagnosticsContract.tools.getGroupDetails({ groupId })).group,
    'Error loading group details:',
  );
  return (
    <DetailsModal
      title={group?.groupName || 'Group Details'}
      id={group?.groupId}
      isLoading={isLoading}
      onClose={onClose}
    >
      {isMissing && <StatusAlert tone="warning">Group not found.</StatusAlert>}
      {group && (
        <>
          <Card title="Group Information" bodyClassName="pb-0">
            <TermList
              valuesByTerm={{
                'Group ID:': <Id id={group.groupId} />,
                'Group Name:': group.groupName,
                'Founder:': <NamedId name={group.founderUserName} id={group.founderUserId} />,
                'Total Members:': group.members.length,
              }}
            />
          </Card>
          {group.members.length > 0 && (
            <Card title={`Members (${group.members.length})`} bodyClassName="py-2">
              <ColumnTable
                label="Members"
                columns={MEMBER_COLUMNS}
                rows={group.members}
                keyOf={({ userId }) => userId}
              />
            </Card>
          )}
          <Synchronization group={group} onSuccess={reload} />
        </>
      )}
    </DetailsModal>
  );
}

/**
 * Each button is disabled while the other action is pending, so the two cannot be started from
 * here at the same time. Both act on the same id, which the full sync passes as `dataContextId`.
 */
function Synchronization({ group, onSuccess }: { group: GroupDetails; onSuccess(): unknown }) {
  const { groupId, groupName } = group;
  const syncNow = useSyncAction((tools) => tools.syncGroupNow({ groupId }), onSuccess);
  const fullSync = useSyncAction(
    (tools) => tools.resetChangeTracking({ dataContextId: groupId }),
    onSuccess,
  );
  // An unnamed group is named by its id, so that the question still tells which context is meant.
  // The full sync starts only if `ask` gives a truthy answer.
  const question = `Do a full sync for "${groupName || groupId}"? This resets local change tracking for only this context and may transfer substantial data.`;
  return (
    <Card title="Synchronization">
      <p className="small">
        <strong>Sync now</strong> notifies the connected devices that this context may have changes.{' '}
        <strong>Do full sync</strong> resets change tracking for this context and rebuilds
        synchronization state; that may transfer substantial data and should be used only to repair
        suspected drift.
      </p>
      <div className="d-flex flex-wrap gap-2">
        <ActionButton
          label={syncNow.pending ? 'Sending sync notification...' : 'Sync now'}
          icon="bi-arrow-repeat"
          look="btn-outline-primary"
          isBusy={syncNow.pending}
          disabled={fullSync.pending}
          onClick={() => syncNow.run()}
        />
        <ActionButton
          label={fullSync.pending ? 'Starting full sync...' : 'Do full sync'}
          icon="bi-arrow-counterclockwise"
          isBusy={fullSync.pending}
          disabled={syncNow.pending}
          onClick={async () => (await ask(question)) && fullSync.run()}
        />
      </div>
      <ActionResult result={syncNow.result} />
      <ActionResult result={fullSync.result} />
    </Card>
  );
}

/**
 * Renders nothing until its action has a result. Each action has a result of its own, so the
 * messages of both can stand below each other.
 */
function ActionResult({ result }: { result?: NetworkControlResult }) {
  if (!result) return null;
  return (
    <StatusAlert tone={result.success ? 'success' : 'danger'} className="mt-3 mb-0">
      {result.message}
    </StatusAlert>
  );
}

/**
 * The tools can fail in two ways: by rejecting, or by answering with `success: false`. The catch
 * maps the first onto the second, with the error's text as the message, so `ActionResult` needs to
 * handle only one shape.
 */
function useSyncAction(
  call: (tools: NetworkControlTools) => Promise<NetworkControlResult>,
  onSuccess: () => unknown,
) {
  // A caught error also resolves, so a resolved call does not yet mean success. Without the check
  // of `success`, a failed sync would reload the details too.
  return useTool(
    () =>
      call(networkControlContract.tools).catch(
        (error): NetworkControlResult => ({ success: false, message: errorMessage(error) }),
      ),
    { onSuccess: ({ success }) => success && onSuccess() },
  );
}
