import { useEffect, useMemo, useReducer } from 'react';
import { subscribeHostContractTransport } from '../../../sdk/contracts/host-client/host-transport';
import type { FileListing } from '../../../sdk/contracts/system/file-storage-shape';
import { useObservable } from '../../base/hooks/use-observable';
import { ActionButton } from '../../components/action-button';
import { ErrorAlert } from '../../components/error-alert';
import { LoadingIndicator } from '../../components/loading-indicator';
import { StatusAlert } from '../../components/status-alert';
import { DeviceStorageSection } from './device-storage-section';
import { FilePages } from './file-pages';
import { describeRetention, FILE_STATE_LABELS, formatBytes, formatCount } from './file-texts';
import { FilesLoad } from './files-load';

export interface ContextFilesProps {
  /** A group's id, or the user's for the personal store. */
  dataContextId: string;
  showDeviceStorage?: boolean;
}

const LABELS_BY_STATE: Record<string, string> = FILE_STATE_LABELS;

/** The files of one store, and what becomes of their contents on this device. It changes nothing. */
export function ContextFiles({ dataContextId, showDeviceStorage = false }: ContextFilesProps) {
  const [refreshCount, refresh] = useReducer((count: number) => count + 1, 0);
  // biome-ignore lint/correctness/useExhaustiveDependencies: a load is started only once
  const load = useMemo(
    () => new FilesLoad(dataContextId),
    [dataContextId, showDeviceStorage, refreshCount],
  );
  const [view] = useObservable(load.view);
  useEffect(() => {
    void load.start(showDeviceStorage);
    return () => load.dispose();
  }, [load, showDeviceStorage]);
  // A load's consumer ends with its link.
  useEffect(
    () => subscribeHostContractTransport((link) => link && refresh(), { emitCurrent: false }),
    [],
  );

  const { listing, settingsError } = view;
  return (
    <section aria-label="Files">
      <div className="d-flex align-items-center justify-content-between mb-3">
        <h2 className="h5 mb-0">Files</h2>
        <ActionButton label="Refresh" onClick={refresh} />
      </div>
      <ErrorAlert text={view.error ?? ''} />
      {listing && <FilesSummary {...listing} defaultRetention={view.defaultRetention} />}
      {view.disabled && (
        <StatusAlert tone="secondary">
          This group is disabled, so its files are kept on this device. They can be listed once it's
          enabled.
        </StatusAlert>
      )}
      {settingsError && <ErrorAlert text={`Couldn't read group settings: ${settingsError}`} />}
      {showDeviceStorage && <DeviceStorageSection status={view.status} error={view.statusError} />}
      <FilePages view={view} onMove={(cursors) => void load.loadPage(cursors)} />
      {view.busy && <LoadingIndicator />}
    </section>
  );
}

function FilesSummary({ summary, defaultRetention }: FileListing & { defaultRetention?: boolean }) {
  const { files, bytes, states, retentionMs } = summary;
  return (
    <div className="card card-body mb-3">
      <div className="fw-semibold">
        {formatCount(files, 'file')} · {formatBytes(bytes)} total file size
      </div>
      <div className="small text-body-secondary">
        Shared contents count for each file; this isn't disk use.
      </div>
      <ul className="list-inline my-1">
        {Object.entries(states)
          .filter(([, count]) => count > 0)
          .map(([state, count]) => (
            <li key={state} className="list-inline-item me-3">
              {LABELS_BY_STATE[state]}: {count.toLocaleString()}
            </li>
          ))}
      </ul>
      <div>Retention: {describeRetention(retentionMs, defaultRetention)}</div>
      <div className="small text-body-secondary">
        Package bundles are freed after 7 unused days, whatever the retention. Retention can't be
        changed yet.
        {retentionMs !== 'never' && ' Other unused files are freed 7 days after it ends.'}
      </div>
    </div>
  );
}
