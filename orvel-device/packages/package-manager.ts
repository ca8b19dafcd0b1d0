/*
 * Carries out what a user asks of the packages in one store: adding, installing, selecting,
 * reloading, releasing and removing them. An operation that changes what runs takes the package's
 * turn, writes the rows, lets runSelectedVersion bring this device in line with them, and then
 * reads the loader's state. A failed load becomes an error in #result, while promote and reloadAll
 * hand it back as part of their answer. The store is the only state that the manager holds; the
 * host's tools and the user's secret key are asked for at the moment of use.
 */
import { isAbsolute } from 'node:path';
import type { DataContext } from '../../sdk/context/data-context';
import { packageLoaderOf } from '../../sdk/contracts/catalog/describe';
import {
  isPackageSourceUrl,
  packageGroupVersionWarning,
  withoutLogin,
} from '../../sdk/contracts/system/package-rules';
import type {
  PackagePromotionResult,
  PackageResult,
  PackagesTools,
} from '../../sdk/contracts/system/packages-shape';
import { decryptData } from '../../sdk/crypto/boxes';
import { hydrateKeys } from '../../sdk/crypto/keys';
import { copyPackageToAnotherDataContext } from '../../sdk/data/packages/copy';
import { rememberDevBuild } from '../../sdk/data/packages/dev-build';
import { type Package, Packages } from '../../sdk/data/packages/packages';
import { followGroup } from '../../sdk/data/packages/preferences';
import type { PackageVersion } from '../../sdk/data/packages/versions';
import { ASKED, UNASKED } from '../../sdk/orm/unasked';
import { readPackageVersion } from '../../sdk/package-loading/package-load';
import { isSelectionApproved } from '../../sdk/package-loading/runnable';
import { trustChosen } from '../../sdk/package-loading/users-choice';
import { GroupMemberRole } from '../../sdk/system/levels';
import { errorMessage } from '../../sdk/util/errors';
import { sha256 } from '../../sdk/util/sha2';
import { withTimeout } from '../../sdk/util/timers';
import {
  hasRole,
  inPackageTurn,
  isApprovedVersion,
  packageDataContexts,
  requirePackage,
  requirePackageVersion,
} from './contexts';
import { describePackage, readRequestedVersion } from './descriptions';
import { runSelectedVersion } from './follow-changes';
import { activateBestEligibleVersion } from './follow-rules';
import { getPackagesHost, peekPackagesHost } from './host';
import { findInstallSource } from './install-source';
import { activationNoteOn, promoteVersion } from './promotion';
import { findRemovedPackage, restoreRemovedPackage } from './removed-packages';
import { followReleases, selectForDevice, selectForGroup } from './selection';
import {
  type AddedPackage,
  clonePackage,
  createPackage,
  importExistingPackage,
} from './source/add-package';
import {
  type InstalledBundles,
  installAllPackageBundles,
  installPackageFromBundles,
  joinWarnings,
  loadAndCapture,
} from './source/install-bundles';
import { findPackageFolder } from './source/package-folder';

/**
 * Taken from the shared contract, so that a change to a tool's input shows up here as a type
 * error.
 */
type InputOf<Name extends keyof PackagesTools> = Parameters<PackagesTools[Name]>[0];
/**
 * Undefined means that there is nothing to tell. #describe then leaves the field out of the
 * result.
 */
type Warning = string | undefined;

/**
 * Hooks that need 8 seconds do not fail a reload: it answers after 5, with a warning.
 */
const START_HOOKS_WAIT_MS = 5000;
/**
 * Thrown by #add before anything is copied.
 */
const UNAPPROVED_COPY =
  'No Admin has stored the dev version that is selected there. Release it in that group first.';
/**
 * Serves both as the timeout's message and as the mark by which #awaitStartHooks knows that
 * timeout from a hook's own error, so both places must use this constant.
 */
const STILL_STARTING = "The package's start hooks are still running.";

/**
 * All that a user can do with the packages of one store. Each operation ends with the package running as asked, or
 * fails with the reason why not; one that only waits or is disabled gets a warning.
 */
export class PackageManager {
  readonly #dataContext: DataContext;

  constructor(dataContext: DataContext) {
    this.#dataContext = dataContext;
  }

  /**
   * A blank name is refused before createPackage is called. The template's warning goes to
   * #runAdded apart from the add's own, and the two are joined there.
   */
  async create({ name, location }: InputOf<'createPackage'>): Promise<PackageResult> {
    if (!name.trim()) throw new Error('A package needs a name');
    const { created, templateWarning, ...added } = await createPackage(
      this.#dataContext,
      getPackagesHost().installerDeps,
      { name: name.trim(), location: location && checkedPath(location), ...this.#keyOptions() },
    );
    return { ...(await this.#runAdded(added, templateWarning)), created };
  }

  /**
   * The path is checked before the host's tools touch any folder.
   */
  async import({ path, name }: InputOf<'importPackage'>): Promise<PackageResult> {
    const options = { location: checkedPath(path), displayName: name, ...this.#keyOptions() };
    const { installerDeps } = getPackagesHost();
    return this.#runAdded(await importExistingPackage(this.#dataContext, installerDeps, options));
  }

  async clone({ url }: InputOf<'clonePackage'>): Promise<PackageResult> {
    const options = { remoteRepo: url.trim(), ...this.#keyOptions() };
    const { installerDeps } = getPackagesHost();
    return this.#runAdded(await clonePackage(this.#dataContext, installerDeps, options));
  }

  /**
   * A package that is missing here, or whose row gives way, is brought in by #add. One that stays
   * is only enabled and signed again, and keeps its versions. In both cases #change then runs what
   * is selected.
   */
  install({ packageId, fromDataContextId }: InputOf<'installPackage'>): Promise<PackageResult> {
    const dataContext = this.#dataContext;
    return this.#change(packageId, async () => {
      const stored = await Packages(dataContext).get(packageId);
      // A row that only a Writer has added gives way to the named source's package, or to the one that the group had.
      const givesWay =
        stored &&
        !(await isSelectionApproved(stored, dataContext)) &&
        (fromDataContextId || (await findRemovedPackage(dataContext, packageId)));
      // Undefined both for a missing row and for one that gives way, so the two share the path
      // through #add.
      const existing = givesWay ? undefined : stored;
      let row = existing ?? (await this.#add(packageId, fromDataContextId));
      // Signed also if it is enabled already: an Admin's signature is what approves a Writer's row.
      if (existing || row.disabled) {
        const options = { ...ASKED, isInstall: true };
        row = await Packages(dataContext).signAndSave({ ...row, disabled: false }, options);
      }
      const requested = await readRequestedVersion(dataContext, row);
      // Done within the change, so that it is in place when #change goes on to run the selected
      // version.
      if (requested) await trustChosen({ dataContext, row, version: requested });
      // A clone arrives disabled, so nothing has loaded it and learnt its apps.
      if (existing?.disabled && requested?.versionTag === 'dev' && !requested.appNavs) {
        // `existing` still holds the row as it was read before the save above, so its `disabled`
        // tells that this call has enabled the package.
        await loadAndCapture(dataContext, requested);
      }
      // The caller named a source, but nothing was taken from it. Without this warning the result
      // would look like a fresh copy.
      if (fromDataContextId && existing && !existing.disabled)
        return alreadyHereWarning(dataContext);
      const selected = await readPackageVersion(dataContext, row.activePackageVersionId);
      // Past this line the package has just come in through #add and has a dev version selected.
      if (existing || selected?.versionTag !== 'dev') return undefined;
      await rememberDevBuild(selected, dataContext);
      return devCopyWarning(selected);
    });
  }

  /**
   * Does not use #change, which ends by describing the package: here there may be none left.
   * `removed` is false if no row was stored.
   */
  uninstall(packageId: string): Promise<{ packageId: string; removed: boolean }> {
    return inPackageTurn(this.#dataContext, packageId, async () => {
      const row = await Packages(this.#dataContext).get(packageId);
      if (row) await Packages(this.#dataContext).delete(row, ASKED);
      // Called without a row too, since a package whose row went earlier may still be running on
      // this device.
      await runSelectedVersion(this.#dataContext, packageId);
      return { packageId, removed: row !== undefined };
    });
  }

  /**
   * With a version id, selects that version for the device or the group. Without one, gives up the
   * fixed choice: the group follows releases again, or the device follows its group.
   */
  activate({
    packageId,
    packageVersionId,
    scope = 'device',
  }: InputOf<'activatePackageVersion'>): Promise<PackageResult> {
    const dataContext = this.#dataContext;
    return this.#change(packageId, async () => {
      // The type does not bind a caller at run time, and any value but "group" would be taken for
      // the device further down.
      if (scope !== 'device' && scope !== 'group')
        throw new Error('The scope is "device" or "group"');
      const row = await requirePackage(dataContext, packageId);
      if (!packageVersionId) {
        // `void` drops whatever the two calls answer, so that #change does not take it for a
        // warning.
        return void (scope === 'group'
          ? await followReleases(dataContext, row)
          : await followGroup(packageId, dataContext));
      }
      const version = await requirePackageVersion(dataContext, packageVersionId);
      // The version was looked up by its own id alone. Without this check one package's row could
      // come to select another package's code.
      if (version.packageId !== packageId)
        throw new Error('Package version belongs to another package');
      return (scope === 'group' ? selectForGroup : selectForDevice)(dataContext, row, version);
    });
  }

  /**
   * Stores the folder's build first, if there is a folder and the user may write, and then runs
   * whatever is selected, which need not be that build. Only a package that runs and is not
   * disabled is waited for.
   */
  async reload(packageId: string): Promise<PackageResult> {
    const dataContext = this.#dataContext;
    const { disabled } = await requirePackage(dataContext, packageId);
    const built = await this.#installFolder(packageId);
    // If the install has loaded the build already, a second load is spared. With no folder `built`
    // is undefined, so `evenIfUnchanged` is true and the stored version is loaded afresh.
    await inPackageTurn(dataContext, packageId, () =>
      runSelectedVersion(dataContext, packageId, { evenIfUnchanged: !built?.loaded }),
    );
    // Throws if the load failed, so the steps below deal only with a package that did not fail.
    const result = await this.#result(packageId, built?.warning);
    const running = result.package.state?.running;
    if (!running || disabled) return result;
    // The arguments are worked out first, so #result reads the state again after the wait for the
    // start hooks. A failure that arose during the wait is thrown here.
    return this.#result(
      packageId,
      built?.warning,
      built && passedOverWarning(dataContext, built, running),
      await this.#awaitStartHooks(packageId),
    );
  }

  /**
   * Does not throw for a package that fails: its outcome carries the error, and the others are
   * still reported. A Reader gets an empty list, as no build may be stored.
   */
  async reloadAll(): ReturnType<PackagesTools['reloadAllPackages']> {
    const { installerDeps, skipReloadAll } = getPackagesHost();
    const skipped = skipReloadAll();
    if (skipped) return { skipped, results: [] };
    if (!(await hasRole(this.#dataContext, GroupMemberRole.Writer))) return { results: [] };
    const outcomes = await installAllPackageBundles(this.#dataContext, installerDeps);
    return {
      results: outcomes.map((outcome) => {
        // An install can succeed and its load still fail. An outcome without an error whose
        // package is in the state "failed" gets `ok: false` and the loader's message.
        const error = outcome.error ?? this.#failureOf(outcome.packageId);
        return { ...outcome, ok: error === undefined, error };
      }),
    };
  }

  /**
   * Releases a version under the given tag and runs what is selected afterwards. A failed load
   * arrives as a warning, since by then the release is stored.
   */
  async promote(input: InputOf<'promotePackageVersion'>): Promise<PackagePromotionResult> {
    const dataContext = this.#dataContext;
    const { packageVersionId, versionTag, activateForGroup } = input;
    // This first read only serves to learn the package id, without which no turn can be taken.
    const { packageId } = await requirePackageVersion(dataContext, packageVersionId);
    return inPackageTurn(dataContext, packageId, async () => {
      // Read again, because an operation that had the turn before may have changed or deleted the
      // version.
      const version = await requirePackageVersion(dataContext, packageVersionId);
      const { promoted, warnings, activated } = await promoteVersion(
        dataContext,
        version,
        versionTag,
        activateForGroup,
      );
      // The promotion stands, whatever becomes of the load.
      const failure = await runSelectedVersion(dataContext, packageId).then(
        () => this.#failureOf(packageId),
        errorMessage,
      );
      // #describe and not #result, which would throw for the failed load and hide that the
      // promotion went through.
      const result = await this.#describe(packageId, ...warnings, failure);
      // Read after that load, which takes the store to the newest release that it follows.
      const { groupActivePackageVersionId } = result.package;
      const selected = await readPackageVersion(dataContext, groupActivePackageVersionId);
      return {
        ...result,
        packageVersionId: promoted.packageVersionId,
        version: promoted.version,
        versionTag,
        signed: !!promoted.packageAuthorSignature,
        groupActivePackageVersionId,
        groupRunsPromotedVersion: groupActivePackageVersionId === promoted.packageVersionId,
        activationNote: activationNoteOn(dataContext, promoted, selected),
        activated,
      };
    });
  }

  /**
   * A source that is already recorded is never replaced here: the answer is a warning that names
   * it. With no address given, the host is asked to provide the source.
   */
  async linkRemoteRepo({
    packageId,
    remoteRepo,
  }: InputOf<'linkRemoteRepo'>): Promise<PackageResult> {
    const dataContext = this.#dataContext;
    const { remoteRepo: known } = await requirePackage(dataContext, packageId);
    if (known) return this.#describe(packageId, `The package keeps its source, ${known}.`);
    if (remoteRepo === undefined) {
      // Called outside the package's turn, so a slow host does not hold up other operations on the
      // package.
      await getPackagesHost().linkRemoteRepo(dataContext, packageId);
    } else if (isPackageSourceUrl(remoteRepo)) {
      // Waits for the turn by itself, so it must not be called from within one.
      await recordRemoteRepo(dataContext, packageId, remoteRepo);
    } else {
      throw new Error('A source is an "https://", a "git@host:" or an "orvel://" address');
    }
    // Nothing that runs has changed, so no load follows, and an earlier load failure is not
    // thrown.
    return this.#describe(packageId);
  }

  /** Runs a package that was just added from a folder, also if another device had stored the same build before. */
  #runAdded(
    { packageId, packageVersion, warning }: AddedPackage,
    other?: string,
  ): Promise<PackageResult> {
    const dataContext = this.#dataContext;
    return this.#change(packageId, async () => {
      const row = await requirePackage(dataContext, packageId);
      const isDev = packageVersion.versionTag === 'dev';
      // A release that comes in from a folder leaves an existing selection alone. A dev build goes
      // on, as the user wants to see it run.
      if (!isDev && row.activePackageVersionId) return joinWarnings(warning, other);
      // A dev build is selected for this device only. A first release is selected for the whole
      // group by an Admin, and by anyone else just for the device: a "beta" added by a Writer runs
      // on that Writer's device.
      const isForGroup = !isDev && (await hasRole(dataContext, GroupMemberRole.Admin));
      const pinned = await (isForGroup ? selectForGroup : selectForDevice)(
        dataContext,
        row,
        packageVersion,
      );
      return joinWarnings(warning, other, pinned);
    });
  }

  /** Installs the build in the package's folder. Does nothing for a Reader, who may store no build. */
  async #installFolder(packageId: string) {
    const dataContext = this.#dataContext;
    // Peeks because a missing host is no error here: reload then simply runs the stored version.
    const deps = peekPackagesHost()?.installerDeps;
    if (!deps || !(await hasRole(dataContext, GroupMemberRole.Writer))) return undefined;
    const localPath = await findPackageFolder(packageId, dataContext, deps);
    if (!localPath) return undefined;
    return installPackageFromBundles(dataContext, deps, packageId, { localPath });
  }

  /**
   * Answers a warning if the hooks outlast the wait. A runtime that offers no `whenStarted`, or
   * answers undefined, leaves nothing to wait for.
   */
  async #awaitStartHooks(packageId: string): Promise<Warning> {
    const started = packageLoaderOf(this.#dataContext).isolatedRuntime?.whenStarted?.(packageId);
    try {
      if (started !== undefined) await withTimeout(started, START_HOOKS_WAIT_MS, STILL_STARTING);
      return undefined;
    } catch (error) {
      // Only the timeout turns into a warning. What a hook itself threw goes on to the caller and
      // fails the reload.
      if (errorMessage(error) !== STILL_STARTING) throw error;
      return STILL_STARTING;
    }
  }

  /**
   * The common frame of the operations that alter a selection. The change and the load share one
   * turn, so no other operation on the package comes between them. If `change` throws, nothing is
   * loaded from here; what it answers ends up among the result's warnings.
   */
  #change(packageId: string, change: () => Promise<Warning>): Promise<PackageResult> {
    return inPackageTurn(this.#dataContext, packageId, async () => {
      const warning = await change();
      await runSelectedVersion(this.#dataContext, packageId);
      return this.#result(packageId, warning);
    });
  }

  /**
   * For operations that promise a running package: a failed one is thrown, while one that waits or
   * is disabled is described with its reason.
   */
  async #result(packageId: string, ...warnings: Warning[]): Promise<PackageResult> {
    const failure = this.#failureOf(packageId);
    if (failure) throw new Error(failure);
    return this.#describe(packageId, ...warnings);
  }

  /**
   * Never turns a failed state into an error by itself, which promote relies on.
   */
  async #describe(packageId: string, ...warnings: Warning[]): Promise<PackageResult> {
    const details = await describePackage(this.#dataContext, packageId);
    const { status, reason, worker } = details.state ?? {};
    // A running package can still have a worker that broke, and that error is then the one to
    // show. For any other status the loader's own reason is used.
    const whyNotRunning = status === 'running' ? worker?.lastWorkerError?.message : reason;
    const warning = joinWarnings(
      ...warnings,
      whyNotRunning,
      packageGroupVersionWarning(packageId, details),
    );
    return { packageId, package: details, ...(warning && { warning }) };
  }

  /**
   * Undefined covers both a package that the loader does not know and one that has not failed. The
   * fixed text is for a failure without a recorded error, which would otherwise pass for success.
   */
  #failureOf(packageId: string): string | undefined {
    const state = packageLoaderOf(this.#dataContext).getPackageRuntimeState(packageId);
    if (state?.status !== 'failed') return undefined;
    return state.lastError?.message ?? 'The package could not be loaded';
  }

  /**
   * Brings in a package from the named store, or from one that findInstallSource picks. If that is
   * this very store, the package was removed from here and is restored instead of copied.
   */
  async #add(packageId: string, fromDataContextId?: string): Promise<Package> {
    const source = fromDataContextId
      ? requireDataContext(this.#dataContext, fromDataContextId)
      : await findInstallSource(this.#dataContext, packageId);
    if (source === this.#dataContext) return restoreRemovedPackage(source, packageId);
    // Selects the best version first: a copy gets the selected one, and there a device's updates move only its own choice.
    if (!source.groupId) await activateBestEligibleVersion(source, { packageId }, 'latest');
    // Read after the step above, which may just have moved the selection.
    const { activePackageVersionId } = await requirePackage(source, packageId);
    const version = await readPackageVersion(source, activePackageVersionId);
    if (version && !(await isApprovedVersion(version, source))) throw new Error(UNAPPROVED_COPY);
    return copyPackageToAnotherDataContext(packageId, source, this.#dataContext, ASKED);
  }

  /**
   * The secret key is fetched inside the callbacks, so it is asked for only when an add needs it
   * and is not kept in the manager.
   */
  #keyOptions() {
    return {
      personalContext: this.#dataContext.userContext.userDataContext,
      // The stored secret is opened with the user's key, and only the public half leaves this
      // function.
      async resolveSigningPublicKey(storedSecret: string) {
        const userKey = await getPackagesHost().getSecretKey();
        return hydrateKeys(decryptData<string>(storedSecret, userKey)).publicKey;
      },
      // The same user key and package id give the same seed each time. Changing the text would
      // give other seeds for packages that exist already.
      async getKeySeed(packageId: string) {
        const userKey = await getPackagesHost().getSecretKey();
        return sha256(`package signing key ${packageId} ${userKey}`);
      },
    };
  }
}

/** The row is read here, since a push may have taken minutes in which it changed. */
export function recordRemoteRepo(dataContext: DataContext, packageId: string, address: string) {
  return inPackageTurn(dataContext, packageId, async () => {
    const row = await requirePackage(dataContext, packageId);
    // In a group the row reaches the other members, so a login inside the address must not go into
    // it.
    await Packages(dataContext).signAndSave({ ...row, remoteRepo: withoutLogin(address) }, UNASKED);
  });
}

/** One of the user's stores. Asking the user context for an unknown id would create one. */
export function requireDataContext({ userContext }: DataContext, id: string): DataContext {
  const found = packageDataContexts(userContext).find(({ dataContextId }) => dataContextId === id);
  if (!found) throw new Error(`${id} is neither your personal store nor one of your groups`);
  return found;
}

/** Refuses a relative path: the caller does not know the host's working folder. */
function checkedPath(path: string): string {
  // isAbsolute is false for "~", which resolvePath expands later: "~/apps/notes" passes and
  // "apps/notes" is refused.
  if (isAbsolute(path) || path.startsWith('~')) return path;
  throw new Error(`The folder must be absolute or begin with "~": ${path}`);
}

/** Warns, after each reload of a folder, that another version runs than the folder's build. */
function passedOverWarning(
  { groupId }: DataContext,
  {
    packageVersion: { packageId, packageVersionId, version, versionTag },
    unchanged,
  }: InstalledBundles,
  running: Pick<PackageVersion, 'packageVersionId' | 'version'>,
): Warning {
  if (running.packageVersionId === packageVersionId) return undefined;
  // An unchanged release was stored by an earlier run, so staying on another version is nothing
  // new. A dev build is mentioned again each time.
  if (unchanged && versionTag !== 'dev') return undefined;
  // A personal store has no group id, and the command then goes without the option.
  const inStore = groupId ? ` -c ${groupId}` : '';
  return `The folder's build, v${version}, is stored, but this device stays on v${running.version}. To run the build, or see why it cannot run: orvel packages activate ${packageId} ${packageVersionId}${inStore}`;
}

function devCopyWarning({ version, packageVersionId }: PackageVersion): string {
  return `v${version} is a dev version, which no other device runs. To release it, choose Packages, this app, Versions and Promote, or run: orvel packages promote ${packageVersionId} beta`;
}

function alreadyHereWarning({ groupId }: DataContext): string {
  const inStore = groupId ? ` -c ${groupId}` : '';
  return `The package was here already and keeps its own versions, so none was copied. To release another build here, run: orvel packages import <folder>${inStore}, and promote it.`;
}
