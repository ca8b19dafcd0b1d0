import type { DataContext } from '../context/data-context';
import { Files } from '../data/files/files-table';
import { isReplacedDevBuild } from '../data/packages/dev-build';
import type { PackageVersion } from '../data/packages/versions';
import { errorMessage } from '../util/errors';

/**
 * The screens that go with a version's code. The window shows them for as long as that code runs. A
 * dev version keeps its id from build to build, so only these tell its builds apart.
 */
export type ScreensBundle = Pick<
  PackageVersion,
  `${'routes' | 'ui'}BundleFileId` | `${'routes' | 'ui'}BundleFileHash`
>;

/** The version's screens. None for a dev version that somebody has replaced: this device runs its own folder's code. */
export async function screensOf(
  version: PackageVersion,
  dataContext: DataContext,
): Promise<ScreensBundle> {
  if (await isReplacedDevBuild(version, dataContext)) return {};
  const { routesBundleFileId, routesBundleFileHash, uiBundleFileId, uiBundleFileHash } = version;
  return { routesBundleFileId, routesBundleFileHash, uiBundleFileId, uiBundleFileHash };
}

/**
 * Brings a version's screens onto this device: when somebody opens the app, nobody who has them may be
 * connected. Answers whether they are all here, and never fails: the version runs without them too.
 */
export async function fetchScreens(
  { packageId, version, routesBundleFileId, uiBundleFileId }: PackageVersion,
  dataContext: DataContext,
): Promise<boolean> {
  try {
    let areHere = true;
    for (const fileId of [routesBundleFileId, uiBundleFileId]) {
      if (fileId && !(await Files(dataContext).fetchFile(fileId))) areHere = false;
    }
    return areHere;
  } catch (error) {
    console.warn(
      `[PackageLoader] Couldn't fetch the screens of ${packageId} v${version}:`,
      errorMessage(error),
    );
    return false;
  }
}
