// Any group can have a package under any id, so an id alone does not say whose code it is. What a
// user keeps for a package outside its store, a folder or a secret, must not reach another's.
import type { DataContext } from '../../sdk/context/data-context';
import { pastVersionsOf } from '../../sdk/data/groups/versions-source';
import { type Package, Packages } from '../../sdk/data/packages/packages';
import { deviceVar } from '../../sdk/data/settings/persistent-var';
import { updateVariable } from '../../sdk/data/settings/update-variable';
import { runsAsOwner, runsSameAs } from '../../sdk/package-loading/same-code';
import { otherDataContexts } from './contexts';

/** Whether a package of this store may use a folder that the user has granted to it for that group. */
export async function isPackageOfGroup(
  dataContext: DataContext,
  packageId: string,
  groupId: string,
): Promise<boolean> {
  // Only the user puts a package into the personal store.
  if (!dataContext.groupId || dataContext.groupId === groupId) return true;
  const { userDataContext, groupDataContexts } = dataContext.userContext;
  for (const other of [groupDataContexts.get(groupId), userDataContext]) {
    const row = other && (await Packages(other).get(packageId));
    if (row && (await runsSameAs(other, row, dataContext))) return true;
  }
  return false;
}

/**
 * Whether a package of this store may use the secrets that the user entered under its id before it was noted for which
 * package. They belong to the user's own, or else to the first that has used one, unless there are several.
 */
export async function ownsPackageSecrets(
  dataContext: DataContext,
  packageId: string,
): Promise<boolean> {
  const { groupId, dataContextId, userContext } = dataContext;
  const { userDataContext } = userContext;
  const own = groupId && (await Packages(userDataContext).get(packageId));
  if (own) return runsSameAs(userDataContext, own, dataContext);
  const owner = deviceVar(`packageSecretsOwner_${packageId}`, {
    defaultValue: { dataContextId: '', publishPublicKey: '' },
    userContext,
  });
  await owner.ensureLoaded();
  const known = owner();
  if (known.dataContextId) return runsAsOwner(dataContext, packageId, known);
  for (const other of groupId ? otherDataContexts(dataContext) : []) {
    const row = await readPackageWithSecrets(other, packageId);
    if (row?.activePackageVersionId && !(await runsSameAs(other, row, dataContext))) return false;
  }
  const { publishPublicKey = '' } = (await Packages(dataContext).get(packageId)) ?? {};
  await updateVariable(owner, () => ({ dataContextId, publishPublicKey }));
  return true;
}

/** The user's secrets stay when they uninstall a package of their own, which they can put back. */
async function readPackageWithSecrets(
  store: DataContext,
  packageId: string,
): Promise<Package | undefined> {
  const packages = Packages(store);
  const row = await packages.get(packageId);
  return row ?? (store.groupId ? undefined : (await pastVersionsOf(packages, packageId))[0]);
}
