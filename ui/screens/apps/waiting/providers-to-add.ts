import type { PackageToAdd } from '../../../../sdk/contracts/system/packages-shape';
import { missingContractLabel } from '../../../../sdk/package-loading/requirements';

export interface AddPlan {
  /** The packages to add, each after those that it needs, so the wanted one is last. */
  add: PackageToAdd[];
  /** The names of the contracts that none of the user's groups can provide. */
  unmet: string[];
}

export function providersToAdd(wanted: PackageToAdd): AddPlan {
  const add: PackageToAdd[] = [];
  const unmet = new Set<string>();
  const visitedIds = new Set<string>();

  function visit(entry: PackageToAdd): void {
    if (visitedIds.has(entry.packageId)) return;
    visitedIds.add(entry.packageId);
    for (const need of entry.missing ?? []) {
      const provider = need.toAdd.find(({ unsupportedHere, cycle }) => !unsupportedHere && !cycle);
      if (provider) visit(provider);
      else if (need.installed.length === 0) unmet.add(missingContractLabel(need));
    }
    add.push(entry);
  }

  visit(wanted);
  return { add, unmet: [...unmet] };
}
