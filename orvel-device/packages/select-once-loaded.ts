import type { DataContext } from '../../sdk/context/data-context';
import type { Package } from '../../sdk/data/packages/packages';
import { readStoredPackageLocalPath } from '../../sdk/data/packages/preferences';
import type { PackageVersion } from '../../sdk/data/packages/versions';
import { resolveDevicePackageVersion } from '../../sdk/package-loading/version-resolver';

/**
 * Selects a version, with `select`, once it has been seen to load here. Selected unseen, one that cannot
 * load would leave this device, or the whole group, without the app from the next start on. If either
 * step fails, what was selected before runs again.
 */
export async function selectOnceLoaded<Result>(
  dataContext: DataContext,
  row: Package,
  version: PackageVersion,
  select: () => Promise<Result>,
): Promise<Result> {
  if (!dataContext.packageLoader || row.disabled) return select();
  try {
    await assertLoads(dataContext, row, version);
    return await select();
  } catch (error) {
    // The first failure is the one to tell.
    await resolveDevicePackageVersion(row, dataContext, UNLESS_IT_RUNS).catch(() => {});
    throw error;
  }
}

const UNLESS_IT_RUNS = { force: true, onlyIfChanged: true };

/** One that only waits for a contract or for its files has not failed. */
async function assertLoads(
  dataContext: DataContext,
  row: Package,
  { packageId, packageVersionId }: PackageVersion,
): Promise<void> {
  const loader = dataContext.packageLoader!;
  await loader.catalogReady;
  const localPath = await readStoredPackageLocalPath(packageId, dataContext);
  const options = { ...UNLESS_IT_RUNS, packageVersionId, localPath, isChosen: true };
  await loader.loadPackage(row, options);
  const { status, lastError } = loader.getPackageRuntimeState(packageId) ?? {};
  if (status === 'failed') {
    throw new Error(lastError?.message ?? 'The package could not be loaded');
  }
}
