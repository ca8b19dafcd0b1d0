import { useState } from 'react';
import { hostContract } from '../../../sdk/contracts/host-client/host-contract';
import type {
  ActiveFolderGrant,
  FolderGrantRequest,
  LocalFoldersContract,
} from '../../../sdk/contracts/system/local-folders-shape';
import { localFoldersContractId } from '../../../sdk/system/ids';
import { useHostQuery } from '../../base/hooks/use-live-query';
import { useObservable } from '../../base/hooks/use-observable';
import { useTool } from '../../base/hooks/use-tool';
import { ask } from '../../base/message-boxes';
import { NO_STORE } from '../../clients/target-store';
import { ErrorAlert } from '../../components/error-alert';
import { groups } from '../../navigation/globals';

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

const UNAVAILABLE = /No contract provider registered|not available locally/i;
const PICKER_CLOSED = /cancelled/i;
const NOTE = 'small text-body-secondary';

/** The folders of this device that one package may use; without a package, all that are granted. */
export function LocalFolderGrantsPanel({ packageId }: { packageId?: string }) {
  const list = useHostQuery({ read: () => tools.listGrants() });
  const grants = list.value?.grants;
  const error = list.error?.message ?? '';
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
  const [knownGroups] = useObservable(groups);
  if (grants.length === 0) return <p className={NOTE}>No folder grants.</p>;
  return (
    <div className="table-responsive mb-3">
      <table className="orvel-folder-grants table table-sm small align-middle text-nowrap mb-0">
        <thead>
          <tr>
            {['Path', 'Group', 'Package', 'Mode', 'Created'].map((title) => (
              <th key={title}>{title}</th>
            ))}
            <td />
          </tr>
        </thead>
        <tbody>
          {grants.map(({ grantId, absolutePath, groupId, packageId, mode, createdAt }) => (
            <tr key={grantId}>
              <td className="font-monospace">{absolutePath}</td>
              <td>{knownGroups.find((group) => group.groupId === groupId)?.name || groupId}</td>
              <td>{packageId ?? 'operator'}</td>
              <td>{mode}</td>
              <td>{new Date(createdAt).toLocaleString()}</td>
              <td className="text-end">
                <button
                  type="button"
                  className="btn btn-sm orvel-apps-ghost text-danger"
                  disabled={isBusy}
                  onClick={() => onRevoke(grantId)}
                >
                  Revoke
                </button>
              </td>
            </tr>
          ))}
        </tbody>
      </table>
    </div>
  );
}

function GrantForm({ packageId, isBusy, onRequest }: GrantFormProps) {
  const [knownGroups] = useObservable(groups);
  const ownGroups = knownGroups.filter(({ disabled }) => !disabled);
  const [groupId, setGroupId] = useState('');
  const [mode, setMode] = useState<FolderGrantRequest['mode']>('readwrite');
  const idOf = (field: string) => `local-folder-${field}-${packageId ?? 'device'}`;

  return (
    <form
      className="d-flex flex-wrap align-items-end gap-2"
      onSubmit={(event) => {
        event.preventDefault();
        onRequest({ groupId, mode, packageId });
      }}
    >
      <div>
        <label className="small mb-1" htmlFor={idOf('group')}>
          Group
        </label>
        <select
          id={idOf('group')}
          className="form-select form-select-sm"
          value={groupId}
          onChange={({ target }) => setGroupId(target.value)}
        >
          <option value="">Select a group</option>
          {ownGroups.map((group) => (
            <option key={group.groupId} value={group.groupId}>
              {group.name || group.groupId}
            </option>
          ))}
        </select>
      </div>
      <div>
        <label className="small mb-1" htmlFor={idOf('mode')}>
          Mode
        </label>
        <select
          id={idOf('mode')}
          className="form-select form-select-sm"
          value={mode}
          onChange={({ target }) => setMode(target.value === 'read' ? 'read' : 'readwrite')}
        >
          <option>readwrite</option>
          <option>read</option>
        </select>
      </div>
      <button type="submit" className="btn btn-sm btn-primary" disabled={isBusy || !groupId}>
        {isBusy ? 'Working…' : 'Add folder'}
      </button>
    </form>
  );
}
