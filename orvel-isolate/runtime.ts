/*
 * Keeps one slot for each package and moves builds in and out of it. An install or replacement
 * makes a build, registers its tables and contracts, and puts it into the slot in the same step as
 * the registry's change; the build it displaces is then retired. Lookups go through the slot, so
 * they see whichever build holds it at that moment. Builds are also tracked apart from the slots
 * until their retirement ends, because one that is still coming up, or already displaced, sits in
 * no slot but may have a process.
 */
import { dispatchAdmissionLevel } from '../sdk/contracts/provider/dispatch-authority';
import type { ContractEndpointRequest, ContractProviderEndpoint } from '../sdk/contracts/types';
import type {
  IsolatedPackageArtifact,
  IsolatedPackageManifest,
} from '../sdk/package-runtime/artifact/types';
import { validateIsolatedPackageArtifact } from '../sdk/package-runtime/artifact/validate';
import { setPackageNetworkPolicy } from '../sdk/package-runtime/network-policies';
import type {
  IsolatedInstallOptions,
  IsolatedInstallResult,
  IsolatedLifecycleOptions,
  IsolatedPackageRuntime,
  IsolatedPackageRuntimeOptions,
} from '../sdk/package-runtime/runtime';
import type { ToolCatalogTarget } from '../sdk/system/tool-catalog-ids';
import { Listeners } from '../sdk/util/listeners';
import { PackageBuild } from './build';
import { createPackageEndpoint } from './inbound/endpoint';
import { PackageFeeds } from './inbound/feeds';
import { describeInstall, publishContracts, registerTables } from './registration';
import type { HostServices, PackageSlot, RuntimeServices } from './services';
import type { PackageHealth } from './supervisor';

/** Installs, replaces and removes the packages of one data context. */
export class IsolatedRuntime implements IsolatedPackageRuntime {
  readonly #services: RuntimeServices;
  /**
   * Entries stay after an uninstall, with an absent `build`, so having a slot does not mean being
   * installed.
   */
  readonly #slotsByPackageId = new Map<string, PackageSlot>();
  /** Every build that may have a process, with its retirement once that has begun. */
  readonly #retirementsByBuild = new Map<PackageBuild, Promise<void> | undefined>();
  readonly #healthListeners = new Listeners<[packageId: string]>('Package health listener failed');
  #isDisposed = false;

  constructor(options: IsolatedPackageRuntimeOptions, host: HostServices) {
    this.#services = {
      ...host,
      options,
      resolveEndpoint: (request) => this.resolveEndpoint(request),
      notifyHealth: (packageId) => this.#healthListeners.notify(packageId),
    };
  }

  isInstalled(packageId: string): boolean {
    return this.#buildOf(packageId) !== undefined;
  }

  /** Waits for the source to be evaluated, never for start hooks, which may themselves wait for a contract. */
  install(artifact: IsolatedPackageArtifact, options: IsolatedInstallOptions) {
    // With a loader the install does not wait for the evaluation, so a source that fails to
    // evaluate does not make it fail.
    return this.#bringUp(artifact, options, options.loadProviderSource ? 'later' : 'now');
  }

  /** The new worker starts beside the old one, which serves until the new one takes over. */
  replace(artifact: IsolatedPackageArtifact, options: IsolatedInstallOptions) {
    return this.#bringUp(artifact, options, 'now');
  }

  async uninstall(packageId: string): Promise<void> {
    const build = this.#buildOf(packageId);
    if (!build) return;
    // The slot is emptied before the wait, so calls that arrive while the build retires find no
    // provider.
    this.#switchTo(packageId, undefined);
    await this.#retire(build);
  }

  async updateContractLifecycle(packageId: string, options: IsolatedLifecycleOptions) {
    const build = this.#requireBuild(packageId);
    const assertWanted = () => {
      options.assertCurrent();
      // Compares the build itself, not the package's id: if B replaced A during the awaits, the
      // package is still installed, but A's contracts must not overwrite those of B.
      if (build.slot.build !== build) throw new Error(`Package load invalidated: ${packageId}`);
    };
    await registerTables(build, () => publishContracts(build, options, assertWanted), options);
  }

  resolveEndpoint(request: ContractEndpointRequest): ContractProviderEndpoint | undefined {
    const { contractId, version } = request;
    // A provider named in the request wins over the registry's choice. If it is not installed here
    // the result is undefined, with no fallback to another provider.
    const packageId =
      request.providerPackageId ??
      this.#services.options.registry.getProviderPackageId(contractId, version);
    const build = packageId === undefined ? undefined : this.#buildOf(packageId);
    // The endpoint gets the slot, which outlasts this build, and not the build that was just
    // checked.
    return build?.implementationOf(request) && createPackageEndpoint(build.slot, request);
  }

  getEffectiveToolLevel(target: ToolCatalogTarget, packageId: string): number | undefined {
    const tools = this.#buildOf(packageId)?.implementationOf(target)?.tools;
    const tool = tools?.find(({ name }) => name === target.toolName);
    return tool && dispatchAdmissionLevel(tool.suggestedAccessLevel, tool.authorityPropagation);
  }

  getManifest(packageId: string): IsolatedPackageManifest | undefined {
    return this.#buildOf(packageId)?.manifest;
  }

  async whenStarted(packageId: string): Promise<void> {
    const { supervisor } = this.#requireBuild(packageId);
    await supervisor.whenRunning();
    // The end of the wait does not prove success, so the health is read afterwards and its last
    // error becomes the rejection.
    const { lastWorkerError } = supervisor.health;
    if (lastWorkerError) throw new Error(lastWorkerError.message);
  }

  getPackageHealth(packageId: string): PackageHealth | undefined {
    return this.#buildOf(packageId)?.supervisor.health;
  }

  subscribePackageHealth(callback: (packageId: string) => void): () => void {
    return this.#healthListeners.add(callback);
  }

  async dispose(): Promise<void> {
    // Set before anything else, so that an install waiting for its source or tables fails at its
    // next `assertWanted` instead of filling a slot again.
    this.#isDisposed = true;
    for (const [packageId, { build, feeds }] of this.#slotsByPackageId) {
      if (build) this.#switchTo(packageId, undefined);
      feeds.dispose();
    }
    // Goes over the tracked builds and not the slots, to include those still coming up and those
    // already retiring.
    await Promise.all([...this.#retirementsByBuild.keys()].map((build) => this.#retire(build)));
  }

  async #bringUp(
    artifact: IsolatedPackageArtifact,
    options: IsolatedInstallOptions,
    start: 'now' | 'later',
  ): Promise<IsolatedInstallResult> {
    const assertWanted = () => {
      options.assertCurrent();
      if (this.#isDisposed) throw new Error('Isolated package runtime disposed');
    };
    assertWanted();
    const manifest = validateIsolatedPackageArtifact(artifact);
    // Falls back to the artifact's own source when there is no loader, or when it returns nothing.
    const loadSource = () => options.loadProviderSource?.() ?? artifact.providerSource;
    const build = new PackageBuild(
      manifest,
      loadSource,
      this.#slotOf(manifest.packageId),
      this.#services,
    );
    // Tracked before the first await, so that `dispose` finds the build even while its source is
    // being evaluated.
    this.#retirementsByBuild.set(build, undefined);
    try {
      // The source is evaluated before the tables are stored: from then on, the running build's calls fail.
      if (start === 'now') await build.supervisor.whenEvaluated();
      assertWanted();
      await this.#register(build, options, assertWanted);
    } catch (error) {
      // Not awaited, so the caller hears of the failure without waiting for the retirement, which
      // stays tracked for `dispose`.
      void this.#retire(build);
      throw error;
    }
    build.activate();
    if (start === 'later') build.startLater();
    return describeInstall(build);
  }

  async #register(
    build: PackageBuild,
    options: IsolatedLifecycleOptions,
    assertWanted: () => void,
  ): Promise<void> {
    const { packageId } = build.manifest;
    // Done in the same step as the registry's change, so that no call finds a provider without a build.
    const takeOver = () => {
      // Must be read before `#switchTo` overwrites it. The old build's retirement is not awaited,
      // as this runs inside the registry's step.
      const replaced = build.slot.build;
      this.#switchTo(packageId, build);
      if (replaced) void this.#retire(replaced);
    };
    try {
      await registerTables(
        build,
        () => publishContracts(build, options, assertWanted, takeOver),
        options,
      );
    } catch (error) {
      // Tells whether `takeOver` has run. If not, the old build still holds the slot and goes on
      // serving, so nothing is touched here.
      if (build.slot.build === build) {
        // The new tables are stored but unusable, so neither build could work.
        this.#switchTo(packageId, undefined);
        this.#services.options.registry.unregister(packageId);
      }
      throw error;
    }
  }

  #switchTo(packageId: string, build: PackageBuild | undefined): void {
    const slot = this.#slotOf(packageId);
    slot.build = build;
    slot.feeds.follow(build);
    const network = build?.manifest.network;
    // The empty list is a default that the manifest's own `credentials` override. Without a build
    // or a `network` entry the policy is undefined, which replaces the one set for the previous
    // build.
    const policy = network && { credentials: [], ...network };
    setPackageNetworkPolicy(this.#services.options.dataContextId, packageId, policy);
    this.#healthListeners.notify(packageId);
  }

  /**
   * Callers that overlap, such as a replacement and `dispose`, share one promise, so
   * `build.retire()` is not started twice meanwhile. The entry goes once that settles, even by a
   * failure; this happens after the `set` below, since `finally` calls back asynchronously.
   */
  #retire(build: PackageBuild): Promise<void> {
    const retirement =
      this.#retirementsByBuild.get(build) ??
      build.retire().finally(() => this.#retirementsByBuild.delete(build));
    this.#retirementsByBuild.set(build, retirement);
    return retirement;
  }

  #slotOf(packageId: string): PackageSlot {
    const slot = this.#slotsByPackageId.get(packageId) ?? {
      feeds: new PackageFeeds(),
      variableKeys: new Set(),
    };
    this.#slotsByPackageId.set(packageId, slot);
    return slot;
  }

  /**
   * Unlike `#slotOf` this makes no slot, so asking about an unknown package leaves no trace.
   */
  #buildOf(packageId: string): PackageBuild | undefined {
    return this.#slotsByPackageId.get(packageId)?.build;
  }

  #requireBuild(packageId: string): PackageBuild {
    const build = this.#buildOf(packageId);
    if (!build) throw new Error(`Package ${packageId} is not installed`);
    return build;
  }
}
