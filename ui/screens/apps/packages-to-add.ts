// The packages that the user has in other groups and the active one lacks.
import { useRef } from 'react';
import type { PackageToAdd } from '../../../sdk/contracts/system/packages-shape';
import { resolveAppColor } from '../../../sdk/system/app-colors';
import { groupBy } from '../../../sdk/util/group-by';
import { joinNames } from '../../../sdk/util/text';
import { sleep } from '../../../sdk/util/timers';
import { useHostQuery } from '../../base/hooks/use-live-query';
import { acceptsAllRights } from '../../clients/package-versions';
import { packagesContract } from '../../clients/packages';
import { DEFAULT_APP_ICON } from '../../navigation/apps/app-catalog';
import type { AppLook } from './app-icon';

export interface PackageDisplay extends AppLook {
  title: string;
  noScreen: boolean;
}

export interface SourceGroup extends Pick<PackageToAdd, 'sourceDataContextId' | 'sourceName'> {
  packages: PackageToAdd[];
}

/** The list reads every store, which can wait until the window has started. */
const FIRST_LOAD_DELAY_MS = 1500;

export function usePackagesToAdd() {
  const firstLoad = useRef<Promise<void>>(undefined);
  return useHostQuery({
    async read() {
      firstLoad.current ??= sleep(FIRST_LOAD_DELAY_MS);
      await firstLoad.current;
      return (await packagesContract.tools.listPackagesToAdd()).packages;
    },
  });
}

/** A package that several groups offer counts once. */
export function countAddable(packages: readonly PackageToAdd[] = []): number {
  const supported = packages.filter(({ unsupportedHere }) => !unsupportedHere);
  return new Set(supported.map(({ packageId }) => packageId)).size;
}

/** Asks before packages are added that run without a sandbox: once for all that are added together. */
export async function mayAdd(items: readonly PackageToAdd[]): Promise<boolean> {
  const titles = items
    .filter(({ isSandboxed }) => !isSandboxed)
    .map((item) => packageToAddDisplay(item).title);
  return titles.length === 0 || acceptsAllRights(joinNames(titles));
}

/** Copies a package into the active group. Answers a warning if it does not run there, or not everywhere. */
export async function addPackage({
  packageId,
  sourceDataContextId,
}: PackageToAdd): Promise<string | undefined> {
  const { warning } = await packagesContract.tools.installPackage({
    packageId,
    fromDataContextId: sourceDataContextId,
  });
  return warning;
}

/** How a package presents itself. One with a single app goes by that app's name. */
export function packageToAddDisplay({
  packageId,
  name,
  appNavs = [],
}: Pick<PackageToAdd, 'packageId' | 'name'> & Partial<PackageToAdd>): PackageDisplay {
  const [first] = appNavs;
  return {
    title: first && appNavs.length === 1 ? first.displayName || first.name : name,
    iconClassName: first?.iconClassName || DEFAULT_APP_ICON,
    color: resolveAppColor(packageId, first ?? { name }),
    noScreen: !first,
  };
}

export function groupBySource(packages: readonly PackageToAdd[]): SourceGroup[] {
  const titleOf = (item: PackageToAdd) => packageToAddDisplay(item).title;
  const packagesBySourceId = groupBy(packages, (item) => item.sourceDataContextId);
  return [...packagesBySourceId].map(([sourceDataContextId, items]) => ({
    sourceDataContextId,
    sourceName: items[0]!.sourceName,
    packages: items.toSorted((a, b) => titleOf(a).localeCompare(titleOf(b))),
  }));
}
