import type { DataContext } from '../../../sdk/context/data-context';
import { packageLoaderOf } from '../../../sdk/contracts/catalog/describe';
import type { PackageReloadOutcome } from '../../../sdk/contracts/system/packages-shape';
import { isPackageRowAdminSigned } from '../../../sdk/data/packages/approval';
import { signPackageAuthorVersionOnHost } from '../../../sdk/data/packages/author-signing';
import {
  type DevBuild,
  followsAnotherAuthor,
  historyOfNewBuild,
  isKnownDevBuild,
  rememberDevBuild,
} from '../../../sdk/data/packages/dev-build';
import { Packages } from '../../../sdk/data/packages/packages';
import {
  readPackagePrefs,
  readStoredPackageLocalPath,
  updatePackagePrefs,
} from '../../../sdk/data/packages/preferences';
import { type PackageVersion, PackageVersions } from '../../../sdk/data/packages/versions';
import { ASKED, UNASKED } from '../../../sdk/orm/unasked';
import { assertHoldsArtifact } from '../../../sdk/package-loading/bundles';
import type { PackageInstance } from '../../../sdk/package-loading/running-packages';
import { isOwnBuild } from '../../../sdk/package-loading/users-choice';
import { resolveDevicePackageVersion } from '../../../sdk/package-loading/version-resolver';
import { parseIsolatedPackageArtifact } from '../../../sdk/package-runtime/artifact/text';
import type { AppNav } from '../../../sdk/system/app-nav';
import { GroupMemberRole } from '../../../sdk/system/levels';
import { deepEqual } from '../../../sdk/util/deep-equal';
import { errorMessage } from '../../../sdk/util/errors';
import { newid } from '../../../sdk/util/ids';
import { SDK_VERSION } from '../../../sdk/util/sdk-version';
import {
  hashBundles,
  hasSameBundles,
  hasStoredBundles,
  saveBundles,
  versionHashOf,
} from '../bundle-files';
import { hasRole, inPackageTurn } from '../contexts';
import type { IPackageInstallerDeps } from '../installer-deps';
import { assertNumberIsFree, findReleaseOf } from '../released-build';
import {
  describeFolder,
  findPackageFolder,
  getPackageLocalPath,
  readBundles,
} from './package-folder';
import { packageSdkVersionWarning } from './sdk-warning';

export interface InstallBundlesOptions {
  /** "dev" if absent. */
  versionTag?: string;
  /** The package's own folder if absent. */
  localPath?: string;
  /** Leaves this device with the version that it has chosen. */
  skipResolve?: boolean;
  /** Loads only if the version's apps are not known yet. */
  skipLoad?: boolean;
  /** Stores no build again that the user has left for another. */
  isUnasked?: boolean;
}

export interface InstalledBundles {
  packageVersion: PackageVersion;
  loaded?: PackageInstance;
  /** No new build was stored. */
  unchanged: boolean;
  warning?: string;
}

/** Stores the folder's build as a version, and runs it here. Each build that loads replaces the one dev version. */
export async function installPackageFromBundles(
  dataContext: DataContext,
  deps: IPackageInstallerDeps,
  packageId: string,
  options: InstallBundlesOptions = {},
): Promise<InstalledBundles> {
  const folder = options.localPath ?? (await getPackageLocalPath(packageId, dataContext, deps));
  if (!(await deps.fs.exists(folder)))
    throw new Error(`Package directory does not exist: ${folder}`);
  const installed = await inPackageTurn(dataContext, packageId, () =>
    installBuild(dataContext, deps, packageId, { ...options, localPath: folder }),
  );
  return { ...installed, warning: await readSdkWarning(deps, folder) };
}

export function joinWarnings(...warnings: (string | undefined)[]): string | undefined {
  return [...new Set(warnings.filter(Boolean))].join('\n') || undefined;
}

/** Installs the build of every enabled package that has a folder. One failure stops no other. */
export async function installAllPackageBundles(
  dataContext: DataContext,
  deps: IPackageInstallerDeps,
): Promise<PackageReloadOutcome[]> {
  const outcomes: PackageReloadOutcome[] = [];
  for (const { packageId, name, disabled } of await Packages(dataContext).list()) {
    try {
      const isWanted = !disabled && (await hasUsersBuilds(dataContext, packageId));
      const localPath = isWanted && (await findPackageFolder(packageId, dataContext, deps));
      if (!localPath) continue;
      const { warning } = await installPackageFromBundles(dataContext, deps, packageId, {
        localPath,
        isUnasked: true,
      });
      outcomes.push({ packageId, name, ok: true, warning });
    } catch (error) {
      console.error(
        `[package-installer] Failed to install bundles for ${name} (${packageId}):`,
        error,
      );
      outcomes.push({ packageId, name, ok: false, error: errorMessage(error) });
    }
  }
  return outcomes;
}

/**
 * Whether the user works on the package in this store: they have chosen a folder for it here, or stored a dev version.
 * Only then are their builds stored here. Otherwise any member could add a row with the package's id, and be sent them.
 */
export async function hasUsersBuilds(
  dataContext: DataContext,
  packageId: string,
): Promise<boolean> {
  if (!dataContext.groupId || (await readStoredPackageLocalPath(packageId, dataContext)))
    return true;
  for (const draft of await PackageVersions(dataContext).list({ packageId, versionTag: 'dev' })) {
    if (await isOwnBuild(draft, dataContext.userContext)) return true;
  }
  return false;
}

/** Loads a version to learn its apps, if it was stored without being loaded: the launcher would not show them. */
export function ensurePackageVersionAppNavs(
  dataContext: DataContext,
  deps: IPackageInstallerDeps,
  packageId: string,
  packageVersionId: string,
): Promise<PackageVersion | undefined> {
  return inPackageTurn(dataContext, packageId, async () => {
    const version = await PackageVersions(dataContext).get(packageVersionId);
    if (!version || version.appNavs?.length) return version;
    const folder = await findPackageFolder(packageId, dataContext, deps);
    return (await loadAndCapture(dataContext, version, folder)).packageVersion;
  });
}

/** Loads the version, and writes the apps that it declares onto its row, where launchers read them. */
export async function loadAndCapture(
  dataContext: DataContext,
  packageVersion: PackageVersion,
  localPath?: string,
): Promise<Pick<InstalledBundles, 'packageVersion' | 'loaded'>> {
  const { packageId, packageVersionId } = packageVersion;
  const row = await Packages(dataContext).get(packageId);
  if (!row) return { packageVersion };
  const options = { force: true, localPath, packageVersionId };
  const loaded = await packageLoaderOf(dataContext).loadPackage(row, options);
  const appNavs = declaredAppNavs(dataContext, packageId, packageVersionId, loaded);
  // Read anew, since others may have stored a build while this one was loaded.
  const current = (await PackageVersions(dataContext).get(packageVersionId)) ?? packageVersion;
  if (!appNavs || deepEqual(appNavs, current.appNavs)) return { packageVersion: current, loaded };

  const captured = { ...current, appNavs };
  captured.packageAuthorSignature &&= await signPackageAuthorVersionOnHost(captured);
  return {
    packageVersion: await PackageVersions(dataContext).signAndSave(captured, UNASKED),
    loaded,
  };
}

/** The apps that a loaded version declares, also one that cannot run yet because it waits for a contract. */
export function declaredAppNavs(
  dataContext: DataContext,
  packageId: string,
  packageVersionId: string,
  loaded?: PackageInstance,
): AppNav[] | undefined {
  if (loaded?.appNavs) return loaded.appNavs;
  const waiting = packageLoaderOf(dataContext).getPackageRuntimeState(packageId)?.waiting;
  return waiting?.packageVersionId === packageVersionId ? waiting.appNavs : undefined;
}

async function installBuild(
  dataContext: DataContext,
  deps: IPackageInstallerDeps,
  packageId: string,
  options: InstallBundlesOptions & { localPath: string },
): Promise<InstalledBundles> {
  const { versionTag = 'dev', localPath, skipLoad, skipResolve } = options;
  const { packageId: foldersId, name, description } = await describeFolder(deps, localPath);
  if (foldersId && foldersId !== packageId) {
    throw new Error(`${localPath} holds another package (${foldersId})`);
  }
  const bundles = await readBundles(deps, localPath);
  assertHoldsArtifact({ packageId, name }, bundles.packageBundle);
  // The number in "package.json" may have been raised since the build, and under another the stored build cannot run.
  const { version } = parseIsolatedPackageArtifact(bundles.packageBundle).manifest;
  const hashes = hashBundles(bundles);
  const versions = await PackageVersions(dataContext).list({ packageId });

  const build = { packageId, packageVersionId: '', version, ...hashes };
  const release = findReleaseOf(versions, build);
  if (release) return { packageVersion: release, unchanged: true };
  assertNumberIsFree(versions, build);

  const isRelease = versionTag === 'beta' || versionTag === 'stable';
  const replaced = isRelease ? undefined : versions.find((row) => row.versionTag === versionTag);
  if (replaced && options.isUnasked && (await hasLeftBuild(dataContext, build, replaced))) {
    return { packageVersion: replaced, unchanged: true };
  }
  const isSameBuild =
    replaced?.packageVersionHash === versionHashOf(version, hashes) &&
    hasSameBundles(replaced, hashes) &&
    (await hasStoredBundles(dataContext, replaced));
  const isTried = replaced?.versionTag === 'dev' && !isSameBuild && !skipLoad;
  const tried = isTried ? await tryBuild(dataContext, replaced, localPath) : undefined;
  if (versionTag === 'dev') await rememberDevBuild({ packageId, ...hashes }, dataContext);
  const stored =
    replaced && isSameBuild
      ? replaced
      : await PackageVersions(dataContext).signAndSave(
          {
            ...(await saveBundles(dataContext, { packageId, version }, bundles)),
            packageVersionId: replaced?.packageVersionId ?? newid(),
            versionTag,
            appNavs: tried?.appNavs ?? replaced?.appNavs,
            history: historyOfNewBuild(replaced),
            createdBy: replaced?.createdBy ?? packageId,
            createdAt: new Date().toISOString(),
          },
          ASKED,
        );

  const needsLoad = !tried && (!stored.appNavs?.length || !(isSameBuild || skipLoad));
  const { packageVersion, loaded } = needsLoad
    ? await loadAndCapture(dataContext, stored, localPath)
    : { packageVersion: stored, loaded: tried };
  const selection = { description, localPath, skipResolve, keepsDevicesChoice: isSameBuild };
  await select(dataContext, packageVersion, selection);
  const unchanged = isSameBuild && deepEqual(packageVersion.appNavs, stored.appNavs);
  return { packageVersion, loaded, unchanged };
}

/** Whether the user has gone from the folder's build to a release, or to another member's draft. */
async function hasLeftBuild(
  dataContext: DataContext,
  build: DevBuild,
  { packageVersionId }: PackageVersion,
): Promise<boolean> {
  const { activePackageVersionId } = await readPackagePrefs(build.packageId, dataContext);
  const runsRelease = activePackageVersionId !== packageVersionId;
  if (runsRelease && (await isKnownDevBuild(build, dataContext))) return true;
  return followsAnotherAuthor(build, dataContext);
}

/**
 * Runs the folder's build in the place of the stored dev version, and fails if it cannot run. Stored unseen, it would
 * leave this device, and the user's others, without the app from the next start on.
 */
async function tryBuild(
  dataContext: DataContext,
  { packageId, packageVersionId }: PackageVersion,
  localPath: string,
): Promise<PackageInstance | undefined> {
  const loader = packageLoaderOf(dataContext);
  await loader.catalogReady; // only the start's own load falls back to the stored build, so it must not be overtaken
  const row = await Packages(dataContext).get(packageId);
  const options = { force: true, isChosen: true, localPath, packageVersionId };
  return row && loader.loadPackage(row, options);
}

/** Selects the build on this device, and for the whole store if that has no selection yet. */
async function select(
  dataContext: DataContext,
  { packageId, packageVersionId }: PackageVersion,
  options: InstallBundlesOptions & { description?: string; keepsDevicesChoice: boolean },
): Promise<void> {
  const before = await Packages(dataContext).get(packageId);
  if (!before) return;
  const isFirst = !before.activePackageVersionId;
  const isAdmin = await hasRole(dataContext, GroupMemberRole.Admin);
  // An Admin signs only a row that an Admin has signed: anything else would approve a Writer's key and feed.
  // Others sign only a row without a selection: on any other, their signature would end an Admin's approval.
  const maySign = isAdmin ? await isPackageRowAdminSigned(before, dataContext) : isFirst;
  const selects = isFirst && isAdmin && maySign;
  const description = (maySign && options.description) || before.description;
  const row =
    selects || description !== before.description
      ? await Packages(dataContext).signAndSave(
          {
            ...before,
            description,
            ...(selects && { activePackageVersionId: packageVersionId }),
          },
          UNASKED,
        )
      : before;

  if (options.skipResolve) return;
  if (isFirst || !options.keepsDevicesChoice) {
    await updatePackagePrefs(packageId, { activePackageVersionId: packageVersionId }, dataContext);
  }
  // Runs the chosen version again if a build that was loaded to learn its apps has taken its place.
  const { localPath } = options;
  await resolveDevicePackageVersion(row, dataContext, {
    force: true,
    onlyIfChanged: true,
    localPath,
  });
}

async function readSdkWarning({ fs, resolvePath }: IPackageInstallerDeps, folder: string) {
  const path = resolvePath(folder, 'node_modules', '@orvel-app', 'orvel-sdk', 'package.json');
  const { version } = Object(await fs.readJson(path).catch(() => undefined));
  return packageSdkVersionWarning(String(version), SDK_VERSION);
}
