import type { DataContext } from '../context/data-context';
import { packageLoaderOf } from '../contracts/catalog/describe';
import { verifyPackageAuthorSignature } from '../data/packages/author';
import { type Package, Packages } from '../data/packages/packages';
import { PackageVersions } from '../data/packages/versions';
import { userVar } from '../data/settings/persistent-var';
import { updateVariable } from '../data/settings/update-variable';
import { UNASKED } from '../orm/unasked';
import { readPackageVersion } from './package-load';
import { isOwnBuild } from './users-choice';

/**
 * Whether a package of this store may use the variables that the user keeps under its id for all stores. What the
 * user's own package has used stays out of reach of another that a group has under that id, also once it is uninstalled.
 */
export async function sharesUsersVariables(
  dataContext: DataContext,
  packageId: string,
): Promise<boolean> {
  const { groupId, userContext } = dataContext;
  const { userDataContext } = userContext;
  const own = await Packages(userDataContext).get(packageId);
  const keyOfOwn = userVar<string>(`packageVariablesKey_${packageId}`, {
    decision: UNASKED,
    userContext,
  });
  await keyOfOwn.ensureLoaded();
  if (!groupId) {
    if (own && keyOfOwn() !== own.publishPublicKey)
      await updateVariable(keyOfOwn, () => own.publishPublicKey);
    return true;
  }
  const publishPublicKey = own?.publishPublicKey ?? keyOfOwn();
  if (publishPublicKey === undefined) return true;
  await packageLoaderOf(dataContext).loadsSettled(packageId); // start hooks may ask before it counts as running
  return runsSameAs(userDataContext, { packageId, publishPublicKey }, dataContext);
}

/**
 * Whether the code that runs here is what the other store has under the id: a release of the same
 * publisher, or the very same build. What the user has made is theirs in any case.
 */
export async function runsSameAs(
  other: DataContext | undefined,
  { packageId, publishPublicKey }: Pick<Package, 'packageId' | 'publishPublicKey'>,
  dataContext: DataContext,
): Promise<boolean> {
  const loader = packageLoaderOf(dataContext);
  const running = loader.getPackageRuntimeState(packageId)?.running;
  const version = await readPackageVersion(dataContext, running?.packageVersionId);
  // The row can have changed, or been exchanged, since the code was started.
  if (!version || !loader.isRunningBuildOf(version)) return false;
  if (verifyPackageAuthorSignature(version, publishPublicKey).valid) return true;
  if (await isOwnBuild(version, dataContext.userContext)) return true;

  const { packageBundleFileHash } = version;
  const same = other && (await PackageVersions(other).list({ packageId, packageBundleFileHash }));
  // Any Writer can store a dev version in a group.
  return !!same?.some(({ versionTag }) => versionTag !== 'dev' || !other?.groupId);
}
