import { dataContextOfTable } from '../../context/current';
import type { DataContext } from '../../context/data-context';
import type { Table } from '../../orm/table/table';
import { orvelCorePublishPublicKey } from '../../system/core-package';
import { orvelCorePackageId } from '../../system/ids';
import { GroupMemberRole } from '../../system/levels';
import { deepEqual } from '../../util/deep-equal';
import { followerOf } from '../authority/followers';
import { groupSigner } from '../authority/queries';
import { pastVersionsOf } from '../groups/versions-source';
import type { Unsigned } from '../signing/signed-save';
import { isRevokedPublisherKey } from './author';
import type { Package } from './packages';

/** The fields that decide whose code an app gets next. */
const UPDATE_SETTINGS = [
  'publishPublicKey',
  'updateUrl',
  'versionFollowRange',
  'followVersionTags',
  'remoteRepo',
] as const;

/** Whether the version that the row selects may run in this store. */
export async function isPackageRowAdminSigned(
  row: Package,
  dataContext: DataContext,
): Promise<boolean> {
  if (!dataContext.groupId) return true;
  if (row.packageId === orvelCorePackageId) return isCorePublisherKey(row.publishPublicKey);
  return isAdminSigned(row, dataContext);
}

/** Whether somebody who is an Admin now has signed the row for this very group. */
export async function isAdminSigned(
  row: Pick<Package, 'signature' | 'signedContextId'>,
  dataContext: DataContext,
): Promise<boolean> {
  if (row.signedContextId !== dataContext.groupId) return false;
  const signer = groupSigner(await followerOf(dataContext).current(), row);
  return signer !== undefined && signer.signerRole >= GroupMemberRole.Admin;
}

/** The row as an Admin signed it last. Later versions may be a Writer's, or forged. */
export async function readLastApproved(
  packages: Table<Package>,
  packageId: string,
): Promise<Package | undefined> {
  const dataContext = await dataContextOfTable(packages);
  for (const row of await pastVersionsOf(packages, packageId)) {
    if (await isPackageRowAdminSigned(row, dataContext)) return row;
  }
  return undefined;
}

/**
 * The row as the user is to sign it. Any Writer can delete an approved app and add another row under its id, with a key and
 * a feed of their own, which an Admin's signature would approve. So of the update settings only those count that the
 * user has changed since reading the row, and the others are as an Admin had them last. An app that is new to the Admins
 * takes no updates until one installs it: a new name alone must not bring its code to all members.
 */
export async function keepApprovedUpdates(
  packages: Table<Package>,
  row: Unsigned<Package>,
  stored: Package | undefined,
  isInstall = false,
): Promise<Unsigned<Package>> {
  const read = await findVersionRead(packages, row, stored);
  if (!read || !(await isForUserToApprove(packages, read))) return row;
  const approved = await readLastApproved(packages, row.packageId);
  if (!approved && (isInstall || row.activePackageVersionId)) return row;
  const settled = approved ?? { ...read, versionFollowRange: undefined };
  const unchanged = UPDATE_SETTINGS.filter((name) => deepEqual(row[name], read[name]));
  return { ...row, ...Object.fromEntries(unchanged.map((name) => [name, settled[name]])) };
}

/** Whether the user is an Admin, and none has signed the row. */
async function isForUserToApprove(packages: Table<Package>, row: Package): Promise<boolean> {
  const dataContext = await dataContextOfTable(packages);
  const { groupId, userContext } = dataContext;
  if (!groupId || (await isPackageRowAdminSigned(row, dataContext))) return false;
  const { roles } = await followerOf(dataContext).current();
  return (roles.get(userContext.userId) ?? 0) >= GroupMemberRole.Admin;
}

/** Finds the row as the user has read it, which others may have replaced since. None for one from another store. */
async function findVersionRead(
  packages: Table<Package>,
  row: Unsigned<Package>,
  stored: Package | undefined,
): Promise<Package | undefined> {
  const { packageId, signature, signedContextId } = row;
  if (!signature || signature === stored?.signature) return stored;
  if (signedContextId !== packages.groupId) return undefined;
  const versions = await pastVersionsOf(packages, packageId);
  return versions.find((version) => version.signature === signature) ?? { ...row, signature };
}

function isCorePublisherKey(publicKey: string): boolean {
  if (!orvelCorePublishPublicKey) return false;
  return publicKey === orvelCorePublishPublicKey || isRevokedPublisherKey(publicKey);
}
