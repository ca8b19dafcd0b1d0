// The packages that the user has in other groups and the active one lacks.
import { useCallback, useEffect, useRef, useState } from 'react';
import type { PackageToAdd } from '../../../sdk/contracts/system/packages-shape';
import { resolveAppColor } from '../../../sdk/system/app-colors';
import { errorMessage } from '../../../sdk/util/errors';
import { groupBy } from '../../../sdk/util/group-by';
import { joinNames } from '../../../sdk/util/text';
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
  const [state, setState] = useState<{ packages?: PackageToAdd[]; loadError?: string }>({});
  const loadCount = useRef(0);
  const firstLoad = useRef(0);

  const refresh = useCallback(async () => {
    // The first load would drop a package that was just added from the open sheet.
    window.clearTimeout(firstLoad.current);
    const loadNumber = ++loadCount.current;
    const outcome = await listPackagesToAdd();
    if (loadNumber === loadCount.current) setState(({ packages }) => ({ packages, ...outcome }));
  }, []);

  useEffect(() => {
    firstLoad.current = window.setTimeout(refresh, FIRST_LOAD_DELAY_MS);
    return () => window.clearTimeout(firstLoad.current);
  }, [refresh]);

  return { ...state, refresh };
}

/** A package that several groups offer counts once. */
export function countAddable(packages: readonly PackageToAdd[] = []): number {
  const supported = packages.filter(({ unsupportedHere }) => !unsupportedHere);
  return new Set(supported.map(({ packageId }) => packageId)).size;
}

/** Asked before `addPackage`, once for all that are added together. */
export async function mayAdd(items: readonly PackageToAdd[]): Promise<boolean> {
  const titles = items
    .filter(({ isSandboxed }) => !isSandboxed)
    .map((item) => packageToAddDisplay(item).title);
  return titles.length === 0 || acceptsAllRights(joinNames(titles));
}

/** Answers why the package does not run in the group, or not everywhere. */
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

/** A package with a single app goes by that app's name. */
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

async function listPackagesToAdd() {
  try {
    return await packagesContract.tools.listPackagesToAdd();
  } catch (error) {
    return { loadError: errorMessage(error) };
  }
}
