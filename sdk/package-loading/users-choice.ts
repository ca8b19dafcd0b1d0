import type { DataContext } from '../context/data-context';
import { signedByKey } from '../crypto/signatures';
import { verifyPackageAuthorSignature } from '../data/packages/author';
import { Packages } from '../data/packages/packages';
import { describeSigningKey, PACKAGE_SIGNING_KEY_PREFIX } from '../data/packages/signing-key';
import { type PackageVersion, PackageVersions } from '../data/packages/versions';
import { getPersistentVar } from '../data/settings/persistent-vars-table';

/** Why a group's privileged package does not run: others have chosen it, and it would have all the user's rights. */
export const NOT_USERS_CHOICE =
  'This package could do all that you can on this computer. To let it, install this version in your personal store too; uninstall an earlier one there first.';

/** Whether the user has chosen this very code: it is in the personal store too, or they have made it. */
export async function isUsersChoice(
  version: PackageVersion,
  { groupId, userContext }: DataContext,
): Promise<boolean> {
  return (
    !groupId || (await isInPersonalStore(version, userContext)) || isOwnBuild(version, userContext)
  );
}

async function isInPersonalStore(
  { packageId, packageBundleFileHash }: PackageVersion,
  { userDataContext }: DataContext['userContext'],
): Promise<boolean> {
  const row = await Packages(userDataContext).get(packageId);
  if (!row || row.disabled) return false; // its versions stay when it is uninstalled
  const versions = await PackageVersions(userDataContext).list({ packageId });
  return versions.some((version) => version.packageBundleFileHash === packageBundleFileHash);
}

/**
 * Whether the user has made this version. Their signature on the row says so only of a dev version: an Admin's
 * device also signs what others have released, to pass it on to a group or to put it back there.
 */
export async function isOwnBuild(
  version: PackageVersion,
  userContext: DataContext['userContext'],
): Promise<boolean> {
  if (version.versionTag === 'dev') {
    const me = await userContext.getMe();
    return me !== undefined && signedByKey(version) === me.publicKey;
  }
  const name = PACKAGE_SIGNING_KEY_PREFIX + version.packageId;
  const variable = await getPersistentVar(name, userContext.userDataContext);
  const key = variable && describeSigningKey(variable);
  return key !== undefined && verifyPackageAuthorSignature(version, key.publicKey).valid;
}
