// A package's views are loaded when the first of them is shown, and again when its version changes.
import { Packages } from '../../../sdk/data/packages/packages';
import { debounceByArgs } from '../../../sdk/util/debounce-by-args';
import { packagesContract } from '../../clients/packages';
import { type IOrvelUI, orvelUIsById, packageReloaded } from '../routes/registry';
import { RELOAD_DELAY_MS, readBundle, runBundle } from './bundle-text';
import {
  deviceChoiceWatcher,
  type NamedPackage,
  onSelectedPackageVersionChanged,
  resolveRunnableVersion,
} from './runnable-version';

export interface UIBundleOptions {
  /** The bundle's text, if reading it has begun already. */
  read?: Promise<string>;
  /** Without it, the selected version. */
  servingPackageVersionId?: string;
  /** Without it, a load of the same version is shared, also one that has failed. */
  force?: boolean;
}

interface Load {
  servingPackageVersionId?: string;
  completion?: Promise<void>;
}

const loadsByPackageId = new Map<string, Load>();
const readFileIdsByPackageId = new Map<string, string | undefined>();
const reloadUIBundle = debounceByArgs((packageId: string) => {
  reload(packageId).catch((error) =>
    console.warn(`Couldn't reload the UI of package ${packageId}`, error),
  );
}, RELOAD_DELAY_MS);
const watchDeviceChoice = deviceChoiceWatcher(reloadUIBundle);

export async function loadUIBundle(
  owner: NamedPackage,
  { read, servingPackageVersionId, force }: UIBundleOptions = {},
): Promise<void> {
  const earlier = loadsByPackageId.get(owner.packageId);
  if (earlier && earlier.servingPackageVersionId === servingPackageVersionId && !force) {
    return earlier.completion;
  }
  const load: Load = { servingPackageVersionId };
  loadsByPackageId.set(owner.packageId, load);
  watchDeviceChoice(owner.packageId);
  load.completion = runLoad(owner, load, read ?? readUIBundle(owner, servingPackageVersionId));
  return load.completion;
}

export function hasUIBundleLoad(packageId: string): boolean {
  return loadsByPackageId.has(packageId);
}

/** Empty when there is no version that may run, or it has no views. */
export async function readUIBundle(
  owner: NamedPackage,
  servingPackageVersionId?: string,
): Promise<string> {
  const version = await resolveRunnableVersion(owner, servingPackageVersionId);
  readFileIdsByPackageId.set(owner.packageId, version?.pv.uiBundleFileId);
  return version ? readBundle(version, 'ui') : '';
}

export function reloadUIBundlesOnChange(): void {
  function reloadIfLoaded(packageId: string): void {
    if (hasUIBundleLoad(packageId)) reloadUIBundle(packageId);
  }
  Packages().dataChanged.subscribe(({ dataObject }) => reloadIfLoaded(dataObject.packageId), {
    onReconnect: () => Promise.all([...loadsByPackageId.keys()].map(reloadIfOutdated)),
  });
  onSelectedPackageVersionChanged(reloadIfLoaded);
}

async function runLoad(
  { packageId, name }: NamedPackage,
  load: Load,
  read: Promise<string>,
): Promise<void> {
  console.log(`loading ui bundle for ${name}`);
  const startMs = Date.now();
  await Promise.allSettled([read]);
  // Run now, an overtaken load would put the older views in place of the newer.
  const newest = loadsByPackageId.get(packageId);
  if (newest !== load) return newest?.completion;
  try {
    const text = await read;
    await runBundle<{ uis?: IOrvelUI[] }>(text, 'exportUIs', ({ uis = [] }) => {
      for (const ui of uis) orvelUIsById.set(ui.orvelUIId, ui);
    });
    const sizeKB = Math.round(text.length / 1000);
    console.log(`finished loading ui bundle for ${name}: ${Date.now() - startMs}ms, ${sizeKB} KB`);
  } catch (error) {
    console.error(`Error while loading ui module for ${name}`, error);
    throw error;
  }
}

/** A view that is loaded again starts afresh, and what was typed into it is gone. */
async function reloadIfOutdated(packageId: string): Promise<void> {
  const row = await Packages().get(packageId);
  const { servingPackageVersionId } = loadsByPackageId.get(packageId) ?? {};
  const version = row && (await resolveRunnableVersion(row, servingPackageVersionId));
  const isCurrent = version?.pv.uiBundleFileId === readFileIdsByPackageId.get(packageId);
  if (version && !isCurrent) reloadUIBundle(packageId);
}

async function reload(packageId: string): Promise<void> {
  const row = await Packages().get(packageId);
  if (!row) return;
  const servingPackageVersionId = loadsByPackageId.get(packageId)?.servingPackageVersionId;
  const version = await resolveRunnableVersion(row, servingPackageVersionId);
  if (version) await hostRuns(packageId, version.pv.packageVersionId);
  await loadUIBundle(row, { servingPackageVersionId, force: true });
  console.log(`reloaded UI bundle for ${row.name}`);
  packageReloaded(Date.now());
}

const HOST_PATIENCE_MS = 30_000;

/** Views that come before their tools find no provider, and do not ask again. */
function hostRuns(packageId: string, packageVersionId: string): Promise<void> {
  const { runtimeStates } = packagesContract.observables;
  return new Promise((resolve) => {
    const isRunning = () =>
      runtimeStates()?.[packageId]?.running?.packageVersionId === packageVersionId;
    if (isRunning()) return resolve();
    const end = () => {
      clearTimeout(timer);
      subscription.dispose();
      resolve();
    };
    const timer = setTimeout(end, HOST_PATIENCE_MS);
    const subscription = runtimeStates.subscribe(() => isRunning() && end());
  });
}
