/*
 * Renders the storage and collection status that its parent has read; it fetches nothing itself.
 * Error and status are independent of each other: with neither, as while the status is being read,
 * just the titled card shows.
 */
import type {
  FileCollectorStatus,
  FileStorageStatus,
} from '../../../sdk/contracts/system/file-storage-shape';
import { ErrorAlert } from '../../components/error-alert';
import { describeCollectionRun, formatBytes, formatCount } from './file-texts';

export interface DeviceStorageSectionProps {
  status?: FileStorageStatus;
  error?: string;
}

const TITLE = "This device's storage";

export function DeviceStorageSection({ status, error = '' }: DeviceStorageSectionProps) {
  return (
    <section className="card card-body mb-3" aria-label={TITLE}>
      <h3 className="h6">{TITLE}</h3>
      <ErrorAlert text={error} />
      {status && (
        <>
          <div>
            {formatCount(status.store.count, 'chunk')} · {formatBytes(status.store.bytes)} stored
            across your personal space and groups
          </div>
          <CollectionStatus {...status.collection} />
        </>
      )}
    </section>
  );
}

/**
 * The props are partial, so a status that lacks these fields still renders: it says that no
 * collection has run this session and that the next one is not scheduled.
 */
function CollectionStatus({ state, lastRun, nextRunAt }: Partial<FileCollectorStatus>) {
  return (
    <div className="small text-body-secondary">
      {state === 'running' && <div>Collection is running.</div>}
      <div>
        {lastRun
          ? `Last collection: ${new Date(lastRun.finishedAt).toLocaleString()} — ${describeCollectionRun(lastRun)}`
          : 'No collection has run this session.'}
      </div>
      <div>
        Next collection:{' '}
        {nextRunAt === undefined ? 'not scheduled' : new Date(nextRunAt).toLocaleString()}
      </div>
    </div>
  );
}
