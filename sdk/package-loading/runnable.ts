import type { DataContext } from '../context/data-context';
import { signedByKey } from '../crypto/signatures';
import { computeFileHash, type FileData } from '../data/files/file-hash';
import { isPackageRowAdminSigned, readLastApproved } from '../data/packages/approval';
import { followDevBuildsOf, isReplacedDevBuild } from '../data/packages/dev-build';
import { type Package, Packages } from '../data/packages/packages';
import { readPackagePrefs, updatePackagePrefs } from '../data/packages/preferences';
import type { PackageVersion } from '../data/packages/versions';
import { checkPackageVersion } from '../write-checks/package-versions';
import { hasOtherSettings } from '../write-checks/packages';

export type PackageBundleKind = 'package' | 'routes' | 'ui';

/**
 * Fails unless the version may run here. In a group, an Admin must have chosen it, or the user on this very device:
 * `isChosen` says that they have just done so, or that the device has the package's source folder.
 */
export async function assertPackageVersionRunnable(
  row: Package,
  version: PackageVersion,
  dataContext: DataContext,
  isChosen = false,
): Promise<void> {
  // In the personal store too: a release's author chooses its id, and could take that of another package's version.
  if (version.packageId !== row.packageId) {
    throw new Error('Package version belongs to another package');
  }
  if (!dataContext.groupId) return;
  await checkPackageVersion(undefined, version, {
    dataContext,
    recordId: version.packageVersionId,
  });
  if (isChosen) return;

  const prefs = await readPackagePrefs(row.packageId, dataContext);
  const isDeviceActive = prefs.activePackageVersionId === version.packageVersionId;
  if (!isDeviceActive && !(await isSelectionApproved(row, dataContext))) {
    throw new Error("A group package selection needs an Admin's signature before it can run");
  }
  const activatedTag = isDeviceActive
    ? (prefs.activePackageVersionTag ?? (await recordTagIfOwn(version, dataContext)))
    : undefined;
  const isActivated = activatedTag === 'dev' && !(await isReplacedDevBuild(version, dataContext));
  if (version.versionTag !== 'dev') return;
  if (!isActivated) throw new Error('Activate this dev version on this device before running it');
  // Also for the author's next build: it goes on here when another member's device signs it anew.
  await followDevBuildsOf(version, dataContext);
}

/** Whether an Admin has chosen what the row selects. A Writer may have renamed the app since, and so signed the row. */
export async function isSelectionApproved(
  row: Package,
  dataContext: DataContext,
): Promise<boolean> {
  if (await isPackageRowAdminSigned(row, dataContext)) return true;
  const approved = await readLastApproved(Packages(dataContext), row.packageId);
  return approved !== undefined && !hasOtherSettings(approved, row);
}

/** Fails unless these are the bytes that the signed version row names. */
export function assertPackageBundleIntegrity(
  version: Partial<Pick<PackageVersion, `${PackageBundleKind}BundleFileHash`>>,
  kind: PackageBundleKind,
  bundle: FileData,
): void {
  const authorizedHash = version[`${kind}BundleFileHash`];
  if (authorizedHash && computeFileHash(bundle) === authorizedHash) return;
  throw new Error(`Package ${kind} bundle hash does not match the authorized version`);
}

/** Records the activated version's tag, if the user has signed it. Nobody else's is taken on trust. */
async function recordTagIfOwn(
  version: PackageVersion,
  dataContext: DataContext,
): Promise<string | undefined> {
  const me = await dataContext.userContext.getMe();
  if (!me || signedByKey(version) !== me.publicKey) return undefined;
  const activePackageVersionTag = version.versionTag;
  await updatePackagePrefs(version.packageId, { activePackageVersionTag }, dataContext);
  return activePackageVersionTag;
}
