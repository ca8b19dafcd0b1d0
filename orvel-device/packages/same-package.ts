// Any group can have a package under any id, so an id alone does not say whose code it is. What a
// user keeps for a package outside its store, a folder or a secret, must not reach another's.
import type { DataContext } from '../../sdk/context/data-context';
import { Packages } from '../../sdk/data/packages/packages';
import { runsSameAs } from '../../sdk/package-loading/same-code';

/** Whether a package of this store may use a folder that the user has granted to it for that group. */
export async function isPackageOfGroup(
  dataContext: DataContext,
  packageId: string,
  groupId: string,
): Promise<boolean> {
  // A package in the personal store may use the folders of every group: only the user can have put it there.
  if (!dataContext.groupId || dataContext.groupId === groupId) return true;
  const { userDataContext, groupDataContexts } = dataContext.userContext;
  for (const other of [groupDataContexts.get(groupId), userDataContext]) {
    const row = other && (await Packages(other).get(packageId));
    if (row && (await runsSameAs(other, row, dataContext))) return true;
  }
  return false;
}
