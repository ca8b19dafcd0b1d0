import type { DataContext } from '../../sdk/context/data-context';
import type { UserContext } from '../../sdk/context/user-context';
import { getUserRole } from '../../sdk/data/authority/authority';
import { storeNameOf } from '../../sdk/data/groups/store-name';
import { isAdminSigned } from '../../sdk/data/packages/approval';
import { type Package, Packages } from '../../sdk/data/packages/packages';
import { type PackageVersion, PackageVersions } from '../../sdk/data/packages/versions';
import type { SaveOptions } from '../../sdk/orm/types';
import { ASKED } from '../../sdk/orm/unasked';
import type { GroupMemberRole } from '../../sdk/system/levels';
import { KeyedQueue } from '../../sdk/util/keyed-queue';
import { deletedAt } from '../store/past-versions';

/** The order in which a package is looked for: the personal store, then the groups'. */
export function packageDataContexts(userContext: UserContext): DataContext[] {
  return [userContext.userDataContext, ...userContext.groupDataContexts.values()];
}

export function otherDataContexts(dataContext: DataContext): DataContext[] {
  return packageDataContexts(dataContext.userContext).filter((other) => other !== dataContext);
}

/** Whether the user has at least this role in the store. In the personal one they have every role. */
export async function hasRole(
  { groupId, userContext }: DataContext,
  role: GroupMemberRole,
): Promise<boolean> {
  return !groupId || (await getUserRole(groupId, userContext.userId, userContext)) >= role;
}

/** Whether a version can be trusted. A group's dev version needs an Admin's signature: any Writer can replace it. */
export async function isApprovedVersion(
  version: PackageVersion,
  dataContext: DataContext,
): Promise<boolean> {
  const needsNone = !dataContext.groupId || version.versionTag !== 'dev';
  return needsNone || isAdminSigned(version, dataContext);
}

/**
 * How to save a release that its author has decided on at `releasedAt`: dated like that decision, so that whoever
 * has deleted it since is right. Nothing for one that was deleted already, which only a new promotion brings back.
 */
export async function releaseSaveOptions(
  dataContext: DataContext,
  { signedAt = 0, activePackageVersionId }: Partial<Package>,
  packageVersionId: string,
  releasedAt = 0,
): Promise<SaveOptions | undefined> {
  const goneAt = await deletedAt(PackageVersions(dataContext), packageVersionId);
  if (goneAt === undefined || goneAt < releasedAt) return { writtenAt: releasedAt };
  // A Writer's delete must not keep an update away, nor the release that the Admins have selected.
  const isWanted = signedAt < releasedAt || activePackageVersionId === packageVersionId;
  return dataContext.groupId && isWanted ? ASKED : undefined;
}

export async function requirePackage(
  dataContext: DataContext,
  packageId: string,
): Promise<Package> {
  const row = await Packages(dataContext).get(packageId);
  if (row) return row;
  const place = await otherPlace(dataContext, (other) => Packages(other).get(packageId));
  throw new Error(`Package ${packageId} not found${place}`);
}

export async function requirePackageVersion(
  dataContext: DataContext,
  packageVersionId: string,
): Promise<PackageVersion> {
  const find = (store: DataContext) => PackageVersions(store).get(packageVersionId);
  const version = await find(dataContext);
  if (version) return version;
  const place = await otherPlace(dataContext, find);
  throw new Error(`Package version ${packageVersionId} not found${place}`);
}

/** Names the store that has it, for who has left out "-c": the build tool prints the next command without that. */
async function otherPlace(
  dataContext: DataContext,
  find: (store: DataContext) => Promise<unknown>,
): Promise<string> {
  for (const other of otherDataContexts(dataContext)) {
    if (!(await find(other).catch(() => undefined))) continue; // a damaged store must not hide the others
    const { userContext, dataContextId, groupId } = other;
    const name = await storeNameOf(userContext, dataContextId);
    return ` here. It is in ${name}: ${groupId ? `add -c ${groupId}` : 'leave out -c'}`;
  }
  return '';
}

const turnsByDataContext = new WeakMap<DataContext, KeyedQueue>();

/** Changes to one package of one store take turns, or two would undo each other's writes. Turns don't nest. */
export function inPackageTurn<Result>(
  dataContext: DataContext,
  packageId: string,
  work: () => Promise<Result>,
): Promise<Result> {
  const turns = turnsByDataContext.get(dataContext) ?? new KeyedQueue();
  turnsByDataContext.set(dataContext, turns);
  return turns.run(packageId, work);
}
