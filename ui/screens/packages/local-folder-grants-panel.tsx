/*
 * Shows the folder grants of this device and lets the user revoke them or request new ones,
 * through the tools of the local-folders contract. The panel owns the list query and one shared
 * action, while the table and the form only raise callbacks and read the busy flag. Once an action
 * succeeds the list is read again, which is how a new or revoked grant reaches the table. With a
 * packageId, the panel narrows both the listed grants and the requests to that package.
 */
import { useState } from 'react';
import { resolveDataContext } from '../../../sdk/context/current';
import { hostContract } from '../../../sdk/contracts/host-client/host-contract';
import type {
  ActiveFolderGrant,
  FolderGrantRequest,
  LocalFoldersContract,
} from '../../../sdk/contracts/system/local-folders-shape';
import { Groups } from '../../../sdk/data/groups/groups';
import { localFoldersContractId } from '../../../sdk/system/ids';
import { useHostQuery } from '../../base/hooks/use-live-query';
import { useRows } from '../../base/hooks/use-rows';
import { useTool } from '../../base/hooks/use-tool';
import { ask } from '../../base/message-boxes';
import { NO_STORE } from '../../clients/target-store';
import { ActionButton } from '../../components/action-button';
import { type Column, ColumnTable } from '../../components/column-table';
import { ErrorAlert } from '../../components/error-alert';
import { type Choice, SelectField } from '../../components/select-field';

interface GrantsTableProps {
  grants: ActiveFolderGrant[];
  isBusy: boolean;
  onRevoke(grantId: string): void;
}

interface GrantFormProps {
  packageId?: string;
  isBusy: boolean;
  onRequest(request: FolderGrantRequest): void;
}

const { tools } = hostContract<LocalFoldersContract>(localFoldersContractId, 1, NO_STORE);

/**
 * Tested against the message of a failed list read. A match swaps the error alert for a plain note
 * and hides the table and the form, as there is no provider to serve them.
 */
const UNAVAILABLE = /No contract provider registered|not available locally/i;
/**
 * A failed action whose message matches this raises no alert: backing out is the user's own
 * choice, not an error to report.
 */
const PICKER_CLOSED = /cancelled/i;
const MODES: Choice<FolderGrantRequest['mode']>[] = [
  { value: 'readwrite', label: 'readwrite' },
  { value: 'read', label: 'read' },
];
const NOTE = 'small text-body-secondary';

const useGroups = () => useRows(Groups(resolveDataContext().userContext.userDataContext)).rows;

/** The folders of this device that one package may use; without a package, all that are granted. */
export function LocalFolderGrantsPanel({ packageId }: { packageId?: string }) {
  const list = useHostQuery({ read: () => tools.listGrants() });
  const grants = list.value?.grants;
  const error = list.error?.message ?? '';
  // One tool runs whatever work it is handed, so revoking and requesting share one pending flag
  // and one error. While either runs, the Revoke buttons and the form's submit button are all
  // disabled. The reload matters because the query above is given no watch.
  const action = useTool((work: () => Promise<unknown>) => work(), { onSuccess: list.reload });
  const actionError = action.error?.message ?? '';
  const isUnavailable = UNAVAILABLE.test(error);
  const title = packageId ? 'Folders' : 'Local folders';

  return (
    <section className="card card-body mb-3" aria-label={title}>
      <h2 className="h6">{title}</h2>
      {isUnavailable ? (
        <div className={NOTE}>System Local Folders is not available on this host.</div>
      ) : (
        <ErrorAlert text={error} />
      )}
      {!isUnavailable && (
        <>
          {!grants && !error && <p className={NOTE}>Loading folder grants…</p>}
          {grants && (
            <GrantsTable
              grants={grants.filter((grant) => !packageId || grant.packageId === packageId)}
              isBusy={action.pending}
              onRevoke={async (grantId) => {
                // Asked before the action starts, so a refusal sends nothing to the host and does
                // not reload the list.
                if (!(await ask('Revoke this folder grant?'))) return;
                await action.run(() => tools.revokeGrant({ grantId }));
              }}
            />
          )}
          <GrantForm
            packageId={packageId}
            isBusy={action.pending}
            onRequest={(request) => void action.run(() => tools.requestGrant(request))}
          />
        </>
      )}
      {actionError && !PICKER_CLOSED.test(actionError) && (
        <div className="mt-3">
          <ErrorAlert text={actionError} />
        </div>
      )}
    </section>
  );
}

function GrantsTable({ grants, isBusy, onRevoke }: GrantsTableProps) {
  // Has to stay above the early return: React needs the same hooks on each render, and the grants
  // can go from none to some while the table is mounted.
  const knownGroups = useGroups();
  if (grants.length === 0) return <p className={NOTE}>No folder grants.</p>;
  // Falls back to the id both when no row has it, for instance before the groups have loaded, and
  // when the group's name is empty.
  const nameOf = (id: string) => knownGroups.find(({ groupId }) => groupId === id)?.name || id;
  // A grant without a packageId reads 'operator' in the Package column. Such grants appear only in
  // the panel for the whole device, since a package's own panel keeps just the grants with its id.
  const columns: Column<ActiveFolderGrant>[] = [
    { title: 'Path', cell: (grant) => <code className="text-body">{grant.absolutePath}</code> },
    { title: 'Group', cell: ({ groupId }) => nameOf(groupId) },
    { title: 'Package', cell: ({ packageId = 'operator' }) => packageId },
    { title: 'Mode', cell: ({ mode }) => mode },
    { title: 'Created', cell: ({ createdAt }) => new Date(createdAt).toLocaleString() },
    {
      title: '',
      className: 'text-end',
      cell: ({ grantId }) => (
        <ActionButton
          label="Revoke"
          look="orvel-apps-ghost text-danger"
          disabled={isBusy}
          onClick={() => onRevoke(grantId)}
        />
      ),
    },
  ];
  return (
    <div className="mb-3">
      <ColumnTable
        label="Folder grants"
        columns={columns}
        rows={grants}
        keyOf={({ grantId }) => grantId}
      />
    </div>
  );
}

function GrantForm({ packageId, isBusy, onRequest }: GrantFormProps) {
  const knownGroups = useGroups();
  // Disabled groups can't be chosen for a new grant, but the table still looks names up among all
  // groups, so their existing grants stay readable.
  const ownGroups = knownGroups.filter(({ disabled }) => !disabled);
  const [groupId, setGroupId] = useState('');
  const [mode, setMode] = useState<FolderGrantRequest['mode']>('readwrite');
  // Ends the ids of both fields, so that a package's form and the device's form don't share
  // element ids.
  const idEnd = packageId ?? 'device';

  return (
    <form
      className="d-flex flex-wrap align-items-end gap-2"
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and reload the page.
        event.preventDefault();
        onRequest({ groupId, mode, packageId });
      }}
    >
      <SelectField
        id={`local-folder-group-${idEnd}`}
        label="Group"
        choices={[
          { value: '', label: 'Select a group' },
          ...ownGroups.map(({ groupId, name }) => ({ value: groupId, label: name || groupId })),
        ]}
        value={groupId}
        onChoose={setGroupId}
        isSmall
      />
      <SelectField
        id={`local-folder-mode-${idEnd}`}
        label="Mode"
        choices={MODES}
        value={mode}
        onChoose={setMode}
        isSmall
      />
      <ActionButton
        label={isBusy ? 'Working…' : 'Add folder'}
        look="btn-primary"
        type="submit"
        disabled={isBusy || !groupId}
      />
    </form>
  );
}
