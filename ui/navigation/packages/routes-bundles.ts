// Keeps `allPackages` and the route registry in step with the packages of the active store. A
// package that fails is logged and left out; it never holds up the others or the window.
import { getDefaultDataContext } from '../../../sdk/context/current';
import { type Package, Packages } from '../../../sdk/data/packages/packages';
import { PackageVersions } from '../../../sdk/data/packages/versions';
import { lacksFiles, type PackageRuntimeStates } from '../../../sdk/package-loading/runtime-state';
import { debounceByArgs } from '../../../sdk/util/debounce-by-args';
import { KeyedQueue } from '../../../sdk/util/keyed-queue';
import { withTimeout } from '../../../sdk/util/timers';
import { packagesContract } from '../../clients/packages';
import { allPackages } from '../apps/all-packages';
import type { AppPackage } from '../apps/system-apps';
import type { IOrvelUIRoute } from '../routes/match-route';
import { dropOrvelUIRoutes, registerOrvelUIRoute } from '../routes/registry';
import { RELOAD_DELAY_MS, readBundle, runBundle } from './bundle-text';
import { consentToApps, mayRunScreens } from './consent';
import { closeRemovedApp } from './removed-app';
import {
  deviceChoiceWatcher,
  type NamedPackage,
  onSelectedPackageVersionChanged,
  type RunnableVersion,
  resolveRunnableVersion,
} from './runnable-version';

/** The window opens without the apps whose files another device has yet to send: a slow link takes hours. */
const ROUTES_PATIENCE_MS = 3000;

interface LoadedRoutes {
  fileId?: string;
  routes: readonly IOrvelUIRoute[];
  /** Numbers the latest load that has asked for these routes. */
  loadNumber: number;
}

const { runtimeStates } = packagesContract.observables;
/** The queue in which one package's steps take turns: no older entry or bundle lands after a newer. */
const stepsByPackageId = new KeyedQueue();
const loadedRoutesByPackageId = new Map<string, LoadedRoutes>();
let loadCount = 0;
/** The versions whose apps the launcher shows. */
const versionIdsByPackageId = new Map<string, string | undefined>();
const watchDeviceChoice = deviceChoiceWatcher(refreshAppEntry);
const reloadRoutesBundle = debounceByArgs(
  (packageId: string) =>
    inTurn(packageId, async () => {
      const row = await Packages().get(packageId);
      if (row && !row.disabled) await loadRoutesBundle(row);
    }),
  RELOAD_DELAY_MS,
);

let firstLoad: Promise<void> | undefined;

/** Loads the routes of every package, and follows their changes from then on. Later calls do nothing. */
export async function loadAllRoutes(): Promise<true | undefined> {
  if (firstLoad !== undefined) return undefined;
  firstLoad = loadInstalledPackages();
  // Subscribed to before the load ends: the host may be installing a package while the window starts.
  Packages().dataChanged.subscribe(
    ({ dataObject }) => {
      if (dataObject.packageId) refreshAppEntry(dataObject.packageId);
    },
    { onReconnect: refreshAllEntries },
  );
  onSelectedPackageVersionChanged(refreshAppEntry);
  await firstLoad;
  runtimeStates.subscribe(followHost);
  followHost(runtimeStates());
  const store = await getDefaultDataContext();
  if (store.groupId) consentToApps(store).subscribe(loadMissedRoutes);
  return true;
}

async function loadInstalledPackages(): Promise<void> {
  const rows = await listInstalledPackages();
  for (const { packageId } of rows) watchDeviceChoice(packageId);
  allPackages(await Promise.all(rows.map(attachAppNavs)));
  const loads = Promise.all(rows.map(loadRoutesBundle));
  await withTimeout(loads, ROUTES_PATIENCE_MS, 'Still loading').catch(() => {});
}

function listInstalledPackages(): Promise<Package[]> {
  return Packages().list({ disabled: { $ne: true }, activePackageVersionId: { $exists: true } });
}

async function refreshAllEntries(): Promise<void> {
  const installed = await listInstalledPackages();
  const ids = [...installed, ...allPackages()].map(({ packageId }) => packageId);
  for (const packageId of new Set(ids)) refreshAppEntry(packageId);
}

function refreshAppEntry(packageId: string): void {
  inTurn(packageId, async () => {
    const row = await Packages().get(packageId);
    if (!row) {
      closeRemovedApp(packageId);
      loadedRoutesByPackageId.set(packageId, { routes: [], loadNumber: ++loadCount });
    }
    if (!row || row.disabled || !row.activePackageVersionId) {
      allPackages(allPackages().filter((entry) => entry.packageId !== packageId));
      return;
    }
    watchDeviceChoice(packageId);
    publishEntry(await attachAppNavs(row));
    reloadRoutesBundle(packageId);
  });
}

/** Loads what the host runs by now: it may have lacked the files of a package, or have run another version. */
function followHost(states: PackageRuntimeStates = {}): void {
  for (const { packageId } of allPackages()) {
    const state = states[packageId];
    if (!state?.running) continue;
    const { packageVersionId, routesBundleFileId } = state.running;
    const loadedFileId = loadedRoutesByPackageId.get(packageId)?.fileId;
    if (packageVersionId !== versionIdsByPackageId.get(packageId)) {
      refreshAppEntry(packageId);
    } else if (!lacksFiles(state) && routesBundleFileId !== loadedFileId) {
      reloadRoutesBundle(packageId);
    }
  }
}

/** Loads the routes of all packages once the user has agreed to run them, perhaps on another device. */
function loadMissedRoutes(): void {
  for (const { packageId } of allPackages()) reloadRoutesBundle(packageId);
}

function inTurn(packageId: string, step: () => Promise<void>): void {
  stepsByPackageId
    .run(packageId, () => firstLoad?.then(step))
    .catch((error) =>
      console.warn(`Couldn't refresh the app links of package ${packageId}`, error),
    );
}

/** Adds the apps of the version that the host runs, if it runs one: only that version's routes are here. */
async function attachAppNavs(row: Package): Promise<AppPackage> {
  const runningId = runtimeStates()?.[row.packageId]?.running?.packageVersionId;
  const running = runningId ? await PackageVersions().get(runningId) : undefined;
  const version = running ?? (await resolveRunnableVersion(row))?.pv;
  versionIdsByPackageId.set(row.packageId, runningId ?? version?.packageVersionId);
  return version?.appNavs ? { ...row, appNavs: version.appNavs } : row;
}

function publishEntry(entry: AppPackage): void {
  const entries = allPackages();
  const index = entries.findIndex(({ packageId }) => packageId === entry.packageId);
  allPackages(index < 0 ? [...entries, entry] : entries.with(index, entry));
}

async function loadRoutesBundle(owner: NamedPackage): Promise<void> {
  console.log(`loading routes bundle for ${owner.name}`);
  try {
    const version = await resolveRunnableVersion(owner);
    // Somebody who has not consented is asked when they open one of its apps.
    if (version && (await mayRunScreens(version.dataContext)))
      await registerRoutesOf(owner, version);
  } catch (error) {
    console.error(`Error while loading routes bundle for ${owner.name}`, error);
  }
}

/** Registers the routes of the version that the host runs, if it runs one: they lead to that version's views. */
export async function registerRoutesOf(
  { packageId, name }: NamedPackage,
  { pv: selected, dataContext }: RunnableVersion,
): Promise<void> {
  const pv = runtimeStates()?.[packageId]?.running ?? selected;
  const fileId = pv.routesBundleFileId;
  const loadNumber = ++loadCount;
  const loaded = loadedRoutesByPackageId.get(packageId);
  if (loaded && loaded.fileId === fileId) {
    loaded.loadNumber = loadNumber;
    return;
  }
  const text = await readBundle({ pv, dataContext }, 'routes');
  if (fileId && !text) {
    console.warn(`Routes bundle file not found for ${name} (fileId: ${fileId})`);
    return;
  }
  let routes: readonly IOrvelUIRoute[] = [];
  await runBundle<Partial<LoadedRoutes>>(text, 'exportRoutes', (exports) => {
    routes = exports.routes ?? [];
  });
  const former = loadedRoutesByPackageId.get(packageId);
  // The files of an older version may have come last.
  if (former && former.loadNumber > loadNumber) return;
  for (const route of routes) registerOrvelUIRoute(route);
  dropOrvelUIRoutes(former?.routes ?? []);
  loadedRoutesByPackageId.set(packageId, { fileId, routes, loadNumber });
}
