import type { DataContext } from '../../context/data-context';
import { groupUserVar, type PersistentVar } from '../settings/persistent-var';
import { packageOfVariable } from './preferences';

const TRUST_NAME = 'trustInPackage';

/** Why a group's privileged package does not run yet: others have chosen it. */
export const NEEDS_TRUST =
  'This package can do all that you can on all your computers. It starts once you open it, or activate a version of it.';

/** The user's word that a group's package may do all that they can. It lies where only they can write. */
export function trustInPackage(packageId: string, group: DataContext): PersistentVar<boolean> {
  return groupUserVar(`${TRUST_NAME}_${packageId}`, { defaultValue: false, dataContext: group });
}

/** The package and group that a variable's row is about, if it is the user's trust in a package. */
export function trustedPackageOf(rowName: string) {
  return packageOfVariable(rowName, TRUST_NAME);
}
