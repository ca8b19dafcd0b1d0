/*
 * Shows one store's files with a summary, paging and, on request, the storage status of the
 * device. The outer component keeps a refresh count in the key of the inner one, so a click or a
 * new host link throws the whole reading away and starts again with fresh state and a fresh
 * contract client. The inner one waits for the host link, then reads the group's settings, then
 * lists the first page unless the group is disabled. Later pages go through the same action, which
 * supplies the busy flag and the error.
 */
import { useEffect, useReducer, useState } from 'react';
import { getUserContext } from '../../../sdk/context/current';
import { hostContract } from '../../../sdk/contracts/host-client/host-contract';
import {
  subscribeHostContractTransport,
  waitForHostContractTransport,
} from '../../../sdk/contracts/host-client/host-transport';
import type {
  FileListing,
  FileStorageContract,
} from '../../../sdk/contracts/system/file-storage-shape';
import { Groups } from '../../../sdk/data/groups/groups';
import { fileStorageContractId } from '../../../sdk/system/ids';
import { errorMessage } from '../../../sdk/util/errors';
import { useAction } from '../../base/hooks/use-action';
import { useHostQuery } from '../../base/hooks/use-live-query';
import { ActionButton } from '../../components/action-button';
import { ErrorAlert } from '../../components/error-alert';
import { LoadingIndicator } from '../../components/loading-indicator';
import { StatusAlert } from '../../components/status-alert';
import { DeviceStorageSection } from './device-storage-section';
import { FilePages, type FilesPage } from './file-pages';
import { describeRetention, FILE_STATE_LABELS, formatBytes, formatCount } from './file-texts';

export interface ContextFilesProps {
  /** A group's id, or the user's for the personal store. */
  dataContextId: string;
  showDeviceStorage?: boolean;
}

interface StoreSettings {
  defaultRetention?: boolean;
  /** The user has removed the group. */
  disabled?: boolean;
  settingsError?: string;
}

/**
 * Object.entries gives plain string keys, so the labels are widened from their FileState keys to
 * allow the lookup in the summary.
 */
const LABELS_BY_STATE: Record<string, string> = FILE_STATE_LABELS;
const PAGE_SIZE = 50;
const LINK_WAIT_MS = 3000;

/** The files of one store, and what becomes of their contents on this device. It changes nothing. */
export function ContextFiles(props: ContextFilesProps) {
  // The count only rises, so each refresh makes a new key, such as "id 0" and then "id 1", and
  // React mounts a new StoreFiles.
  const [refreshCount, refresh] = useReducer((count: number) => count + 1, 0);
  useEffect(
    () => subscribeHostContractTransport((link) => link && refresh(), { emitCurrent: false }),
    [],
  );
  return (
    <section aria-label="Files">
      <div className="d-flex align-items-center justify-content-between mb-3">
        <h2 className="h5 mb-0">Files</h2>
        <ActionButton label="Refresh" onClick={refresh} />
      </div>
      <StoreFiles key={`${props.dataContextId} ${refreshCount}`} {...props} />
    </section>
  );
}

/** One reading of the store, a page at a time. A refresh begins another. */
function StoreFiles({ dataContextId, showDeviceStorage }: ContextFilesProps) {
  // The client is held in state so that re-renders reuse it. The effect below disposes of it on
  // unmount, which a refresh also causes.
  const [storage] = useState(() =>
    hostContract<FileStorageContract>(fileStorageContractId, 1, {
      dataContextId: () => dataContextId,
    }),
  );
  useEffect(() => () => storage.dispose(), [storage]);
  const [settings, setSettings] = useState<StoreSettings>({});
  const [page, setPage] = useState<FilesPage>();
  const { isBusy, error, run } = useAction();
  // Without the device storage section the read resolves to undefined, and the host is not asked
  // for its status.
  const status = useHostQuery({
    read: async () => (showDeviceStorage ? storage.tools.getStatus() : undefined),
  });

  // The page starts after the last cursor. An empty list has none, so the input holds just the
  // limit and the first page is asked for. The cursors are stored together with their listing and
  // only once the call has succeeded, so after a failure the shown rows and the page number still
  // agree.
  async function loadPage(cursors: readonly string[]): Promise<void> {
    const after = cursors.at(-1);
    const input = { limit: PAGE_SIZE, ...(after && { after }) };
    setPage({ listing: await storage.tools.listFiles(input), cursors });
  }

  async function start(): Promise<void> {
    await waitForHostContractTransport({ timeoutMs: LINK_WAIT_MS });
    const stored = await readSettings(dataContextId);
    // The settings are stored before the listing is asked for, so the notice about them shows even
    // when the listing fails.
    setSettings(stored);
    // A failed settings read leaves disabled undefined, so the files are still listed.
    if (!stored.disabled) await loadPage([]);
  }

  // biome-ignore lint/correctness/useExhaustiveDependencies: the first page is loaded once
  useEffect(() => run(start), []);

  const { defaultRetention, disabled, settingsError } = settings;
  return (
    <>
      <ErrorAlert text={failureText(error)} />
      {page && <FilesSummary {...page.listing} defaultRetention={defaultRetention} />}
      {disabled && (
        <StatusAlert tone="secondary">
          This group is disabled, so its files are kept on this device. They can be listed once it's
          enabled.
        </StatusAlert>
      )}
      {settingsError && <ErrorAlert text={`Couldn't read group settings: ${settingsError}`} />}
      {showDeviceStorage && (
        <DeviceStorageSection
          status={status.value}
          error={failureText(status.error?.message ?? '')}
        />
      )}
      {page && (
        <FilePages {...page} isBusy={isBusy} onMove={(cursors) => run(() => loadPage(cursors))} />
      )}
      {isBusy && <LoadingIndicator />}
    </>
  );
}

async function readSettings(dataContextId: string): Promise<StoreSettings> {
  try {
    const { userId, userDataContext } = await getUserContext();
    const isPersonal = dataContextId === userId;
    const group = isPersonal ? undefined : await Groups(userDataContext).get(dataContextId);
    // True for the personal store, which has no group, and for a group without a retention of its
    // own. After a failure it stays undefined, and the summary then doesn't call the retention the
    // default.
    return { defaultRetention: !group?.fileRetention, disabled: group?.disabled };
  } catch (failure) {
    return { settingsError: errorMessage(failure) };
  }
}

/**
 * Matches on fragments of the message, so those wordings have to stay the same where the errors
 * are made. Other text passes through unchanged.
 */
function failureText(text: string): string {
  if (text.includes('waiting for host contract transport')) {
    return "File storage isn't available on this device right now.";
  }
  return text.includes('does not provide tool')
    ? "This device's Orvel needs updating to show files."
    : text;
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
