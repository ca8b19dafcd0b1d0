import type { DataContext } from '../../sdk/context/data-context';
import type { UserContext } from '../../sdk/context/user-context';
import { getUserRole } from '../../sdk/data/authority/authority';
import { type Package, Packages } from '../../sdk/data/packages/packages';
import { type PackageVersion, PackageVersions } from '../../sdk/data/packages/versions';
import { GroupMemberRole } from '../../sdk/system/levels';
import { KeyedQueue } from '../../sdk/util/keyed-queue';
import { isAdminSigned, isPackageRowAdminSigned } from '../../sdk/write-checks/packages';
import { deletedAt } from '../store/past-versions';

/** The order in which a package is looked for: the personal store, then the groups'. */
export function packageDataContexts(userContext: UserContext): DataContext[] {
  return [userContext.userDataContext, ...userContext.groupDataContexts.values()];
}

export function otherDataContexts(dataContext: DataContext): DataContext[] {
  return packageDataContexts(dataContext.userContext).filter((other) => other !== dataContext);
}

/** In the personal store the user has every role. */
export async function hasRole(
  { groupId, userContext }: DataContext,
  role: GroupMemberRole,
): Promise<boolean> {
  return !groupId || (await getUserRole(groupId, userContext.userId, userContext)) >= role;
}

/** A selection runs only under an Admin's signature, which a Writer's save would replace for everybody. */
export async function mayResign(dataContext: DataContext, row: Package): Promise<boolean> {
  return !row.activePackageVersionId || hasRole(dataContext, GroupMemberRole.Admin);
}

/** Any Writer may add such a row under any id, with a key and a feed of their own choosing. */
export async function isWritersProposal(row: Package, dataContext: DataContext): Promise<boolean> {
  return !row.activePackageVersionId && !(await isPackageRowAdminSigned(row, dataContext));
}

/** Any Writer may store a dev version, also in place of one that an Admin has selected. */
export async function isApprovedVersion(
  version: PackageVersion,
  dataContext: DataContext,
): Promise<boolean> {
  const needsNone = !dataContext.groupId || version.versionTag !== 'dev';
  return needsNone || isAdminSigned(version, dataContext);
}

/** Whether somebody has deleted the version from this store after `decidedAt`, when its author released it. */
export async function isDeletedSince(
  dataContext: DataContext,
  { packageVersionId }: Pick<PackageVersion, 'packageVersionId'>,
  decidedAt = 0,
): Promise<boolean> {
  return ((await deletedAt(PackageVersions(dataContext), packageVersionId)) ?? 0) > decidedAt;
}

export async function requirePackage(
  dataContext: DataContext,
  packageId: string,
): Promise<Package> {
  const row = await Packages(dataContext).get(packageId);
  if (!row) throw new Error(`Package ${packageId} not found`);
  return row;
}

const turnsByDataContext = new WeakMap<DataContext, KeyedQueue>();

/**
 * Changes to one package of one store take turns. Each reads rows, saves them whole and loads, so
 * two at once would undo each other's writes and overtake each other's loads. Turns don't nest.
 */
export function inPackageTurn<Result>(
  dataContext: DataContext,
  packageId: string,
  work: () => Promise<Result>,
): Promise<Result> {
  const turns = turnsByDataContext.get(dataContext) ?? new KeyedQueue();
  turnsByDataContext.set(dataContext, turns);
  return turns.run(packageId, work);
}
