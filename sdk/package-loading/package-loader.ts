// A catalog registers the system contracts that are declared when it starts.
import '../contracts/system';
import { setPackageLoaderFactory } from '../context/current';
import type { DataContext } from '../context/data-context';
import type {
  EndpointResolutionOptions,
  IPackageLoader,
  LoadPackagesOptions,
} from '../context/types';
import { ToolCatalog } from '../contracts/catalog/catalog';
import { notARegisteredProvider } from '../contracts/provider/resolvers';
import { ContractRegistry } from '../contracts/registry/registry';
import {
  connectToRemoteDevice,
  resolveRemoteTargetEndpoint,
} from '../contracts/router/remote-endpoint';
import { isSystemContractId } from '../contracts/system-contracts';
import type {
  ConsumedContract,
  ContractEndpointRequest,
  ContractProviderEndpoint,
} from '../contracts/types';
import { type Package, Packages } from '../data/packages/packages';
import type { PackageVersion } from '../data/packages/versions';
import type { Subscribable } from '../events/observable';
import { createIsolatedPackageTableGateway } from '../package-runtime/gateways/stored-tables';
import { createIsolatedPackagePersistentVarGateway } from '../package-runtime/gateways/variable-gateways';
import {
  getIsolatedPackageRuntimeFactory,
  type IsolatedPackageRuntime,
  type IsolatedPackageRuntimeOptions,
} from '../package-runtime/runtime';
import { orvelSystemPackageId } from '../system/ids';
import { errorMessage } from '../util/errors';
import { nextTurn, withTimeout } from '../util/timers';
import { settleProviders } from './chosen-providers';
import { isFormerMember, NOT_A_MEMBER } from './former-member';
import { guardedEndpoint } from './guarded-endpoint';
import { LoadTurns, WorkInFlight } from './load-turns';
import { createOnDemandLoader } from './on-demand-loads';
import { type LoadPackageOptions, PackageLoad } from './package-load';
import { bindProvider, consumedContractServed } from './provider-binding';
import { RequiredContracts } from './required-contracts';
import { type PackageInstance, RunningPackages, type UnloadOptions } from './running-packages';
import type { PackageRuntimeState, PackageRuntimeStates } from './runtime-state';
import { sharesUsersVariables } from './same-code';
import { StateBoard } from './state-board';
import { resolveDevicePackageVersion } from './version-resolver';

/** How long calls wait for the first load: a package that loops takes half a minute to fail, at each start anew. */
const FIRST_LOAD_PATIENCE_MS = 5000;

/**
 * Shared by the walk over all rows and by a single load, so that a disabled package shows the same
 * status and reason whichever of them stopped it.
 */
const DISABLED: UnloadOptions = {
  status: 'disabled',
  reason: 'The package is disabled in this group',
};

/**
 * Turns the package rows of one data context into running packages, and is where a contract call
 * made in that context finds its provider.
 *
 * For each row, `version-resolver` chooses a version. A `PackageLoad` checks that it may run and
 * reads its artifact. `RunningPackages` installs that into the isolated runtime, unless
 * `RequiredContracts` holds it back. What came of it stands on the `StateBoard`.
 */
export class PackageLoader implements IPackageLoader {
  /**
   * The one registry of this loader. The catalog, the required contracts, the isolated runtime and
   * the binding of providers all work on it, so a provider registered through one is visible to
   * the others.
   */
  readonly contractRegistry = new ContractRegistry();
  readonly toolCatalog: ToolCatalog;
  readonly requirements: RequiredContracts;
  /** Absent where no factory is registered, as in the window. */
  readonly isolatedRuntime?: IsolatedPackageRuntime;
  readonly #dataContext: DataContext;
  readonly #board = new StateBoard((packageId) =>
    this.isolatedRuntime?.getPackageHealth?.(packageId),
  );
  /**
   * Hands each load a guard, and is disposed of before anything else is torn down.
   */
  readonly #turns = new LoadTurns();
  /**
   * Work under way by package id. Whatever starts a package from here goes through `track`, or
   * `loadsSettled` would not wait for it.
   */
  readonly #loads = new WorkInFlight();
  readonly #running: RunningPackages;
  readonly #loadForCall: (packageId: string) => Promise<void>;
  readonly #stopFollowingHealth?: () => void;
  /**
   * Set by the first `loadAllPackages` and kept from then on. Neither this nor `#firstLoadInTime`
   * rejects, so a failed load doesn't fail the calls that wait for it.
   */
  #firstLoad?: Promise<void>;
  #firstLoadInTime?: Promise<void>;
  #disposal?: Promise<void>;
  /**
   * Goes from false to true once. Code that has awaited something reads it again before it starts
   * a package.
   */
  #isDisposed = false;

  /**
   * The parts need one another, so the order counts: the runtime is passed to `RunningPackages` as
   * a value and must exist by then, whereas the callbacks given to `RequiredContracts` and to the
   * runtime reach `#running` only when they are called, after it has been assigned.
   */
  constructor(dataContext: DataContext) {
    this.#dataContext = dataContext;
    this.toolCatalog = new ToolCatalog(dataContext, this.contractRegistry);
    this.requirements = new RequiredContracts({
      dataContext,
      registry: this.contractRegistry,
      isDisposed: () => this.#isDisposed,
      loadsSettled: (packageId) => this.loadsSettled(packageId),
      start: (packageId) => this.#loads.track(packageId, this.#startHeld(packageId)),
      restartEarlyStarters: () => this.#restartEarlyStarters(),
      stop: (...args) => this.#running.stopForRequirements(...args),
    });
    this.isolatedRuntime = getIsolatedPackageRuntimeFactory()?.(this.#runtimeOptions());
    this.#stopFollowingHealth = this.isolatedRuntime?.subscribePackageHealth?.((packageId) => {
      this.#board.refreshHealth(packageId);
      // A change of health can concern a package that ran before its required contracts were
      // there. The check requested here may lead to its restart through `#restartEarlyStarters`.
      if (this.#running.hasStartedTooEarly(packageId)) this.requirements.requestCheck();
    });
    this.#running = new RunningPackages({
      catalog: this.toolCatalog,
      runtime: this.isolatedRuntime,
      requirements: this.requirements,
      board: this.#board,
      turns: this.#turns,
    });
    this.#loadForCall = createOnDemandLoader(dataContext, this);
  }

  /**
   * Before any load has been asked for, this waits for the catalog alone. Afterwards it waits for
   * the whole first load, however long that takes, and then for the catalog.
   */
  get catalogReady(): Promise<void> {
    return this.#firstLoad?.then(() => this.toolCatalog.ready()) ?? this.toolCatalog.ready();
  }

  /**
   * A contract that isn't the system's may come from a package still to be loaded, so its callers
   * wait for the full first load. For a system contract the wait is capped: if the load takes 30
   * seconds, the call goes on after 5. With no load begun, there is nothing but the catalog to
   * wait for.
   */
  async whenServing(contractId: string): Promise<void> {
    if (!isSystemContractId(contractId)) return this.catalogReady;
    await this.#firstLoadInTime;
    await this.toolCatalog.ready();
  }

  get runtimeStates(): Subscribable<PackageRuntimeStates> {
    return this.#board.states;
  }

  getPackageRuntimeState(packageId: string): PackageRuntimeState | undefined {
    return this.#board.get(packageId);
  }

  getPackageRuntimeStates(): PackageRuntimeStates {
    return this.#board.getAll();
  }

  supportsIsolatedPackages(): boolean {
    return this.isolatedRuntime !== undefined;
  }

  isIsolatedInstalled(packageId: string): boolean {
    return this.supportsIsolatedPackages() && this.#running.get(packageId) !== undefined;
  }

  isRunningBuildOf(version: PackageVersion): boolean {
    return this.#running.isBuildOf(version);
  }

  /**
   * The caller gets the promise of its own load, including its failure. Only the first call fills
   * the two fields, so a later one, say with `force`, doesn't make contract calls wait again.
   */
  loadAllPackages(options: LoadPackagesOptions = {}): Promise<void> {
    const load = this.#loadAll(options);
    this.#firstLoad ??= load.catch(() => {});
    this.#firstLoadInTime ??= withTimeout(
      this.#firstLoad,
      FIRST_LOAD_PATIENCE_MS,
      'Still loading',
    ).catch(() => {});
    return load;
  }

  loadPackage(
    row: Package,
    options: LoadPackageOptions = {},
  ): Promise<PackageInstance | undefined> {
    return this.#loads.track(row.packageId, this.#load(row, options));
  }

  /**
   * Does nothing for a package that already runs, nor after disposal, when a late call must not
   * start one anew.
   */
  async loadOnDemand(packageId: string): Promise<void> {
    if (!this.#isDisposed && !this.#running.get(packageId)) await this.#loadForCall(packageId);
  }

  unloadPackage(packageId: string, options: UnloadOptions = {}): Promise<void> {
    // The system is never stopped, which would remove its contracts: any Writer can add a disabled row under its id.
    if (packageId === orvelSystemPackageId) return Promise.resolve();
    return this.#running.unload(packageId, options);
  }

  loadsSettled(packageId: string): Promise<void> {
    return this.#loads.settled(packageId);
  }

  resolutionStarted(): number {
    return this.requirements.resolutionStarted();
  }

  /** Ends the wait for versions that nobody wants any more. `lacksUpdate`: a newer one's files have yet to come. */
  resolutionSettled(
    packageId: string,
    triedIds: ReadonlySet<string>,
    token: number,
    lacksUpdate = false,
  ): void {
    // `token` is the number that `resolutionStarted` gave out for this resolution. The board ends
    // its waiting state only if the requirements really let the package go, but the note about an
    // update is refreshed either way.
    const isReleased = this.requirements.resolutionSettled(packageId, triedIds, token);
    if (isReleased) this.#board.endWaiting(packageId);
    this.#board.noteUpdate(packageId, lacksUpdate);
  }

  getActiveContractProviderPackageId(contractId: string, version: number): string | undefined {
    return this.contractRegistry.getProviderPackageId(contractId, version);
  }

  async resolveContractEndpoint(
    request: ContractEndpointRequest,
    options: EndpointResolutionOptions = {},
  ): Promise<ContractProviderEndpoint> {
    try {
      return await this.#resolveEndpoint(request, options);
    } catch (error) {
      // Membership is looked up only after a failure, so calls that succeed don't pay for it. Any
      // other error is passed on as it was.
      throw (await this.#hasStoppedFor(request)) ? new Error(NOT_A_MEMBER) : error;
    }
  }

  /** Whether the provider is missing because the user has left the group. Apps would take that for an update. */
  async #hasStoppedFor({ contractId, context }: ContractEndpointRequest): Promise<boolean> {
    // Someone else's call, as from another device, keeps its original error: the message speaks to
    // the local user about their own membership.
    const isByUser = context.callerUserId === this.#dataContext.userContext.userId;
    if (!isByUser || isSystemContractId(contractId)) return false;
    return isFormerMember(this.#dataContext).catch(() => false); // a damaged store says so elsewhere
  }

  async #resolveEndpoint(
    request: ContractEndpointRequest,
    options: EndpointResolutionOptions,
  ): Promise<ContractProviderEndpoint> {
    // Must come before the provider is looked up, since packages register their contracts while
    // they load.
    await this.whenServing(request.contractId);
    const { userContext } = this.#dataContext;
    const localDeviceId = userContext.deviceId();
    const remote = resolveRemoteTargetEndpoint(request, { localDeviceId, userContext });
    // A request for another device ends here, so its provider needn't be registered on this one.
    if (remote) return remote;

    // The option outranks the package named in the request, and that one outranks the active
    // provider. If there is none at all, a bare resolver may still answer.
    const providerPackageId = options.providerPackageId ?? this.#providerOf(request);
    // May load the package, so it has to precede the question whether the runtime has it
    // installed.
    if (providerPackageId) await this.#ensureRegistered(providerPackageId, request);
    if (
      providerPackageId &&
      !options.resolverOnly &&
      this.isolatedRuntime?.isInstalled(providerPackageId)
    ) {
      const isolated = this.resolveIsolatedEndpoint({ ...request, providerPackageId });
      if (isolated) return isolated;
      // An installed package that can't answer is an error. Falling through would let a resolver
      // in this process answer in its place.
      throw new Error(
        `Isolated provider ${providerPackageId} could not resolve ${request.contractId} v${request.version}`,
      );
    }
    const binding = bindProvider(this.contractRegistry, request, providerPackageId);
    // The binding compares resolvers and registrations, which a disposal needn't change. The added
    // check on `#isDisposed` is what retires endpoints handed out earlier.
    return guardedEndpoint(
      this.toolCatalog,
      request,
      { ...binding, isCurrent: () => !this.#isDisposed && binding.isCurrent() },
      options.resolveVariable,
    );
  }

  /**
   * Answers from what is installed at this moment: it neither waits for the first load nor loads a
   * package, and returns undefined if the provider isn't in the runtime.
   */
  resolveIsolatedEndpoint(request: ContractEndpointRequest): ContractProviderEndpoint | undefined {
    const providerPackageId = this.#providerOf(request);
    if (!providerPackageId || !this.isolatedRuntime?.isInstalled(providerPackageId))
      return undefined;
    return this.isolatedRuntime.resolveEndpoint({ ...request, providerPackageId });
  }

  consumedContractServed(consumed: ConsumedContract, isReportedSatisfied: boolean): boolean {
    return consumedContractServed(this.contractRegistry, consumed, isReportedSatisfied);
  }

  /**
   * Repeated calls share one disposal and its outcome.
   */
  dispose(): Promise<void> {
    this.#disposal ??= this.#dispose();
    return this.#disposal;
  }

  #runtimeOptions(): IsolatedPackageRuntimeOptions {
    const dataContext = this.#dataContext;
    const { dataContextId, userContext } = dataContext;
    const { userId } = userContext;
    return {
      registry: this.contractRegistry,
      dataContextId,
      // Without a user id there is no local user to speak of, and the runtime gets undefined.
      getLocalUserContext: () => (userId ? { userId, dataContext } : undefined),
      tableGateway: createIsolatedPackageTableGateway(dataContext),
      persistentVarGateway: createIsolatedPackagePersistentVarGateway(dataContext, (packageId) =>
        sharesUsersVariables(dataContext, packageId),
      ),
      providerGateway: {
        // `resolverOnly` skips the isolated branch of `#resolveEndpoint`. Without it, a request
        // that the runtime passes out for an installed package would be handed straight back to
        // the runtime.
        resolveEndpoint: (request) => this.resolveContractEndpoint(request, { resolverOnly: true }),
      },
      onWorkerOutput: (output) => this.#running.logWorkerOutput(output),
      getDeviceId: () => userContext.deviceId(),
      connectToDevice: (deviceId) =>
        connectToRemoteDevice({ deviceId, dataContextId }, userContext),
    };
  }

  async #loadAll({ after, force }: LoadPackagesOptions): Promise<void> {
    // Whatever the load is to follow may fail; the packages are loaded all the same.
    await after?.catch(() => {});
    await this.toolCatalog.ready();
    const packages = Packages(this.#dataContext);
    // One row per query, ordered by id, with the last id as cursor. Given rows a, b and c, the
    // query after a finds b. A row added during the walk is still met if its id sorts after the
    // cursor.
    const options = { pageSize: 1, sortBy: ['packageId'] };
    const loads: Promise<void>[] = [];
    for (let lastId = ''; ; ) {
      // Read when its turn comes, or what the user has chosen meanwhile would be undone.
      const [row] = await packages.list({ packageId: { $gt: lastId } }, options);
      if (!row) break;
      // Not awaited here, so a slow package doesn't hold up the ones after it. `#resolve` logs its
      // own failures, which leaves the unloads as the ones that can fail the whole load.
      const load = row.disabled
        ? this.unloadPackage(row.packageId, DISABLED)
        : this.#resolve(row, force);
      // The handler only keeps a failure from counting as unhandled while the walk goes on. The
      // array holds the original promise, so `Promise.all` still sees it.
      load.catch(() => {}); // awaited below, once all have begun
      loads.push(load);
      lastId = row.packageId;
      await nextTurn(); // each holds the thread for a while, and the window is starting too
    }
    await Promise.all(loads);
    // Packages held back for a contract are started by these checks, so the load isn't over before
    // they are.
    await this.requirements.checksSettled();
  }

  async #resolve(row: Package, force?: boolean): Promise<void> {
    try {
      await resolveDevicePackageVersion(row, this.#dataContext, { force, onlyFilesHere: true });
    } catch (error) {
      this.#warn(`Failed to load package "${row.name}" (${row.packageId}):`, error);
    }
  }

  async #load(row: Package, options: LoadPackageOptions): Promise<PackageInstance | undefined> {
    if (row.packageId === orvelSystemPackageId) return undefined; // no row speaks for the system
    // Comes before the look at what is running, so that even a forced load of a disabled row stops
    // the package.
    if (row.disabled) {
      await this.unloadPackage(row.packageId, DISABLED);
      return undefined;
    }
    const loaded = this.#running.get(row.packageId);
    // Without `force`, the running instance is returned as it is, even if the row has changed
    // since.
    if (loaded && !options.force) return loaded;
    const services = { dataContext: this.#dataContext, running: this.#running, board: this.#board };
    const guard = this.#turns.guardLoad(row.packageId);
    const instance = await new PackageLoad(services, row, options, guard).run();
    // Only once the package has started; a load that yields no instance leaves the choice of
    // providers alone.
    if (instance) await settleProviders(this.#dataContext, this.contractRegistry, row.packageId);
    return instance;
  }

  /**
   * Goes through the packages one by one. It first lets the loads of each finish and only then
   * asks whether it started too early, since one of those loads may have replaced the early start.
   */
  async #restartEarlyStarters(): Promise<void> {
    for (const packageId of Object.keys(this.#board.states())) {
      await this.loadsSettled(packageId);
      if (!this.#running.hasStartedTooEarly(packageId)) continue;
      // `onlyIfChanged` is off because the version is the same as before: what has changed is the
      // contracts around it, and the package would otherwise not be started again.
      await this.#loads.track(packageId, this.#startHeld(packageId, { onlyIfChanged: false }));
    }
  }

  async #startHeld(packageId: string, { onlyIfChanged = true } = {}): Promise<void> {
    try {
      // Read anew, as the row may have been disabled or deleted while the package was held.
      // Failures are logged and not thrown, so one package can't end the round of restarts.
      const row = await Packages(this.#dataContext).get(packageId);
      if (!row || row.disabled || this.#isDisposed) return;
      await resolveDevicePackageVersion(row, this.#dataContext, { force: true, onlyIfChanged });
    } catch (error) {
      this.#warn(
        `Couldn't start package ${packageId} once its required contracts were provided:`,
        error,
      );
    }
  }

  #providerOf({ providerPackageId, contractId, version }: ContractEndpointRequest) {
    return providerPackageId ?? this.getActiveContractProviderPackageId(contractId, version);
  }

  async #ensureRegistered(packageId: string, requested: ContractEndpointRequest): Promise<void> {
    const { contractId, version } = requested;
    // A function, because the answer is needed twice: before the load on demand and again after
    // it, when the package may have registered the contract.
    const isRegistered = () =>
      this.contractRegistry.getRegisteredProviderIds(contractId, version).includes(packageId);
    if (!isRegistered()) await this.loadOnDemand(packageId);
    if (!isRegistered()) throw notARegisteredProvider(packageId, requested);
  }

  /** Logs a warning, but none after the disposal, which fails every load under way. */
  #warn(text: string, error: unknown): void {
    if (!this.#isDisposed) console.warn(`[PackageLoader] ${text}`, errorMessage(error));
  }

  async #dispose(): Promise<void> {
    // Set before the first await, so from this moment endpoints count as retired, loads on demand
    // do nothing and the failures of interrupted loads aren't logged.
    this.#isDisposed = true;
    this.#turns.dispose();
    this.#stopFollowingHealth?.();
    try {
      await this.toolCatalog.dispose();
      await this.isolatedRuntime?.dispose();
    } finally {
      // Runs even if the catalog or the runtime fails to close, and the caller still gets that
      // error. The board goes last, as the parts before it report to it.
      this.#running.dispose();
      this.requirements.dispose();
      this.#board.dispose();
    }
  }
}

// Runs on import, so a module that wants loaders from the context only has to import this one.
setPackageLoaderFactory((dataContext) => new PackageLoader(dataContext));
