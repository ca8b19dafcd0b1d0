/*
 * Decides whether a package version may be stored in a group. A dev version needs a Writer behind
 * it and a release an Admin, while a release signed with the core publisher's key needs no member
 * at all. Signed order is settled before the role is looked up.
 */
import { verifyPackageAuthorSignature } from '../data/packages/author';
import type { PackageVersion } from '../data/packages/versions';
import { writeNotAuthorized } from '../data/write-check';
import type { TableWriteCheck } from '../orm/types';
import { orvelCorePublishPublicKey } from '../system/core-package';
import { orvelCorePackageId } from '../system/ids';
import { GroupMemberRole } from '../system/levels';
import { roleBehind } from './counted-signer';
import { checkSignedOrder } from './signed-order';

const TABLE = 'PackageVersions';

export const checkPackageVersion: TableWriteCheck<PackageVersion> = async (
  stored,
  incoming,
  options,
) => {
  if (!options.dataContext.groupId) return;
  if (!incoming) return checkSignedOrder(TABLE, stored, incoming, options);
  const isDev = incoming.versionTag === 'dev';
  // Whichever came later: else a Writer could take a release away by storing a dev version in its place.
  if (isDev && stored && stored.versionTag !== 'dev') {
    throw writeNotAuthorized(TABLE, 'a release never becomes a dev version again');
  }
  // Returns before the order and role checks, so neither applies to a core release. A dev version
  // never takes this way out, even for the core package.
  if (!isDev && isReleasedByCorePublisher(incoming)) return;
  await checkSignedOrder(TABLE, stored, incoming, options);

  // Somebody who counts only as a former member comes back as Writer, which is enough for a dev
  // version but not for a release.
  const signerRole = await roleBehind(TABLE, incoming, options);
  if (isDev && signerRole < GroupMemberRole.Writer) {
    throw writeNotAuthorized(TABLE, 'only a Writer can add a dev version');
  }
  if (!isDev && signerRole < GroupMemberRole.Admin) {
    throw writeNotAuthorized(TABLE, 'only an Admin can release a version');
  }
};

export function isReleasedByCorePublisher(version: PackageVersion): boolean {
  if (version.packageId !== orvelCorePackageId || !orvelCorePublishPublicKey) return false;
  return verifyPackageAuthorSignature(version, orvelCorePublishPublicKey).valid;
}
