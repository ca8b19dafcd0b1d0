import type { DataContext } from '../context/data-context';
import { signedByKey } from '../crypto/signatures';
import { verifyPackageAuthorSignature } from '../data/packages/author';
import { wasSignedForAuthor } from '../data/packages/dev-build';
import { Packages } from '../data/packages/packages';
import { getEffectivePackagePrefs, readPackagePrefs } from '../data/packages/preferences';
import { describeSigningKey, PACKAGE_SIGNING_KEY_PREFIX } from '../data/packages/signing-key';
import { isNewerVersion } from '../data/packages/version-rules';
import { type PackageVersion, PackageVersions } from '../data/packages/versions';
import { getPersistentVar } from '../data/settings/persistent-vars-table';
import { readManifest, readManifestHere, type SelectedVersion } from './bundles';
import { readPackageVersion } from './package-load';

/** Why a group's privileged package does not run: others have chosen it, and it would have all the user's rights. */
export const NOT_USERS_CHOICE =
  'This package could do all that you can on this computer. To let it, switch to Personal and add it there with Get apps; uninstall an earlier version there first.';

/**
 * Whether a store may go over from the chosen version to this one by itself. What a version may do is part of the
 * choice, so only a person takes a package from its sandbox to all that they can do.
 */
export async function mayFollowUnasked(
  next: SelectedVersion,
  chosen: PackageVersion | undefined,
): Promise<boolean> {
  const manifest = await readManifest(next);
  if (manifest?.executionMode !== 'privileged') return manifest !== undefined;
  return chosen !== undefined && isPrivileged({ ...next, version: chosen });
}

/** False for a version whose files are not here. */
export async function isPrivileged(selected: SelectedVersion): Promise<boolean> {
  return (await readManifestHere(selected))?.executionMode === 'privileged';
}

/** Whether the user has chosen this very code: in the personal store, or they have made it. */
export async function isUsersChoice(
  version: PackageVersion,
  { groupId, userContext }: DataContext,
): Promise<boolean> {
  return (
    !groupId ||
    (await isChosenInPersonalStore(version, userContext)) ||
    isOwnBuild(version, userContext)
  );
}

async function isChosenInPersonalStore(
  { packageId, packageBundleFileHash, version }: PackageVersion,
  { userDataContext }: DataContext['userContext'],
): Promise<boolean> {
  const row = await Packages(userDataContext).get(packageId);
  if (!row || row.disabled) return false; // its versions stay when it is uninstalled
  const prefs = await readPackagePrefs(packageId, userDataContext);
  const { activePackageVersionId } = getEffectivePackagePrefs(row, prefs);
  const chosen = await readPackageVersion(userDataContext, activePackageVersionId);
  // A group may update later than the personal store, which keeps the earlier version.
  if (!chosen || isNewerVersion(chosen.version, version)) return false;
  const same = await PackageVersions(userDataContext).list({ packageId, packageBundleFileHash });
  return same.length > 0 && isPrivileged({ dataContext: userDataContext, row, version: chosen });
}

/**
 * Whether the user has made this version. Their signature on the row says so only of a dev version that has not
 * been signed for another author: an Admin's device also signs what others have released, to pass it on to a group or
 * to put it back there.
 */
export async function isOwnBuild(
  version: PackageVersion,
  userContext: DataContext['userContext'],
): Promise<boolean> {
  if (version.versionTag === 'dev') {
    if (wasSignedForAuthor(version)) return false;
    const me = await userContext.getMe();
    return me !== undefined && signedByKey(version) === me.publicKey;
  }
  const name = PACKAGE_SIGNING_KEY_PREFIX + version.packageId;
  const variable = await getPersistentVar(name, userContext.userDataContext);
  const key = variable && describeSigningKey(variable);
  return key !== undefined && verifyPackageAuthorSignature(version, key.publicKey).valid;
}
