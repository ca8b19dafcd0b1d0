import type { DataContext } from '../../sdk/context/data-context';
import { verifyPackageAuthorSignature } from '../../sdk/data/packages/author';
import type { SelectedVersion } from '../../sdk/package-loading/bundles';
import { versionHashOf } from './bundle-files';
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
  if (isUsersOwn || new Set(sources.map(originOf)).size === 1) return first.dataContext;

  const names = (await Promise.all(sources.map(describePackageToAdd))).map(
    ({ sourceName, sourceDataContextId }) => `${sourceName} (${sourceDataContextId})`,
  );
  const inStore = dataContext.groupId ? ` -c ${dataContext.groupId}` : '';
  throw new Error(
    `Different packages have the id ${packageId}: those of ${names.join(', ')}. Choose one with Get apps, or run: orvel packages install ${packageId} --from <id in brackets>${inStore}`,
  );
}

/**
 * Whose code and updates a copy would get: those of the publisher, or else just this build. A row can name a publisher
 * who has not signed its code, and one without a key takes updates from whoever its feed names first.
 */
function originOf({ row, version }: SelectedVersion): string {
  const { publishPublicKey: key, updateUrl } = row;
  const isPublishers = verifyPackageAuthorSignature(version, key).valid;
  return JSON.stringify([key || updateUrl, isPublishers || versionHashOf('', version)]);
}
