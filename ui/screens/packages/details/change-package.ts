import { type Package, Packages } from '../../../../sdk/data/packages/packages';
import { isGroupAdmin } from '../../../clients/package-versions';

/** Puts the changes on the row as it is now: an older copy would undo the group's version choice. */
export async function changePackage(
  packageId: string,
  changes: Partial<Package>,
): Promise<Package> {
  const current = await Packages().get(packageId);
  if (!current) throw new Error('Package not found');
  // A Writer's signature would take the place of the Admin's, and end the approval that goes with it.
  if (current.activePackageVersionId && !(await isGroupAdmin())) {
    throw new Error('Only an admin can change a package that the group runs');
  }
  return Packages().signAndSave({ ...current, ...changes });
}
