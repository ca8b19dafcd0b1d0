/*
 * Installs package builds, keeps or stops those that run, and writes each outcome to the state
 * board. An install passes the obstacle and requirement checks, then goes to the isolated runtime,
 * and only after that are the instance, the identity and the running state recorded. Loads can
 * overlap, so a guard is asked again after waiting and before shared state is written. Stops go
 * through a queue per package and clear the same maps that an install fills. The requirements
 * object is told of starts and unloads, so that it can look again at packages that depend on them.
 */
import type { ToolCatalog } from '../contracts/catalog/catalog';
import type { Package } from '../data/packages/packages';
import { NEEDS_TRUST } from '../data/packages/trust';
import type { PackageVersion } from '../data/packages/versions';
import { Logger } from '../logging/logger';
import { findContractEntry } from '../package-runtime/artifact/lookups';
import type { IsolatedExecutionMode } from '../package-runtime/artifact/types';
import type {
  IsolatedInstallResult,
  IsolatedLifecycleOptions,
  IsolatedPackageRuntime,
  IsolatedWorkerOutput,
} from '../package-runtime/runtime';
import type { AppNav } from '../system/app-nav';
import { deepEqual } from '../util/deep-equal';
import { hasProviderCode, type PackageBuild, type SelectedVersion } from './bundles';
import { type LoadGuard, type LoadTurns, WorkInFlight } from './load-turns';
import { matchBuildToRows } from './match-build';
import { consumedContractServed } from './provider-binding';
import type { RequiredContracts } from './required-contracts';
import { type ContractRequirements, type MissingContract, waitingReason } from './requirements';
import { mentionSourcesOf, type PackageRuntimeStatus, versionFieldsOf } from './runtime-state';
import { screensOf } from './screens';
import type { StateBoard } from './state-board';
import { isTrusted } from './users-choice';

/**
 * What is remembered of a running package. The navigation entries are kept so that they can still
 * be shown when the package is stopped to wait for a contract.
 */
export interface PackageInstance {
  packageId: string;
  appNavs?: AppNav[];
}

export interface UnloadOptions {
  /** "unloaded" if absent. */
  status?: PackageRuntimeStatus;
  reason?: string;
}

interface RunningPackagesServices {
  /**
   * Optional, since a host may lack one. Packages with provider code are then refused, while those
   * without it are still recorded as running.
   */
  catalog: ToolCatalog;
  runtime?: IsolatedPackageRuntime;
  requirements: RequiredContracts;
  board: StateBoard;
  turns: LoadTurns;
}

/** Puts builds into the isolated runtime and takes them out again, and records what came of it. */
export class RunningPackages {
  readonly #services: RunningPackagesServices;
  readonly #instancesByPackageId = new Map<string, PackageInstance>();
  /**
   * Tells which code runs: "local:" starts the identity of a build from the source folder, "file:"
   * comes before a bundle hash. There is no entry while the runtime is installing or replacing a
   * build.
   */
  readonly #identitiesByPackageId = new Map<string, string>();
  /**
   * The name is set at a start, the logger itself only at the first line of output.
   */
  readonly #loggersByPackageId = new Map<string, { name: string; logger?: Logger }>();
  readonly #stops = new WorkInFlight();

  constructor(services: RunningPackagesServices) {
    this.#services = services;
  }

  /** The package, if it runs and is not on its way out. */
  get(packageId: string): PackageInstance | undefined {
    // The instance stays in the map until its stop has finished, so a pending stop has to hide it.
    return this.#stops.has(packageId) ? undefined : this.#instancesByPackageId.get(packageId);
  }

  /** Settles once the package has stopped. A load waits for it, or the stop would remove the new contracts. */
  stopsSettled(packageId: string): Promise<void> {
    return this.#stops.settled(packageId);
  }

  /** A build from the source folder counts as that of the package's dev version. */
  isBuildOf({ packageId, versionTag, packageBundleFileHash }: PackageVersion): boolean {
    const identity = this.#identitiesByPackageId.get(packageId);
    if (identity?.startsWith('local:')) return versionTag === 'dev';
    // Without a recorded identity this is false, as undefined equals no "file:" string.
    return identity === `file:${packageBundleFileHash}`;
  }

  /** Puts the build into the runtime. Answers nothing if it cannot run here, or has to wait for a contract. */
  async install(build: PackageBuild, guard: LoadGuard): Promise<PackageInstance | undefined> {
    const { board, requirements: holds } = this.#services;
    const { row } = build;
    const { manifest } = build.artifact;
    const { packageId } = row;
    // Each later check of the guard follows an await, during which a newer load may have taken
    // over.
    guard.assertCurrent();
    const version = matchBuildToRows(build);
    const obstacle = await this.#findObstacle(build);
    guard.assertCurrent();
    // Skipping also unloads a build of this package that ran until now.
    if (obstacle) return this.#skip(row, obstacle);

    const mentionSources = mentionSourcesOf(row, manifest);
    const shown = { ...versionFieldsOf(version), ...(mentionSources.length && { mentionSources }) };
    const { appNavs, executionMode = 'sandbox' } = manifest;
    const { requirements, missing } = holds.evaluate(manifest);
    if (missing.length > 0) {
      holds.hold(packageId, version.packageVersionId, requirements);
      const { provides } = requirements;
      const waiting = { ...shown, missing, provides, ...(appNavs?.length && { appNavs }) };
      // An older build is not stopped here, so its running state is handed on and stays on the
      // board while the new version waits.
      board.recordWaiting(packageId, waiting, board.get(packageId)?.running);
      return undefined;
    }

    // The version matched to the rows replaces the build's own, so the runtime gets the same
    // version fields as the board.
    const { provided: provides, consumes } = await this.#start({ ...build, version }, guard);
    const screens = await screensOf(version, build.dataContext);
    guard.assertCurrent();
    const instance = { packageId, appNavs };
    this.#instancesByPackageId.set(packageId, instance);
    this.#identitiesByPackageId.set(packageId, build.identity);
    board.record(packageId, {
      status: 'running',
      running: {
        ...shown,
        ...screens,
        kind: 'isolated',
        executionMode,
        provides,
        consumes: consumes.map((reported) => this.#withServed(build, reported)),
      },
    });
    // Comes after the board entry, because it drops this version's hold and requests a check of
    // the other packages, which may read that entry.
    holds.started(packageId, version.packageVersionId, requirements);
    return instance;
  }

  /**
   * Whether this very code runs already. If it has been released since, or has got other screens, the
   * runtime or the window is told.
   */
  async keepRunningBuild(
    { version, dataContext }: Pick<SelectedVersion, 'version' | 'dataContext'>,
    identity: string,
    guard: LoadGuard,
  ): Promise<boolean> {
    const { board, runtime } = this.#services;
    const { packageId } = version;
    const state = board.get(packageId);
    const running = state?.running;
    // "waiting" counts too: an older build can run on while a newer version waits for its
    // contracts.
    const isSameBuild =
      (state?.status === 'running' || state?.status === 'waiting') &&
      this.#identitiesByPackageId.get(packageId) === identity;
    if (!running || !isSameBuild) return false;
    const { executionMode } = running;
    const current = { ...version, version: running.version }; // a build from the source folder has its own number
    // The same code can arrive under another version, so the right to run privileged is asked for
    // the version given now.
    if (!(await mayRunAs(executionMode, { version, dataContext, identity }))) return false;
    const screens = await screensOf(version, dataContext);
    const kept = { ...running, ...versionFieldsOf(current), ...screens };
    const isSameVersion =
      running.packageVersionId === version.packageVersionId &&
      running.versionTag === version.versionTag;
    // The code is the same, but its lifecycle may not be: a dev build that is released goes from
    // "mutable" to "stable" without a new install.
    if (!isSameVersion) {
      if (!runtime?.updateContractLifecycle) return false;
      try {
        await runtime.updateContractLifecycle(packageId, lifecycleOf(current, guard));
      } catch {
        return false; // installing the build anew either works or tells what is wrong
      }
    }
    if (!guard.isCurrent()) return false;
    // Nothing has changed, so the board is not written.
    if (deepEqual(kept, running)) return true;
    // The board is read again because other fields of the state may have changed during the
    // awaits; only the running part is replaced.
    board.record(packageId, { ...(board.get(packageId) ?? state), running: kept });
    return true;
  }

  /** Told after the version has started, since its tools need not wait for its screens. */
  noteScreens({ packageId, packageVersionId }: PackageVersion, lacksScreens: boolean): void {
    const { board } = this.#services;
    const state = board.get(packageId);
    const running = state?.running;
    // The answer about the screens can come late, when another version runs already.
    if (running?.packageVersionId !== packageVersionId) return;
    // An absent flag counts as false, so a first report that nothing is lacking writes nothing.
    if (Boolean(running.lacksScreens) === lacksScreens) return;
    board.record(packageId, { ...state!, running: { ...running, lacksScreens } });
  }

  /** Whether the start hooks failed while an optional contract had no provider, and it has one now. */
  hasStartedTooEarly(packageId: string): boolean {
    const { board, catalog, runtime } = this.#services;
    const { status, running, worker } = board.get(packageId) ?? {};
    // A failed start hook shows as a worker that runs but carries an error.
    if (status !== 'running' || worker?.status !== 'running' || !worker.lastWorkerError)
      return false;
    const { consumes = [] } = runtime?.getManifest?.(packageId) ?? {};
    // The board holds what was served at the start, the registry what is provided now. A contract
    // recorded with satisfied false that now finds a provider makes the answer true.
    return consumes.some(
      (consumed) =>
        findContractEntry(running?.consumes ?? [], consumed.contractId, consumed.version)
          ?.satisfied === false && catalog.registry.selectProvider(consumed) !== undefined,
    );
  }

  /**
   * Stops the package for good: its holds go as well, so a new provider does not bring it back.
   * The status is recorded only once the stop is through.
   */
  async unload(packageId: string, { status = 'unloaded', reason }: UnloadOptions): Promise<void> {
    const { board, requirements, turns } = this.#services;
    turns.guardLoad(packageId);
    // Done before the wait, so that a check running meanwhile neither starts nor stops this
    // package.
    requirements.unloaded(packageId);
    await this.#stop(packageId, () =>
      board.record(packageId, { status, ...(reason && { reason }) }),
    );
    // Only after the stop are the package's contracts gone, and those that required them can be
    // found.
    requirements.requestCheck();
  }

  /**
   * Stops a package that lost a contract but shows it as waiting. Unlike unload it leaves the
   * holds alone, since a hold is what starts the package again.
   */
  async stopForRequirements(
    packageId: string,
    missing: MissingContract[],
    { provides }: ContractRequirements,
  ): Promise<void> {
    const { board, turns } = this.#services;
    turns.guardLoad(packageId);
    const { status, running, waiting } = board.get(packageId) ?? {};
    if (status === 'waiting' && waiting) {
      // A newer version waits already. Its entry is kept, and only the running build is left out.
      board.recordWaiting(packageId, waiting);
    } else if (running) {
      const { mentionSources } = running;
      // Must be read before the stop, which deletes the instance.
      const appNavs = this.#instancesByPackageId.get(packageId)?.appNavs;
      board.recordWaiting(packageId, {
        ...versionFieldsOf(running),
        missing,
        provides,
        ...(mentionSources && { mentionSources }),
        ...(appNavs?.length && { appNavs }),
      });
    }
    console.warn(`[PackageLoader] Stopped package ${packageId}. ${waitingReason(missing)}`);
    // No callback is passed, so the waiting state recorded above remains.
    await this.#stop(packageId);
  }

  logWorkerOutput({ packageId, stream, line }: IsolatedWorkerOutput): void {
    // Output that comes before any start has set a name is logged under the package id.
    const named = this.#loggersByPackageId.get(packageId) ?? { name: packageId };
    named.logger ??= new Logger(named.name, { process: 'worker' });
    this.#loggersByPackageId.set(packageId, named);
    if (stream === 'stderr') named.logger.error(line);
    else named.logger.log(line);
  }

  /** Forgets all packages. Call it after the runtime has been disposed. */
  dispose(): void {
    // Goes over the instances before they are cleared, as their keys tell which providers to
    // unregister.
    for (const packageId of this.#instancesByPackageId.keys()) {
      this.#services.catalog.registry.unregister(packageId);
    }
    this.#instancesByPackageId.clear();
    this.#identitiesByPackageId.clear();
    this.#loggersByPackageId.clear();
  }

  /** Why the build cannot run here, if so. */
  async #findObstacle(build: PackageBuild): Promise<string | undefined> {
    const { runtime } = this.#services;
    const { executionMode = 'sandbox' } = build.artifact.manifest;
    // A package without provider code needs neither a runtime nor trust, so this question comes
    // first.
    if (!hasProviderCode(build.artifact)) return undefined;
    if (!runtime) return 'This host has no isolated package runtime';
    // A runtime that does not list its modes is taken to support them all, because undefined is
    // not false.
    if (runtime.supportedExecutionModes?.includes(executionMode) === false)
      return 'This package runs only on desktop or headless';
    return (await mayRunAs(executionMode, build)) ? undefined : NEEDS_TRUST;
  }

  async #skip({ packageId, name }: Package, reason: string): Promise<undefined> {
    await this.unload(packageId, { status: 'unsupported', reason });
    const why = this.#services.runtime
      ? `: ${reason}`
      : ' because this host does not provide an isolated runtime.';
    console.warn(`[PackageLoader] Skipping isolated package "${name}"${why}`);
  }

  async #start(build: PackageBuild, guard: LoadGuard): Promise<IsolatedInstallResult> {
    const { runtime } = this.#services;
    if (!runtime) return this.#startWithoutRuntime(build, guard);
    const { row, version, artifact, loadProviderSource } = build;
    const { packageId, name } = row;
    // A renamed package gets a fresh entry without a logger, so its next output appears under the
    // new name. With the same name the logger is kept.
    if (this.#loggersByPackageId.get(packageId)?.name !== name) {
      this.#loggersByPackageId.set(packageId, { name });
    }
    const options = {
      ...lifecycleOf(version, guard),
      ...(loadProviderSource && { loadProviderSource }),
    };
    // A load that overtakes this one from here on cannot know which build the runtime holds.
    const replaced = this.#identitiesByPackageId.get(packageId);
    this.#identitiesByPackageId.delete(packageId);
    try {
      return await (runtime.isInstalled(packageId)
        ? runtime.replace(artifact, options)
        : runtime.install(artifact, options));
    } catch (error) {
      // After a failed replace the former build may still be installed. Its identity is restored
      // only then, and only if no newer load has taken over, so that keepRunningBuild can
      // recognise it again.
      const runsOn = guard.isCurrent() && runtime.isInstalled(packageId);
      if (runsOn && replaced) this.#identitiesByPackageId.set(packageId, replaced);
      throw error;
    }
  }

  async #startWithoutRuntime(
    { row, artifact }: PackageBuild,
    guard: LoadGuard,
  ): Promise<IsolatedInstallResult> {
    const { catalog } = this.#services;
    // An earlier build may have provided contracts, and this one has no code to serve them. The
    // callback is empty because install records the new instance itself.
    await catalog.removeProvider(row.packageId, () => {}, guard.assertCurrent);
    const consumes = artifact.manifest.consumes.map(({ contractId, version }) => {
      const satisfied = catalog.registry.getProviderPackageId(contractId, version) !== undefined;
      return { contractId, version, satisfied };
    });
    return { provided: [], consumes };
  }

  #withServed({ artifact }: PackageBuild, reported: IsolatedInstallResult['consumes'][number]) {
    const { contractId, version, satisfied } = reported;
    // The manifest entry also carries which providers are accepted; the reported one stands in if
    // the manifest has no match.
    const consumed = findContractEntry(artifact.manifest.consumes, contractId, version) ?? reported;
    const { registry } = this.#services.catalog;
    return { ...reported, satisfied: consumedContractServed(registry, consumed, satisfied) };
  }

  /** Stops of one package run in turn, so the state that stays is that of the last one asked for. */
  #stop(packageId: string, onStopped?: () => void): Promise<void> {
    const { catalog, runtime } = this.#services;
    return this.#stops.queue(packageId, async () => {
      // The order matters: the runtime lets go first, then the provider and the map entries are
      // removed, and the final state is recorded last. If a step fails, the later ones do not run.
      await runtime?.uninstall(packageId);
      await catalog.removeProvider(packageId, () => {
        this.#instancesByPackageId.delete(packageId);
        this.#identitiesByPackageId.delete(packageId);
      });
      onStopped?.();
    });
  }
}

/** Whether the build may run with these rights. One from the source folder on this device is the user's own. */
async function mayRunAs(
  executionMode: IsolatedExecutionMode,
  { version, dataContext, identity }: Pick<PackageBuild, 'version' | 'dataContext' | 'identity'>,
): Promise<boolean> {
  // Trust is asked only for privileged builds from elsewhere; sandboxed ones pass without it.
  if (executionMode !== 'privileged' || identity.startsWith('local:')) return true;
  return isTrusted(version, dataContext);
}

function lifecycleOf(
  { packageVersionId, version, versionTag }: PackageVersion,
  { assertCurrent }: LoadGuard,
): IsolatedLifecycleOptions {
  // Versions tagged dev or beta may still change their contracts; any other tag, or none, makes
  // them stable.
  const contractLifecycle = versionTag === 'dev' || versionTag === 'beta' ? 'mutable' : 'stable';
  return {
    contractLifecycle,
    packageVersionId,
    packageVersion: version,
    versionTag,
    assertCurrent,
  };
}
