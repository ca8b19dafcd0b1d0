import type { DataContext } from '../../sdk/context/data-context';
import { verifyPackageAuthorSignature } from '../../sdk/data/packages/author';
import type { Package } from '../../sdk/data/packages/packages';
import type { SelectedVersion } from '../../sdk/package-loading/bundles';
import { describePackageToAdd, findPackagesToAdd } from './descriptions';
import { findRemovedPackage } from './removed-packages';

/**
 * The store to copy a package from when only its id is given: the personal one, or else a group. Any group can have other
 * code under that id, or have its updates come from somebody else, so where the sources differ, the user must name one.
 */
export async function findInstallSource(
  dataContext: DataContext,
  packageId: string,
): Promise<DataContext> {
  const offers = (await findPackagesToAdd(dataContext)).filter(
    ({ row }) => row.packageId === packageId,
  );
  const removed = await findRemovedPackage(dataContext, packageId);
  const sources = removed ? [...offers, removed] : offers;
  const [first] = sources;
  if (!first) throw new Error(`Package ${packageId} was not found in any of your groups`);
  const isUsersOwn = first.dataContext === dataContext.userContext.userDataContext;
  const isSame = (other: SelectedVersion) =>
    isSameCode(first, other) && hasSamePublisher(first.row, other.row);
  if (isUsersOwn || sources.every(isSame)) return first.dataContext;

  const names = (await Promise.all(sources.map(describePackageToAdd))).map(
    ({ sourceName, sourceDataContextId }) => `${sourceName} (${sourceDataContextId})`,
  );
  const inStore = dataContext.groupId ? ` -c ${dataContext.groupId}` : '';
  throw new Error(
    `Different packages have the id ${packageId}: those of ${names.join(', ')}. Choose one with Get apps, or run: orvel packages install ${packageId} --from <id in brackets>${inStore}`,
  );
}

/** Releases of one publisher, or the very same build. A row can name a publisher who has not signed its code. */
function isSameCode(first: SelectedVersion, { version: other }: SelectedVersion): boolean {
  const { row, version } = first;
  const isOfPublisher = (each: typeof version) =>
    verifyPackageAuthorSignature(each, row.publishPublicKey).valid;
  return (
    (isOfPublisher(version) && isOfPublisher(other)) ||
    (version.packageBundleFileHash === other.packageBundleFileHash &&
      version.routesBundleFileHash === other.routesBundleFileHash &&
      version.uiBundleFileHash === other.uiBundleFileHash)
  );
}

/** A copy takes over whose updates come. Without a key, that is whoever the feed names first. */
function hasSamePublisher(first: Package, other: Package): boolean {
  const { publishPublicKey: key, updateUrl } = first;
  return key === other.publishPublicKey && (key !== '' || updateUrl === other.updateUrl);
}
