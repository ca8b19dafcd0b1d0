import type { DataContext } from '../context/data-context';
import { Packages } from '../data/packages/packages';
import { errorMessage } from '../util/errors';
import { memoizePromise } from '../util/memoize-promise';
import type { PackageLoader } from './package-loader';
import { resolveDevicePackageVersion } from './version-resolver';

const FAILED_STATUSES: readonly unknown[] = ['failed', 'unavailable', 'unsupported'];

/** Loads a package because a call names it. Callers share one load, which never fails. */
export function createOnDemandLoader(
  dataContext: DataContext,
  loader: PackageLoader,
): (packageId: string) => Promise<void> {
  /** The selections that failed to load: every call to a broken package would read and try it again. */
  const failedSelectionsByPackageId = new Map<string, string>();

  async function loadForCall(packageId: string): Promise<void> {
    await loader.loadsSettled(packageId);
    // A held package starts by itself once its contracts are provided.
    if (loader.isIsolatedInstalled(packageId) || loader.requirements.isHeld(packageId)) return;
    const row = await Packages(dataContext).get(packageId);
    if (!row || row.disabled) return;
    const selection = row.activePackageVersionId ?? '';
    if (failedSelectionsByPackageId.get(packageId) === selection) return;
    try {
      await resolveDevicePackageVersion(row, dataContext);
    } finally {
      await loader.loadsSettled(packageId);
      if (loader.isIsolatedInstalled(packageId)) failedSelectionsByPackageId.delete(packageId);
      else if (FAILED_STATUSES.includes(loader.getPackageRuntimeState(packageId)?.status)) {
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
