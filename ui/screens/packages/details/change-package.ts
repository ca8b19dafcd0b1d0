import { type Package, Packages } from '../../../../sdk/data/packages/packages';

/** Puts the changes on the row as it is now: an older copy would undo the group's version choice. */
export async function changePackage(packageId: string, changes: Partial<Package>): Promise<void> {
  const current = await Packages().get(packageId);
  if (!current) throw new Error('Package not found');
  await Packages().signAndSave({ ...current, ...changes });
}
