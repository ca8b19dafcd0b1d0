import type { DataContext } from '../../sdk/context/data-context';
import type { UserContext } from '../../sdk/context/user-context';
import { packageLoaderOf } from '../../sdk/contracts/catalog/describe';
import type { FileRow } from '../../sdk/data/files/file-row';
import { Files } from '../../sdk/data/files/files-table';
import { Groups } from '../../sdk/data/groups/groups';
import { GroupMembers } from '../../sdk/data/groups/members';
import { Invites } from '../../sdk/data/invites';
import { isReplacedDevBuild } from '../../sdk/data/packages/dev-build';
import { type Package, Packages } from '../../sdk/data/packages/packages';
import {
  getEffectivePackagePrefs,
  packageOfVariable,
  readPackagePrefs,
  updatePackagePrefs,
} from '../../sdk/data/packages/preferences';
import { trustedPackageOf } from '../../sdk/data/packages/trust';
import { type PackageVersion, PackageVersions } from '../../sdk/data/packages/versions';
import {
  type PersistentVarRow,
  PersistentVars,
} from '../../sdk/data/settings/persistent-vars-table';
import { Users } from '../../sdk/data/users/users';
import { isFormerMember, NOT_A_MEMBER } from '../../sdk/package-loading/former-member';
import { readPackageVersion } from '../../sdk/package-loading/package-load';
import { lacksFiles } from '../../sdk/package-loading/runtime-state';
import {
  readValidPackagePrefs,
  resolveDevicePackageVersion,
} from '../../sdk/package-loading/version-resolver';
import { errorMessage } from '../../sdk/util/errors';
import { hasIdForm } from '../../sdk/util/ids';
import { Throttle } from '../../sdk/util/throttle';
import type { ConnectionManager } from '../net/connection-manager';
import type { DeviceLink } from '../net/device-link';
import { BUNDLE_FILE_NAMES } from './bundle-files';
import { inPackageTurn, packageDataContexts } from './contexts';
import { findReleaseOf } from './released-build';
import { restoreSelectedRelease } from './removed-packages';

const RETRY_INTERVAL_MS = 30_000;
/** A large group brings its members one by one, and each changes who counts. */
const MEMBERSHIPS_PAUSE_MS = 1000;

export interface PackageNetwork {
  readonly connectionManager: Pick<
    ConnectionManager,
    'getLinks' | 'onLinkOpened' | 'onSharingChanged'
  >;
}

/** Starts and stops packages as other members add, update, disable or remove them. Ends with the user context. */
export function followPackageChanges(
  userContext: UserContext,
  { connectionManager: connections }: PackageNetwork,
): void {
  const personal = userContext.userDataContext;
  /** One synchronisation brings many rows of a package, and one look at them all is enough. */
  const waitingKeys = new Set<string>();

  const contextOf = (dataContextId: string) =>
    packageDataContexts(userContext).find((context) => context.dataContextId === dataContextId);

  function follow(dataContextId: string, packageId: string): void {
    const key = `${dataContextId}:${packageId}`;
    const dataContext = contextOf(dataContextId);
    if (!dataContext?.packageLoader || waitingKeys.has(key)) return;
    waitingKeys.add(key);
    inPackageTurn(dataContext, packageId, async () => {
      waitingKeys.delete(key);
      await restoreSelectedRelease(dataContext, packageId);
      await moveToRelease(dataContext, packageId);
      await runSelectedVersion(dataContext, packageId);
    }).catch((error) => {
      if (userContext.disposed) return;
      console.warn(
        `[PackageLoader] Couldn't follow a change of ${packageId}:`,
        errorMessage(error),
      );
    });
  }

  /** Tries again the packages whose files no connected device had: one that has come now may have them. */
  function fetchMissingFiles({ sharedStoreIds }: Pick<DeviceLink, 'sharedStoreIds'>): void {
    for (const { dataContextId, packageLoader } of packageDataContexts(userContext)) {
      if (!packageLoader || !sharedStoreIds.includes(dataContextId)) continue;
      for (const state of Object.values(packageLoader.getPackageRuntimeStates())) {
        if (lacksFiles(state) || state.lacksUpdate) follow(dataContextId, state.packageId);
      }
    }
  }

  /** A group's packages end with the user's membership, and begin again with it. */
  async function followMemberships(): Promise<void> {
    for (const dataContext of userContext.groupDataContexts.values()) {
      const isOut = await isFormerMember(dataContext).catch(() => false); // a damaged store says so elsewhere
      const states = dataContext.packageLoader?.getPackageRuntimeStates() ?? {};
      for (const { packageId, running, reason } of Object.values(states)) {
        if (isOut ? running : reason === NOT_A_MEMBER) follow(dataContext.dataContextId, packageId);
      }
    }
  }
  const memberships = new Throttle(() => void followMemberships(), MEMBERSHIPS_PAUSE_MS);
  // Whether the user is a member follows from rows of all these tables, which come in any order.
  for (const table of [GroupMembers, Groups, Users, Invites]) {
    const { tableName } = table(personal);
    userContext.subscribeToDataChangedAcrossAllGroups(tableName, () => memberships.request());
  }

  /** A group that the user has restored has its packages already, and no change tells of them. */
  const knownContexts = new WeakSet(packageDataContexts(userContext));
  userContext.groupIds.subscribe(() => {
    for (const dataContext of packageDataContexts(userContext)) {
      if (knownContexts.has(dataContext)) continue;
      knownContexts.add(dataContext);
      dataContext.packageLoader?.loadAllPackages().catch(() => {}); // a damaged store says so elsewhere
    }
  });

  connections.onLinkOpened(fetchMissingFiles);
  connections.onSharingChanged(fetchMissingFiles);
  // A connected device may itself have been fetching them still, and does not tell when it has them.
  const retries = setInterval(() => {
    if (userContext.disposed) return clearInterval(retries);
    const sharedStoreIds = connections.getLinks().flatMap((link) => link.sharedStoreIds);
    fetchMissingFiles({ sharedStoreIds });
    memberships.request(); // a load may have been under way
  }, RETRY_INTERVAL_MS).unref();
  userContext.subscribeToDataChangedAcrossAllGroups<Package>(
    Packages(personal),
    ({ dataContextId, data }) => follow(dataContextId, data.dataObject.packageId),
  );
  userContext.subscribeToDataChangedAcrossAllGroups<PackageVersion>(
    PackageVersions(personal),
    ({ dataContextId, data: { dataObject, source } }) => {
      // A dev build that was stored here is loaded by whoever has stored it.
      const isDev = dataObject.versionTag === 'dev';
      if (source === 'remote' || !isDev) follow(dataContextId, dataObject.packageId);
    },
  );
  // This device's choices of versions, and the user's trust in privileged packages.
  userContext.subscribeToDataChangedAcrossAllGroups<PersistentVarRow>(
    PersistentVars(personal),
    ({ dataContextId, data: { dataObject } }) => {
      if (dataContextId !== personal.dataContextId) return;
      const chosen = trustedPackageOf(dataObject.name) ?? packageOfVariable(dataObject.name);
      if (chosen) follow(chosen.dataContextId, chosen.packageId);
    },
  );
  userContext.subscribeToDataChangedAcrossAllGroups<FileRow>(
    Files(personal),
    ({ dataContextId, data: { dataObject, source, op } }) => {
      const ending = `-${BUNDLE_FILE_NAMES.package}`;
      if (source !== 'remote' || op === 'delete' || !dataObject.name?.endsWith(ending)) return;
      const packageId = dataObject.name.slice(0, -ending.length);
      if (hasIdForm(packageId)) follow(dataContextId, packageId);
    },
  );
}

/** Runs what the rows and this device's preferences ask for. Call it inside `inPackageTurn()`. */
export async function runSelectedVersion(
  dataContext: DataContext,
  packageId: string,
  { evenIfUnchanged = false } = {},
): Promise<void> {
  const loader = packageLoaderOf(dataContext);
  await loader.catalogReady;
  const row = await Packages(dataContext).get(packageId);
  if (!row) {
    if (loader.getPackageRuntimeState(packageId)) await loader.unloadPackage(packageId);
    return;
  }
  if (row.disabled || (await isFormerMember(dataContext)))
    return void (await loader.loadPackage(row, { force: true })); // stops the package, and says why
  const { activePackageVersionId } = getEffectivePackagePrefs(
    row,
    await readValidPackagePrefs(row, dataContext),
  );
  // A version that was only loaded to see whether it starts, for its release, must not run on.
  if (!activePackageVersionId && loader.getPackageRuntimeState(packageId)?.running)
    return void (await loader.unloadPackage(packageId));
  // A selection may arrive before its version, and the resolver would start an older one meanwhile.
  if (!(await readPackageVersion(dataContext, activePackageVersionId))) return;
  await resolveDevicePackageVersion(row, dataContext, {
    force: true,
    onlyIfChanged: !evenIfUnchanged,
  });
}

/** Moves this device from a dev version to its release, whoever has released it. */
async function moveToRelease(dataContext: DataContext, packageId: string): Promise<void> {
  const prefs = await readPackagePrefs(packageId, dataContext);
  const chosen = await readPackageVersion(dataContext, prefs.activePackageVersionId);
  if (chosen?.versionTag !== 'dev' || (await isReplacedDevBuild(chosen, dataContext))) return;
  const release = findReleaseOf(await PackageVersions(dataContext).list({ packageId }), chosen);
  if (!release) return;
  const { packageVersionId: activePackageVersionId } = release;
  const { pinned } = prefs; // without it, a pinned device keeps its version
  await updatePackagePrefs(packageId, { activePackageVersionId, pinned }, dataContext);
}
