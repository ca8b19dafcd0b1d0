import type { DataContext } from '../../context/data-context';
import { hasIdForm } from '../../util/ids';
import { deviceVar, groupDeviceVar, type PersistentVar } from '../settings/persistent-var';
import { updateVariable } from '../settings/update-variable';
import type { Package } from './packages';
import { PackageVersions } from './versions';

/** The choices that one device has made for a package, in place of its group's. */
export interface PackagePrefs {
  activePackageVersionId?: string;
  /** The tag that the version had when it was activated: a release can't be swapped for a dev build. */
  activePackageVersionTag?: string;
  /** The device took that version by the group's rules, before the group did. Nobody chose it. */
  isAheadOfGroup?: boolean;
  pinned?: boolean;
  followRange?: 'patch' | 'minor' | 'latest';
  followTags?: string;
  /** The version that could not run here, and from which the device fell back to the active one. */
  compatibilityFallbackForPackageVersionId?: string;
}

export interface EffectivePackagePrefs {
  activePackageVersionId?: string;
  isPinned: boolean;
  followRange: NonNullable<PackagePrefs['followRange']>;
  followTags?: string;
}

/** Whether the window has all package folders loaded again each time it loads. */
export const reloadPackagesOnPageRefresh = deviceVar('reloadPackagesOnPageRefresh', {
  defaultValue: true,
});

const PREFS_NAME = 'packagePrefs';

/** This device's choices for a package of that store, or of the active group if none is named. */
export function packagePrefsVar(
  packageId: string,
  dataContext?: DataContext,
): PersistentVar<PackagePrefs> {
  return groupDeviceVar<PackagePrefs>(`${PREFS_NAME}_${packageId}`, {
    defaultValue: {},
    dataContext,
  });
}

/** The package and the store that such a variable is about, read from the name of its row. */
export function packageOfVariable(
  rowName: string,
  variableName = PREFS_NAME,
): { packageId: string; dataContextId: string } | undefined {
  const [name, packageId = '', dataContextId = '', ...rest] = rowName.split('_');
  const isIt = name === variableName && hasIdForm(packageId) && hasIdForm(dataContextId);
  return isIt && rest.length === 0 ? { packageId, dataContextId } : undefined;
}

export async function readPackagePrefs(
  packageId: string,
  dataContext?: DataContext,
): Promise<PackagePrefs> {
  const variable = packagePrefsVar(packageId, dataContext);
  await variable.ensureLoaded();
  return variable() ?? {};
}

/**
 * Changes this device's choices for a package. A member that the patch sets to `undefined` is removed. A pinned device
 * keeps its version, unless the patch has `pinned` too.
 */
export async function updatePackagePrefs(
  packageId: string,
  patch: PackagePrefs,
  dataContext?: DataContext,
): Promise<void> {
  const { activePackageVersionId: versionId, isAheadOfGroup, ...others } = patch;
  // Read first, so that no other write can come between reading the record and storing it.
  const version = versionId ? await PackageVersions(dataContext).get(versionId) : undefined;
  await updateVariable(packagePrefsVar(packageId, dataContext), (current) => {
    const staysPinned = current?.pinned && !('pinned' in patch);
    const selection = 'activePackageVersionId' in patch &&
      !staysPinned && {
        activePackageVersionId: versionId,
        activePackageVersionTag: version?.versionTag,
        isAheadOfGroup,
      };
    const merged = Object.entries({ ...current, ...others, ...selection });
    return Object.fromEntries(merged.filter(([, value]) => value !== undefined));
  });
}

/** Ends this device's own choice of a version, so that it runs what its group has selected. */
export function followGroup(packageId: string, dataContext: DataContext): Promise<void> {
  const noChoice = {
    activePackageVersionId: undefined,
    compatibilityFallbackForPackageVersionId: undefined,
    pinned: undefined,
  };
  return updatePackagePrefs(packageId, noChoice, dataContext);
}

export function getEffectivePackagePrefs(
  row: Pick<Package, 'activePackageVersionId' | 'versionFollowRange' | 'followVersionTags'>,
  prefs?: PackagePrefs,
): EffectivePackagePrefs {
  const range = row.versionFollowRange;
  const followsGroup = Object.keys(prefs ?? {}).length === 0;
  return {
    activePackageVersionId: prefs?.activePackageVersionId ?? row.activePackageVersionId,
    isPinned: prefs?.pinned === true || (followsGroup && range === 'pinned'),
    followRange: prefs?.followRange ?? (range === 'patch' || range === 'minor' ? range : 'latest'),
    followTags: prefs?.followTags ?? row.followVersionTags,
  };
}

export function hasDeviceFollowOverride(prefs?: PackagePrefs): boolean {
  return [prefs?.followRange, prefs?.followTags, prefs?.pinned].some((set) => set !== undefined);
}

/** The folder of the package's source on this device; the empty text while there is none. */
export function packageLocalPathVar(
  packageId: string,
  dataContext?: DataContext,
): PersistentVar<string> {
  return groupDeviceVar(`packageLocalPath_${packageId}`, { defaultValue: '', dataContext });
}

export async function readStoredPackageLocalPath(
  packageId: string,
  dataContext: DataContext,
): Promise<string | undefined> {
  const variable = packageLocalPathVar(packageId, dataContext);
  await variable.ensureLoaded();
  const path: unknown = variable();
  return (typeof path === 'string' && path.trim()) || undefined;
}
