import { getDefaultDataContext } from '../../../sdk/context/current';
import type { DataContext } from '../../../sdk/context/data-context';
import { type Package, Packages } from '../../../sdk/data/packages/packages';
import { packagePrefsVar, readPackagePrefs } from '../../../sdk/data/packages/preferences';
import { type PackageVersion, PackageVersions } from '../../../sdk/data/packages/versions';
import type { Subscription } from '../../../sdk/events/events';
import { assertPackageVersionRunnable } from '../../../sdk/package-loading/runnable';
import { errorMessage } from '../../../sdk/util/errors';

export type NamedPackage = Pick<Package, 'packageId' | 'name'>;

export interface RunnableVersion {
  pv: PackageVersion;
  dataContext: DataContext;
}

/** The version whose screens may run: this device's choice, or else the store's. */
export async function resolveRunnableVersion(
  owner: NamedPackage,
): Promise<RunnableVersion | undefined> {
  try {
    return await findRunnableVersion(owner);
  } catch (error) {
    console.warn(`Not showing ${owner.name}: ${errorMessage(error)}`);
    return undefined;
  }
}

/** The version whose screens may run. Fails with the reason why it may not. */
export async function findRunnableVersion({
  packageId,
}: NamedPackage): Promise<RunnableVersion | undefined> {
  const dataContext = await getDefaultDataContext();
  const row = await Packages(dataContext).get(packageId);
  if (!row || row.disabled) return undefined;
  const chosenId = await readDeviceChoice(packageId);
  const versionId = chosenId || row.activePackageVersionId;
  const pv = versionId ? await PackageVersions(dataContext).get(versionId) : undefined;
  if (!pv) return undefined;
  if (pv.versionTag === 'dev' && !chosenId) {
    throw new Error(
      `Only a dev version (v${pv.version}) is selected; activate it on this device to run it`,
    );
  }
  await assertPackageVersionRunnable(row, pv, dataContext);
  return { pv, dataContext };
}

/** Tells when the row of a selected version arrives or changes, as a new dev build makes it do. */
export function onSelectedPackageVersionChanged(
  callback: (packageId: string) => void,
): Subscription {
  return PackageVersions().dataChanged.subscribe(({ op, dataObject }) => {
    const { packageId, packageVersionId } = dataObject;
    if (op === 'delete' || !packageId) return;
    readSelectedVersionId(packageId)
      .then((selectedId) => selectedId === packageVersionId && callback(packageId))
      .catch((error) =>
        console.warn(`Couldn't check a package version change for ${packageId}`, error),
      );
  });
}

/** Answers a function that starts to watch a package, once, for another choice of this device. */
export function deviceChoiceWatcher(
  onChange: (packageId: string) => void,
): (packageId: string) => void {
  const watchedIds = new Set<string>();
  return (packageId) => {
    if (watchedIds.has(packageId)) return;
    watchedIds.add(packageId);
    void readDeviceChoice(packageId).then((first) => {
      let known = first;
      packagePrefsVar(packageId).subscribe((prefs) => {
        const choice = prefs?.activePackageVersionId;
        if (choice === known) return;
        known = choice;
        onChange(packageId);
      });
    });
  };
}

async function readSelectedVersionId(packageId: string): Promise<string | undefined> {
  const row = await Packages().get(packageId);
  return row && ((await readDeviceChoice(packageId)) || row.activePackageVersionId);
}

/** A choice that cannot be read counts as none. */
function readDeviceChoice(packageId: string): Promise<string | undefined> {
  return readPackagePrefs(packageId).then(
    (prefs) => prefs.activePackageVersionId,
    () => undefined,
  );
}
