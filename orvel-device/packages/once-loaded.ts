import type { DataContext } from '../../sdk/context/data-context';
import { followsAnotherAuthor, isReplacedDevBuild } from '../../sdk/data/packages/dev-build';
import type { Package } from '../../sdk/data/packages/packages';
import { readStoredPackageLocalPath } from '../../sdk/data/packages/preferences';
import type { PackageVersion } from '../../sdk/data/packages/versions';
import { resolveDevicePackageVersion } from '../../sdk/package-loading/version-resolver';

/**
 * Selects or releases a version, with `act`, once it has been seen to load here. Selected unseen, one that
 * cannot load would leave this device, or the whole group, without the app from the next start on. If either
 * step fails, what was selected before runs again.
 */
export async function onceLoaded<Result>(
  dataContext: DataContext,
  row: Package,
  version: PackageVersion,
  act: () => Promise<Result>,
  { mayTakeFolder = true } = {},
): Promise<Result> {
  if (!dataContext.packageLoader || row.disabled) return act();
  try {
    await assertLoads(dataContext, row, version, mayTakeFolder);
    return await act();
  } catch (error) {
    // The first failure is the one to tell.
    await resolveDevicePackageVersion(row, dataContext, UNLESS_IT_RUNS).catch(() => {});
    throw error;
  }
}

const UNLESS_IT_RUNS = { force: true, onlyIfChanged: true };

/** Fails if the version cannot be loaded. To wait for a contract or for files is no failure. */
async function assertLoads(
  dataContext: DataContext,
  row: Package,
  version: PackageVersion,
  mayTakeFolder: boolean,
): Promise<void> {
  const loader = dataContext.packageLoader!;
  await loader.catalogReady;
  const { packageId, packageVersionId } = version;
  const isAnothersBuild =
    (await isReplacedDevBuild(version, dataContext)) ||
    (await followsAnotherAuthor(version, dataContext));
  const localPath =
    mayTakeFolder && !isAnothersBuild
      ? await readStoredPackageLocalPath(packageId, dataContext)
      : undefined;
  const options = { ...UNLESS_IT_RUNS, packageVersionId, localPath, isChosen: true };
  await loader.loadPackage(row, options);
  const { status, lastError } = loader.getPackageRuntimeState(packageId) ?? {};
  if (status === 'failed') {
    throw new Error(lastError?.message ?? 'The package could not be loaded');
  }
}
