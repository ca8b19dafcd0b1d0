import type { DataContext } from '../context/data-context';
import type { Package } from '../data/packages/packages';
import { type PackageVersion, PackageVersions } from '../data/packages/versions';
import { errorMessage, toError } from '../util/errors';
import { withTimeout } from '../util/timers';
import {
  assertHoldsArtifact,
  type BundleSource,
  bundleToBuild,
  FILES_PATIENCE_MS,
  readSelectedBundle,
  type SelectedBundle,
  type SelectedVersion,
  selectLocalBundle,
  storeManifest,
} from './bundles';
import { isFormerMember, NOT_A_MEMBER } from './former-member';
import type { LoadGuard } from './load-turns';
import { assertPackageVersionRunnable } from './runnable';
import type { PackageInstance, RunningPackages } from './running-packages';
import { fetchScreens } from './screens';
import type { StateBoard } from './state-board';

export interface LoadPackageOptions extends BundleSource {
  /** Loads the package also if it is loaded already, and so replaces it. */
  force?: boolean;
  /** Keeps the running build when the selected one is the same. */
  onlyIfChanged?: boolean;
  /** The version to load, if it is not the one that the row selects. */
  packageVersionId?: string;
  /** The user has just chosen this version, which no row and no preference says yet. */
  isChosen?: boolean;
  /** Called when a later load or a stop has taken this load's turn, so that it came to nothing. */
  onOvertaken?(): void;
}

export interface PackageLoadServices {
  dataContext: DataContext;
  running: RunningPackages;
  board: StateBoard;
}

/** Names a failure of the artifact or of its installation: the only kind that a load passes on. */
export const ISOLATED_PACKAGE_ARTIFACT_ERROR = 'IsolatedPackageArtifactError';

/** One try at running one version of a package, from its rows to the state that comes of it. */
export class PackageLoad {
  readonly #services: PackageLoadServices;
  readonly #row: Package;
  readonly #options: LoadPackageOptions;
  readonly #guard: LoadGuard;
  #version?: PackageVersion;

  constructor(
    services: PackageLoadServices,
    row: Package,
    options: LoadPackageOptions,
    guard: LoadGuard,
  ) {
    this.#services = services;
    this.#row = row;
    this.#options = options;
    this.#guard = guard;
  }

  async run(): Promise<PackageInstance | undefined> {
    try {
      return await this.#load();
    } catch (error) {
      const { packageId, name } = this.#row;
      const isCurrent = this.#guard.isCurrent();
      if (isCurrent) this.#services.board.recordLoadFailure(packageId, this.#version, error);
      else this.#options.onOvertaken?.();
      if (isArtifactError(error)) throw error;
      if (isCurrent) {
        console.warn(`[PackageLoader] Could not load package "${name}":`, errorMessage(error));
      }
      return undefined;
    }
  }

  async #load(): Promise<PackageInstance | undefined> {
    const { dataContext, running } = this.#services;
    const row = this.#row;
    await running.stopsSettled(row.packageId);
    if (await isFormerMember(dataContext)) {
      this.#guard.assertCurrent();
      await running.unload(row.packageId, { reason: NOT_A_MEMBER });
      return undefined;
    }
    const { packageVersionId = row.activePackageVersionId, localPath, isChosen } = this.#options;
    const version = await readPackageVersion(dataContext, packageVersionId);
    this.#version = version;
    if (!version) return this.#reportUnavailable();
    const selected = { dataContext, row, version };
    const folderBundle = await selectLocalBundle(selected, localPath);
    if (!folderBundle) return this.#loadStored(selected);
    await assertPackageVersionRunnable(row, version, dataContext, true);
    try {
      return await this.#loadBundle(selected, folderBundle);
    } catch (error) {
      // At a start, nothing runs yet, and the folder may have a build that was refused since.
      const mayStandIn = !isChosen && !running.get(row.packageId) && this.#guard.isCurrent();
      if (!mayStandIn) throw error;
      console.warn(
        `[PackageLoader] The build in the folder of ${row.name} cannot run, trying the stored one:`,
        errorMessage(error),
      );
      return this.#loadStored(selected).catch(() => {
        throw error;
      });
    }
  }

  async #loadStored(selected: SelectedVersion): Promise<PackageInstance | undefined> {
    const { dataContext, row, version } = selected;
    const { isChosen, localPath } = this.#options;
    // The source folder vouches for no stored dev version: in a group, that may be another member's build.
    const isVouchedFor = Boolean(localPath) && version.versionTag !== 'dev';
    await assertPackageVersionRunnable(row, version, dataContext, isChosen || isVouchedFor);
    const bundle = await readSelectedBundle(selected, this.#options);
    return bundle ? this.#loadBundle(selected, bundle) : this.#reportUnavailable();
  }

  async #loadBundle(
    selected: SelectedVersion,
    bundle: SelectedBundle,
  ): Promise<PackageInstance | undefined> {
    const { dataContext, running } = this.#services;
    const screensFetched = fetchScreens(selected.version, dataContext);
    const loaded = running.get(this.#row.packageId);
    // The version that runs serves its own screens meanwhile. Without one, the tools need not wait.
    if (loaded) {
      await withTimeout(screensFetched, FILES_PATIENCE_MS, 'Still fetching').catch(() => {});
    }
    this.#guard.assertCurrent();
    const isKept =
      loaded &&
      this.#options.onlyIfChanged &&
      (await running.keepRunningBuild(selected, bundle.identity, this.#guard));
    if (isKept) this.#guard.assertCurrent();
    const instance = isKept ? loaded : await this.#install(selected, bundle);
    void screensFetched.then((areHere) => running.noteScreens(selected.version, !areHere));
    return instance;
  }

  async #install(
    selected: SelectedVersion,
    bundle: SelectedBundle,
  ): Promise<PackageInstance | undefined> {
    this.#guard.assertCurrent();
    if (bundle.source !== 'manifest') assertHoldsArtifact(this.#row, bundle.text);
    try {
      const build = bundleToBuild(selected, bundle);
      const instance = await this.#services.running.install(build, this.#guard);
      if (instance) await storeManifest(build);
      return instance;
    } catch (cause) {
      const error = new Error(toError(cause).message, { cause });
      throw Object.assign(error, { name: ISOLATED_PACKAGE_ARTIFACT_ERROR });
    }
  }

  #reportUnavailable(): undefined {
    this.#guard.assertCurrent();
    const { board } = this.#services;
    const { packageId, name } = this.#row;
    const fileId = this.#version?.packageBundleFileId;
    const reason = fileId
      ? "The selected version's bundle file is not on this device yet"
      : 'No package version with a bundle is selected';
    const state = board.get(packageId);
    if (state?.status === 'unavailable' && state.reason === reason) return; // tried again in vain
    console.warn(
      fileId
        ? `Package bundle file not found for ${name} (fileId: ${fileId})`
        : `Package ${name} does not have a bundle file defined.`,
    );
    board.record(packageId, { ...state, status: 'unavailable', reason });
  }
}

/** A row that cannot be read counts as missing. */
export async function readPackageVersion(
  dataContext: DataContext,
  packageVersionId: string | undefined,
): Promise<PackageVersion | undefined> {
  if (!packageVersionId) return undefined;
  return PackageVersions(dataContext)
    .get(packageVersionId)
    .catch(() => undefined);
}

function isArtifactError(error: unknown): boolean {
  return error instanceof Error && error.name === ISOLATED_PACKAGE_ARTIFACT_ERROR;
}
