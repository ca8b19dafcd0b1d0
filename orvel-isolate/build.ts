import type { ContractVersion } from '../sdk/contracts/types';
import { findImplementation } from '../sdk/package-runtime/artifact/lookups';
import type {
  IsolatedObservableDeclaration,
  IsolatedPackageManifest,
  IsolatedProvidedContract,
} from '../sdk/package-runtime/artifact/types';
import { deferred } from '../sdk/util/deferred';
import type { WireValue } from '../worker/codec/format';
import { Deliveries } from './outbound/deliveries';
import { answerHostCall } from './outbound/host-calls';
import { WaitingChanges } from './outbound/waiting-changes';
import { type InvokeOptions, WorkerProcess } from './process/worker-process';
import { isForUser, type PackageSlot, type RuntimeServices } from './services';
import { type Launched, Supervisor } from './supervisor';

/** One version of a package as it was installed: its manifest, its code, and the worker that runs it. */
export class PackageBuild {
  readonly manifest: IsolatedPackageManifest;
  readonly services: RuntimeServices;
  readonly slot: PackageSlot;
  readonly supervisor: Supervisor;
  /** The values that the worker has published last, of the observables that no variable holds. */
  readonly publishedValues = new WeakMap<IsolatedObservableDeclaration, unknown>();
  readonly #loadSource: () => Promise<string> | string;
  readonly #activation = deferred();
  /**
   * The changes of each table since the installation. At a start of the host, what others have written meanwhile
   * arrives before the worker runs, and its start hooks would watch too late to hear of it.
   */
  readonly #earlyChanges = new Map<string, WaitingChanges>();
  #source?: string;
  #deliveries?: Deliveries;

  constructor(
    manifest: IsolatedPackageManifest,
    loadSource: () => Promise<string> | string,
    slot: PackageSlot,
    services: RuntimeServices,
  ) {
    this.manifest = manifest;
    this.services = services;
    this.slot = slot;
    this.#loadSource = loadSource;
    this.supervisor = new Supervisor({
      limits: services.limits,
      launch: () => this.#launch(),
      activated: this.#activation.promise,
      onHealthChange: () => slot.build === this && services.notifyHealth(manifest.packageId),
    });
  }

  /** Answers the host calls that have waited for the package's tables and contracts to stand. */
  activate(): void {
    this.#activation.resolve();
  }

  /** Starts the worker when its turn comes, unless a call needs it before. */
  startLater(): void {
    const { options, startQueue } = this.services;
    const { packageId, tables = [] } = this.manifest;
    const { tableGateway } = options;
    for (const table of tables) {
      if (!tableGateway) break;
      const changes = new WaitingChanges(tableGateway, packageId, table);
      changes.whenLive.catch(() => this.#earlyChanges.delete(table.name)); // a watch of its own says why
      this.#earlyChanges.set(table.name, changes);
    }
    startQueue(() => {
      const forget = () => this.#endEarlyChanges(); // nobody will ask for the rest
      this.supervisor.whenRunning().then(forget, forget);
      return this.supervisor.whenEvaluated();
    });
  }

  /** Hands the table's early changes to its first watcher, and nothing to any other. */
  takeEarlyChanges(tableName: string): WaitingChanges | undefined {
    const changes = this.#earlyChanges.get(tableName);
    this.#earlyChanges.delete(tableName);
    return changes;
  }

  implementationOf(requested: ContractVersion): IsolatedProvidedContract | undefined {
    return findImplementation(this.manifest.provides, requested);
  }

  /** Waits for the package's start first, and brings it about if need be. */
  async invoke(handlerName: string, args: unknown, options: InvokeOptions): Promise<WireValue> {
    const worker = this.supervisor.runningWorker ?? (await this.supervisor.whenRunning());
    if (!worker) throw new Error(`Package ${this.manifest.packageId} has no provider code`);
    return worker.invoke(handlerName, args, options);
  }

  /** Deliveries end at once, or both this build and the next would act on each of them. */
  retire(): Promise<void> {
    this.#deliveries?.dispose();
    this.#endEarlyChanges();
    return this.supervisor.retire();
  }

  #endEarlyChanges(): void {
    for (const changes of this.#earlyChanges.values()) changes.end();
    this.#earlyChanges.clear();
  }

  async #launch(): Promise<Launched | undefined> {
    this.#source ??= await this.#loadSource();
    if (!this.#source.trim()) return undefined;
    const { packageId, version, executionMode: mode = 'sandbox' } = this.manifest;
    const { limits, launch, options } = this.services;
    const worker: WorkerProcess = new WorkerProcess(await launch(mode), {
      mode,
      limits,
      onOutput: (stream, line) => options.onWorkerOutput({ packageId, stream, line }),
      isForUser: (callerUserId) => isForUser(this.services, callerUserId),
      onHostCall: async (member, args, origin) => {
        await this.#activation.promise;
        return answerHostCall(member, args, { build: this, deliveries, ...origin });
      },
    });
    const deliveries = new Deliveries(worker, limits);
    void worker.ended.then(() => deliveries.dispose());
    this.#deliveries = deliveries;
    const filename = `${packageId}@${version}.js`;
    return { worker, script: { source: this.#source, filename, deviceId: options.getDeviceId() } };
  }
}
