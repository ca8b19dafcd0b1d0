/*
 * Tells what a package does on this device, as a badge alone or as a badge with details. Both take
 * the package's entry from `usePackageRuntimeStates` and leave the badge's label and colour to
 * `packageStatusBadge`. The details add the running version or a reason, then notes and failures,
 * each under its own condition.
 */
import type { PackageRuntimeState } from '../../sdk/package-loading/runtime-state';
import { packageStatusBadge, usePackageRuntimeStates } from '../clients/package-states';
import { Badge } from './badge';
import { Muted } from './muted';
import { StatusAlert } from './status-alert';

/** One word on what a package of the active store is doing on this device. */
export function PackageRuntimeBadge({ packageId }: { packageId: string }) {
  // The states or the package's entry may be absent; `StateBadge` then passes undefined on, and
  // `packageStatusBadge` decides whether that has a badge.
  return <StateBadge state={usePackageRuntimeStates()?.[packageId]} />;
}

/** The badge, with the running version or the reason, and whatever has failed. */
export function PackageRuntimeStatus({ packageId }: { packageId: string }) {
  const state = usePackageRuntimeStates()?.[packageId];
  if (!state) return null;
  const { status, running, waiting, reason, lastError, worker } = state;
  // Version 1.2.0 with the tag 'dev' reads "Running v1.2.0 (dev) on this device".
  const tag = running?.versionTag ? ` (${running.versionTag})` : '';
  // The waiting note needs a running version, because without one the first line already gives the
  // reason. A worker's error shows under any status, a loading error only under 'failed'.
  return (
    <div className="d-flex flex-column gap-2">
      <div className="d-flex align-items-center gap-2 small">
        <StateBadge state={state} />
        {running?.version ? `Running v${running.version}${tag} on this device` : reason}
      </div>
      {running?.versionTag === 'dev' && (
        <Muted>Other devices run it once it is promoted, under Versions.</Muted>
      )}
      {status === 'waiting' && running && reason && (
        <Muted>
          {waiting?.version && `v${waiting.version}: `}
          {reason}. It starts by itself once one is running here.
        </Muted>
      )}
      {status === 'failed' && lastError && (
        <Failure
          title={`Loading ${lastError.version ? `v${lastError.version}` : 'this package'} failed`}
          message={lastError.message}
        />
      )}
      {worker?.lastWorkerError && (
        <Failure title="The package worker failed" message={worker.lastWorkerError.message} />
      )}
    </div>
  );
}

function StateBadge({ state }: { state?: PackageRuntimeState }) {
  // The last error becomes the tooltip under any status, not just a failed one.
  const badge = packageStatusBadge(state);
  if (!badge) return null;
  return (
    <Badge tone={badge.color} title={state?.lastError?.message}>
      {badge.label}
    </Badge>
  );
}

function Failure({ title, message }: { title: string; message: string }) {
  return (
    <StatusAlert tone="danger" className="mb-0">
      <strong>{title}:</strong> <span className="font-monospace">{message}</span>
    </StatusAlert>
  );
}
