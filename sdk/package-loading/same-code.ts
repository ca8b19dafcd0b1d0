import type { DataContext } from '../context/data-context';
import { packageLoaderOf } from '../contracts/catalog/describe';
import { verifyPackageAuthorSignature } from '../data/packages/author';
import { type Package, Packages } from '../data/packages/packages';
import { PackageVersions } from '../data/packages/versions';
import { userVar } from '../data/settings/persistent-var';
import { updateVariable } from '../data/settings/update-variable';
import { UNASKED } from '../orm/unasked';
import { deepEqual } from '../util/deep-equal';
import { readPackageVersion } from './package-load';
import { isOwnBuild } from './users-choice';

/** The package for which a secret or a variable of the user was noted, and the store that it is in. */
export type NotedPackage = Pick<Package, 'publishPublicKey'> & { dataContextId: string };

/**
 * Whether a package of this store may use the variables that the user keeps under its id for all stores. They belong to
 * the user's own package, or else to the first that has used them, also once it is uninstalled. Any group can have other
 * code under that id.
 */
export async function sharesUsersVariables(
  dataContext: DataContext,
  packageId: string,
): Promise<boolean> {
  const { groupId, userContext } = dataContext;
  const { userDataContext } = userContext;
  const own = await Packages(userDataContext).get(packageId);
  const noted = userVar<NotedPackage>(`packageVariablesOwner_${packageId}`, {
    decidedBy: UNASKED,
    userContext,
  });
  await noted.ensureLoaded();
  const first = own ?? (await Packages(dataContext).get(packageId));
  const known = own ? undefined : noted();
  const entitled = known ?? (first && noteOf(own ? userDataContext : dataContext, first));
  // The user's own package takes the variables from nobody for good until it has used one.
  if (entitled && !(own && groupId) && !deepEqual(entitled, noted()))
    await updateVariable(noted, () => entitled);
  return !entitled || runsAsNoted(dataContext, packageId, entitled);
}

/** Whether the package of this store is the one that was noted, or runs the same code. */
export async function runsAsNoted(
  dataContext: DataContext,
  packageId: string,
  noted: NotedPackage,
): Promise<boolean> {
  const { groupId, dataContextId, userContext } = dataContext;
  // The user has chosen themselves what runs in the personal store.
  if (!groupId || noted.dataContextId === dataContextId) return true;
  await packageLoaderOf(dataContext).loadsSettled(packageId); // start hooks may ask before it counts as running
  const { userId, userDataContext, groupDataContexts } = userContext;
  const isOwn = noted.dataContextId === userId;
  const store = isOwn ? userDataContext : groupDataContexts.get(noted.dataContextId);
  return runsSameAs(store, { packageId, ...noted }, dataContext);
}

function noteOf({ dataContextId }: DataContext, { publishPublicKey }: Package): NotedPackage {
  return { dataContextId, publishPublicKey };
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
  // A group's dev version does not count: any Writer can store one.
  return !!same?.some(({ versionTag }) => versionTag !== 'dev' || !other?.groupId);
}
