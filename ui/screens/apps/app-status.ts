// What a tile and its menu tell about the package behind an app.
import type { Package } from '../../../sdk/data/packages/packages';
import type { PackageVersion } from '../../../sdk/data/packages/versions';
import { missingContractsLabel } from '../../../sdk/package-loading/requirements';
import type { PackageRuntimeState } from '../../../sdk/package-loading/runtime-state';
import { useLiveQuery } from '../../base/hooks/use-live-query';
import { readVersionStatus, watchVersions } from '../../clients/package-versions';

export interface AppVersionStatus {
  activePv?: PackageVersion;
  /** A newer version to update to. Never set for a development build. */
  updatePv?: PackageVersion;
  /**
   * True only when the active version carries the tag 'dev'.
   */
  dev: boolean;
}

/**
 * One shared object, so the result keeps its identity between renders until a status has been
 * read.
 */
const NO_VERSION: AppVersionStatus = { dev: false };

export function usePackageVersionStatus(pkg?: Package): AppVersionStatus {
  const { value } = useLiveQuery(
    {
      // An app without a package reads nothing and watches nothing, so the hook stays at
      // NO_VERSION. It can therefore be called unconditionally, as hooks require.
      read: async () => pkg && readAppVersionStatus(pkg),
      watch: (_userContext, reload) => (pkg ? watchVersions(pkg.packageId, reload) : []),
    },
    [pkg],
  );
  return value ?? NO_VERSION;
}

export async function currentPackageUpdate(pkg: Package): Promise<PackageVersion | undefined> {
  return (await readAppVersionStatus(pkg)).updatePv;
}

/** Why nothing of the package runs on this device. */
export function packageFailure(state?: PackageRuntimeState): string | undefined {
  // A worker error counts whatever the status says, and comes ahead of the start error.
  const workerError = state?.worker?.lastWorkerError;
  if (workerError) return workerError.message || 'The package worker failed';
  // A failed status with something still running is no failure here, for example when only an
  // update could not start.
  if (state?.status !== 'failed' || state.running) return undefined;
  return state.lastError?.message || 'It failed to start on this device';
}

export function packageWaitingNote(state?: PackageRuntimeState): string | undefined {
  if (state?.status !== 'waiting' || !state.waiting) return undefined;
  const { waiting, running } = state;
  const names = missingContractsLabel(waiting.missing);
  // Nothing runs yet, so opening the app is the way to learn more.
  if (!running) return `Waiting for ${names}. Open it to see what it needs.`;
  const update = waiting.version ? `v${waiting.version}` : 'Its update';
  // With 2.0.0 waiting for contract X and 1.4.0 running, this reads 'v2.0.0 is waiting for X;
  // v1.4.0 runs until then.'
  return `${update} is waiting for ${names}; v${running.version || '?'} runs until then.`;
}

async function readAppVersionStatus(pkg: Package): Promise<AppVersionStatus> {
  const { activePv, newestPv } = (await readVersionStatus(pkg)) ?? {};
  // A dev build hides any newer version, so that neither the tile nor the menu offers to replace
  // it.
  const dev = activePv?.versionTag === 'dev';
  return { activePv, updatePv: dev ? undefined : newestPv, dev };
}
