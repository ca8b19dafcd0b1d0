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
  // The stored tag counts too, or a Writer could replace a release by calling it a dev version.
  const isDev = incoming.versionTag === 'dev' && (!stored || stored.versionTag === 'dev');
  if (!isDev && isReleasedByCorePublisher(incoming)) return;
  await checkSignedOrder(TABLE, stored, incoming, options);

  const signerRole = await roleBehind(TABLE, incoming, options);
  if (isDev && signerRole < GroupMemberRole.Writer) {
    throw writeNotAuthorized(TABLE, 'only a Writer can add a dev version');
  }
  if (!isDev && signerRole < GroupMemberRole.Admin) {
    throw writeNotAuthorized(TABLE, 'only an Admin can release a version');
  }
};

function isReleasedByCorePublisher(version: PackageVersion): boolean {
  if (version.packageId !== orvelCorePackageId || !orvelCorePublishPublicKey) return false;
  return verifyPackageAuthorSignature(version, orvelCorePublishPublicKey).valid;
}
