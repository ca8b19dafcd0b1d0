import type { DataContext } from '../context/data-context';
import type { IPackageLoader } from '../context/types';
import { getUserRole } from '../data/authority/authority';
import { Files } from '../data/files/files-table';
import { followsAnotherAuthor, isReplacedDevBuild } from '../data/packages/dev-build';
import { type Package, Packages } from '../data/packages/packages';
import {
  type EffectivePackagePrefs,
  followGroup,
  getEffectivePackagePrefs,
  hasDeviceFollowOverride,
  type PackagePrefs,
  readPackagePrefs,
  readStoredPackageLocalPath,
  updatePackagePrefs,
} from '../data/packages/preferences';
import {
  byNewestFirst,
  doesTagMatch,
  isFollowedBy,
  isNewerVersion,
  isVersionInRange,
} from '../data/packages/version-rules';
import { type PackageVersion, PackageVersions } from '../data/packages/versions';
import { PersistentVars } from '../data/settings/persistent-vars-table';
import { UNASKED } from '../orm/unasked';
import { GroupMemberRole } from '../system/levels';
import { deepEqual } from '../util/deep-equal';
import { errorMessage } from '../util/errors';
import { hasBundleFile, hasRunHere } from './bundles';
import { type LoadPackageOptions, readPackageVersion } from './package-load';
import { isSelectionApproved } from './runnable';
import { isPrivileged, mayFollowUnasked } from './users-choice';

export type ResolveVersionOptions = Pick<
  LoadPackageOptions,
  'force' | 'onlyIfChanged' | 'localPath' | 'onlyFilesHere'
>;

export interface PackageVersionResolution {
  /** A version runs now. */
  loaded: boolean;
  pv?: PackageVersion;
  /** The device has moved on to another version than it had. */
  upgraded: boolean;
}

/** Decides which version of a package this device runs, by the group's selection and its own, and loads it. */
export async function resolveDevicePackageVersion(
  row: Package,
  dataContext: DataContext,
  options: ResolveVersionOptions = {},
): Promise<PackageVersionResolution> {
  const loader = dataContext.packageLoader;
  if (!loader) throw new Error('This process does not load packages');
  const token = loader.resolutionStarted();
  const prefs = await readValidPackagePrefs(row, dataContext);
  const resolution = new Resolution(row, dataContext, loader, prefs, options);
  const result = await resolution.run();
  const { triedIds, lacksUpdate } = resolution;
  loader.resolutionSettled(row.packageId, triedIds, token, lacksUpdate);
  return result;
}

const NO_VERSION = { version: '0.0.0' };

class Resolution {
  readonly triedIds = new Set<string>();
  lacksUpdate = false;
  readonly #row: Package;
  readonly #dataContext: DataContext;
  readonly #loader: IPackageLoader;
  readonly #prefs: PackagePrefs;
  readonly #effective: EffectivePackagePrefs;
  readonly #options: ResolveVersionOptions;
  readonly #lastStop: number | undefined;
  #choices?: unknown;
  #isOvertaken = false;

  constructor(
    row: Package,
    dataContext: DataContext,
    loader: IPackageLoader,
    prefs: PackagePrefs,
    options: ResolveVersionOptions,
  ) {
    this.#row = row;
    this.#dataContext = dataContext;
    this.#loader = loader;
    this.#prefs = prefs;
    this.#effective = getEffectivePackagePrefs(row, prefs);
    this.#options = options;
    this.#lastStop = this.#readLastStop();
  }

  async run(): Promise<PackageVersionResolution> {
    this.#choices = await this.#readChoices();
    const { activePackageVersionId, isPinned } = this.#effective;
    if (!activePackageVersionId) return { loaded: false, upgraded: false };
    const active = await readPackageVersion(this.#dataContext, activePackageVersionId);
    const isDev = active?.versionTag === 'dev';
    if (isDev && !this.#prefs.activePackageVersionId) {
      const reason = `Only a dev version (v${active.version}) is selected; activate it on this device to run it`;
      await this.#loader.unloadPackage(this.#row.packageId, { reason });
      return { loaded: false, pv: active, upgraded: false };
    }

    const newer =
      (await this.#returnFromFallback()) ??
      (isPinned || isDev ? undefined : await this.#upgrade(active));
    if (newer) return { loaded: true, pv: newer, upgraded: true };
    if (!active) return { loaded: false, upgraded: false };
    const force = (await this.#standInFor(active)) || this.#options.force;
    const isLoaded = await this.#load(active, { force });
    const running = isLoaded ? active : await this.#fallBackFrom(active);
    return { loaded: running !== undefined, pv: running ?? active, upgraded: false };
  }

  /** Tries the version again that a process without an isolated runtime could not run. */
  async #returnFromFallback(): Promise<PackageVersion | undefined> {
    const targetId = this.#prefs.compatibilityFallbackForPackageVersionId;
    if (targetId === this.#effective.activePackageVersionId) return undefined;
    if (!this.#loader.supportsIsolatedPackages()) return undefined;
    const target = await readPackageVersion(this.#dataContext, targetId);
    if (!target) return undefined;
    try {
      if (!(await this.#load(target, { force: true }))) return undefined;
      await this.#updatePrefs({
        activePackageVersionId:
          targetId === this.#row.activePackageVersionId ? undefined : targetId,
        compatibilityFallbackForPackageVersionId: undefined,
        pinned: this.#prefs.pinned, // always given, since a pinned device otherwise keeps its version
      });
      return target;
    } catch (error) {
      console.warn(
        `[PackageVersionResolver] Compatibility target ${target.version} remains unavailable for ${this.#row.name}:`,
        errorMessage(error),
      );
      return undefined;
    }
  }

  async #upgrade(active: PackageVersion | undefined): Promise<PackageVersion | undefined> {
    const best = await this.#findUpdate(active);
    if (!best) return undefined;
    const isLoaded = await this.#load(best, { force: true }).catch(async (error) => {
      // One broken release must not keep the package from starting, on every device that has it.
      if (active) await this.#load(active, { force: false });
      throw error;
    });
    if (!isLoaded) return undefined;
    // The selected version may still be on its way to this device: this one only stands in for it.
    if (!active) return best;
    const isGroupsSelection = await this.#advanceGroupTo(best).catch(() => false);
    const { activePackageVersionId: chosenId, isAheadOfGroup } = this.#prefs;
    const followsGroup = !hasDeviceFollowOverride(this.#prefs) && (!chosenId || isAheadOfGroup);
    await this.#updatePrefs({
      activePackageVersionId: isGroupsSelection ? undefined : best.packageVersionId,
      compatibilityFallbackForPackageVersionId: undefined,
      isAheadOfGroup: (followsGroup && !isGroupsSelection) || undefined,
    });
    return best;
  }

  async #findUpdate(active: PackageVersion | undefined): Promise<PackageVersion | undefined> {
    const newer = (await this.#releasesFollowing(active)).filter((candidate) =>
      isFollowedBy(active ?? NO_VERSION, candidate, this.#effective),
    );
    for (const version of newer.sort(byNewestFirst)) {
      const selected = { dataContext: this.#dataContext, row: this.#row, version };
      if (!(await hasBundleFile(selected, this.#options.onlyFilesHere))) {
        this.lacksUpdate = true;
        return undefined;
      }
      if (await mayFollowUnasked(selected, active)) return version;
    }
    return undefined;
  }

  /** Runs the newest earlier release whose files are here until those of the selected version have come. */
  async #standInFor({ packageId, version, ...active }: PackageVersion): Promise<boolean> {
    const files = Files(this.#dataContext);
    const isRunning = this.#loader.getPackageRuntimeState(packageId)?.running;
    if (isRunning || (await files.isHere(active.packageBundleFileId))) return false;
    const versions = await PackageVersions(this.#dataContext).list({ packageId });
    const earlier = versions.filter(
      (each) =>
        isNewerVersion(each.version, version) &&
        ['stable', active.versionTag].includes(each.versionTag || 'stable'),
    );
    for (const candidate of earlier.sort(byNewestFirst)) {
      if (!(await files.isHere(candidate.packageBundleFileId))) continue;
      const selected = { dataContext: this.#dataContext, row: this.#row, version: candidate };
      // A privileged release that never ran here may be one that nobody has chosen.
      if ((await isPrivileged(selected)) && !(await hasRunHere(selected))) continue;
      return this.#load(candidate).catch(() => false); // the state says why
    }
    return false;
  }

  /** An Admin's device that follows the group's policy moves the whole group along with it. */
  async #advanceGroupTo(version: PackageVersion): Promise<boolean> {
    const dataContext = this.#dataContext;
    const { groupId, userContext } = dataContext;
    if (!groupId || hasDeviceFollowOverride(this.#prefs)) return false;
    const role = await getUserRole(groupId, userContext.userId, userContext);
    if (role < GroupMemberRole.Admin) return false;
    // Read anew: signing the row that we began with would undo what has changed in it since.
    const row = await Packages(dataContext).get(this.#row.packageId);
    if (!row || !(await isSelectionApproved(row, dataContext))) return false;
    const { packageVersionId: activePackageVersionId } = version;
    if (row.activePackageVersionId === activePackageVersionId) return true;
    // Others may have chosen while this version was being loaded.
    if (!(await doesGroupFollow(row, version, dataContext))) return false;
    await Packages(dataContext).signAndSave({ ...row, activePackageVersionId }, UNASKED);
    return true;
  }

  /** Loads an earlier version where this process has no isolated runtime: it may have no provider code to run. */
  async #fallBackFrom(failed: PackageVersion): Promise<PackageVersion | undefined> {
    if (this.#loader.supportsIsolatedPackages()) return undefined;
    const candidates = (await this.#releasesFollowing(failed))
      .filter(({ version }) => !isNewerVersion(failed.version, version))
      .filter(({ version }) =>
        isVersionInRange(failed.version, version, this.#effective.followRange),
      )
      .sort(byNewestFirst);
    for (const candidate of candidates) {
      const isLoaded = await this.#load(candidate, { force: true }).catch((error) => {
        console.warn(
          `[PackageVersionResolver] Compatibility fallback ${candidate.version} failed for ${this.#row.name}:`,
          errorMessage(error),
        );
      });
      if (!isLoaded) continue;
      await this.#updatePrefs({
        activePackageVersionId: candidate.packageVersionId,
        compatibilityFallbackForPackageVersionId: failed.packageVersionId,
        ...(this.#prefs.pinned && { pinned: true }),
      });
      return candidate;
    }
    return undefined;
  }

  /** The package's other versions whose tag the device follows. */
  async #releasesFollowing(current: PackageVersion | undefined): Promise<PackageVersion[]> {
    const { packageId } = this.#row;
    const versions = await PackageVersions(this.#dataContext).list({ packageId });
    return versions.filter(
      ({ packageVersionId, versionTag }) =>
        packageVersionId !== current?.packageVersionId &&
        doesTagMatch(current?.versionTag, versionTag, this.#effective.followTags),
    );
  }

  async #load(version: PackageVersion, options?: LoadPackageOptions): Promise<boolean> {
    const { packageVersionId } = version;
    const localPath = this.#options.localPath ?? (await findFolder(version, this.#dataContext));
    // The user may have chosen another version, or removed the package, while this one was fetched.
    const hasChanged = !deepEqual(await this.#readChoices(), this.#choices);
    const lastStop = this.#readLastStop();
    if (hasChanged || (lastStop && lastStop !== this.#lastStop)) this.#isOvertaken = true;
    // Once overtaken, no other version is tried: it could replace a later load, or start a package just stopped.
    if (this.#isOvertaken) return false;
    this.triedIds.add(packageVersionId);
    const instance = await this.#loader.loadPackage(this.#row, {
      ...this.#options,
      ...options,
      packageVersionId,
      localPath,
      onOvertaken: () => {
        this.#isOvertaken = true;
      },
    });
    return instance !== undefined;
  }

  /** The time at which the package was stopped, if it has not been started since. */
  #readLastStop(): number | undefined {
    const { status, updatedAt } = this.#loader.getPackageRuntimeState(this.#row.packageId) ?? {};
    return status === 'disabled' || status === 'unloaded' ? updatedAt : undefined;
  }

  /** All that people have decided on what runs. */
  async #readChoices(): Promise<unknown> {
    const { packageId } = this.#row;
    const row = await Packages(this.#dataContext).get(packageId);
    const prefs = await readPackagePrefs(packageId, this.#dataContext);
    return row && [row.disabled, row.activePackageVersionId, row.versionFollowRange, prefs];
  }

  #updatePrefs(patch: PackagePrefs): Promise<void> {
    return updatePackagePrefs(this.#row.packageId, patch, this.#dataContext);
  }
}

/**
 * Reads this device's choices for a package, without one of a version that is deleted, that another member's draft has
 * replaced, or that the group has by now.
 */
export async function readValidPackagePrefs(
  row: Package,
  dataContext: DataContext,
): Promise<PackagePrefs> {
  const { packageId } = row;
  const prefs = await readPrefsWithOlderTags(packageId, dataContext);
  const { activePackageVersionId: chosenId, pinned } = prefs;
  if (!chosenId || pinned) return prefs;
  const chosen = await readPackageVersion(dataContext, chosenId);
  const isKept =
    chosen &&
    !(await hasLostDraft(chosen, dataContext)) &&
    !(await hasRejoinedGroup(row, chosen, prefs, dataContext));
  if (isKept) return prefs;
  await followGroup(packageId, dataContext);
  return readPackagePrefs(packageId, dataContext);
}

/** Whether the draft that the device ran is gone, and no folder here has it either. */
async function hasLostDraft(chosen: PackageVersion, dataContext: DataContext): Promise<boolean> {
  if (!(await isReplacedDevBuild(chosen, dataContext))) return false;
  return !(await findFolder(chosen, dataContext));
}

/**
 * The package's source folder on this device. Nothing for what runs without it: a release in the personal store, and
 * another member's draft.
 */
async function findFolder(
  version: PackageVersion,
  dataContext: DataContext,
): Promise<string | undefined> {
  const isDraft = version.versionTag === 'dev';
  if (isDraft ? await followsAnotherAuthor(version, dataContext) : !dataContext.groupId)
    return undefined;
  return readStoredPackageLocalPath(version.packageId, dataContext).catch(() => undefined);
}

/**
 * Whether the device goes by its group's selection again: that has caught up with the device's choice, or has gone
 * elsewhere from a release that the device had only taken first.
 */
async function hasRejoinedGroup(
  row: Package,
  chosen: PackageVersion,
  prefs: PackagePrefs,
  dataContext: DataContext,
): Promise<boolean> {
  const followsGroup =
    prefs.isAheadOfGroup || row.activePackageVersionId === chosen.packageVersionId;
  if (!followsGroup || chosen.versionTag === 'dev' || hasDeviceFollowOverride(prefs)) return false;
  const isAhead = await doesGroupFollow(row, chosen, dataContext);
  return isAhead === false && isSelectionApproved(row, dataContext);
}

/** Whether the group's rules lead from its selection to this version. Unknown while that is on its way here. */
async function doesGroupFollow(
  row: Package,
  version: PackageVersion,
  dataContext: DataContext,
): Promise<boolean | undefined> {
  const selected = await readPackageVersion(dataContext, row.activePackageVersionId);
  if (selected?.versionTag === 'dev') return true; // no other device runs it, so any release is better
  return selected && isFollowedBy(selected, version, getEffectivePackagePrefs(row));
}

/** Follow tags were once kept for a whole data context. A package without its own takes those. */
async function readPrefsWithOlderTags(
  packageId: string,
  dataContext: DataContext,
): Promise<PackagePrefs> {
  const prefs = await readPackagePrefs(packageId, dataContext);
  const followTags = !prefs.followTags && (await olderFollowTags(dataContext));
  if (!followTags) return prefs;
  await updatePackagePrefs(packageId, { followTags }, dataContext);
  return readPackagePrefs(packageId, dataContext);
}

const olderTagsByDataContext = new WeakMap<DataContext, Promise<string | undefined>>();

function olderFollowTags(dataContext: DataContext): Promise<string | undefined> {
  const known = olderTagsByDataContext.get(dataContext);
  if (known !== undefined) return known;
  const lookup = PersistentVars(dataContext.userContext.userDataContext)
    .findOne({ name: `deviceVersionTag_${dataContext.dataContextId}` })
    .then((row) => (typeof row?.value.value === 'string' ? row.value.value : undefined));
  olderTagsByDataContext.set(dataContext, lookup);
  lookup.catch(() => olderTagsByDataContext.delete(dataContext));
  return lookup;
}
