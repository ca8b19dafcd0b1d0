import type { DataContext } from '../context/data-context';
import { Packages } from '../data/packages/packages';
import { errorMessage } from '../util/errors';
import { memoizePromise } from '../util/memoize-promise';
import type { PackageRuntimeStatus } from './runtime-state';
import { resolveDevicePackageVersion } from './version-resolver';

export interface OnDemandHost {
  dataContext: DataContext;
  isLoaded(packageId: string): boolean;
  isHeld(packageId: string): boolean;
  statusOf(packageId: string): PackageRuntimeStatus | undefined;
  loadsSettled(packageId: string): Promise<void>;
}

const FAILED_STATUSES: readonly unknown[] = ['failed', 'unavailable', 'unsupported'];

/** Loads a package because a call names it. Callers share one load, which never fails. */
export function createOnDemandLoader(host: OnDemandHost): (packageId: string) => Promise<void> {
  const { dataContext } = host;
  /** The selections that failed to load: every call to a broken package would read and try it again. */
  const failedSelectionsByPackageId = new Map<string, string>();

  async function loadForCall(packageId: string): Promise<void> {
    await host.loadsSettled(packageId);
    // A held package starts by itself once its contracts are provided.
    if (host.isLoaded(packageId) || host.isHeld(packageId)) return;
    const row = await Packages(dataContext).get(packageId);
    if (!row || row.disabled) return;
    const selection = row.activePackageVersionId ?? '';
    if (failedSelectionsByPackageId.get(packageId) === selection) return;
    try {
      await resolveDevicePackageVersion(row, dataContext);
    } finally {
      await host.loadsSettled(packageId);
      if (host.isLoaded(packageId)) failedSelectionsByPackageId.delete(packageId);
      else if (FAILED_STATUSES.includes(host.statusOf(packageId))) {
        failedSelectionsByPackageId.set(packageId, selection);
      }
    }
  }

  return memoizePromise((packageId: string) =>
    loadForCall(packageId).catch((error) => {
      console.warn(
        `[PackageLoader] Couldn't load package ${packageId} for a call:`,
        errorMessage(error),
      );
    }),
  );
}
