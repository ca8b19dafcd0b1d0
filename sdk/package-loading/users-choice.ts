import type { DataContext } from '../context/data-context';
import { signedByKey } from '../crypto/signatures';
import { verifyPackageAuthorSignature } from '../data/packages/author';
import { wasSignedForAuthor } from '../data/packages/dev-build';
import { describeSigningKey, PACKAGE_SIGNING_KEY_PREFIX } from '../data/packages/signing-key';
import { trustInPackage } from '../data/packages/trust';
import type { PackageVersion } from '../data/packages/versions';
import { getPersistentVar } from '../data/settings/persistent-vars-table';
import { updateVariable } from '../data/settings/update-variable';
import { readManifest, readManifestHere, type SelectedVersion } from './bundles';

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

/** Whether a version may do all that the user can. In a group, where others choose it, the user must have agreed. */
export async function isTrusted(
  version: PackageVersion,
  dataContext: DataContext,
): Promise<boolean> {
  const { groupId, userContext } = dataContext;
  if (!groupId || (await isOwnBuild(version, userContext))) return true;
  const trust = trustInPackage(version.packageId, dataContext);
  await trust.ensureLoaded();
  return trust();
}

/** Notes that the user trusts a privileged version, since they have just chosen it: they need not be asked then. */
export async function trustChosen(selected: SelectedVersion): Promise<void> {
  const { dataContext, row } = selected;
  if (!dataContext.groupId || !(await isPrivileged(selected))) return;
  await updateVariable(trustInPackage(row.packageId, dataContext), () => true);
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
