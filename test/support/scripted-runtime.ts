/*
 * Stands in for a package runtime by publishing contracts and keeping a record, without starting a
 * worker. Installs, replacements, removals and promotions pass through `#step`, which logs the
 * step and then waits for the test's `onStep`. `installed` holds what is in place, and endpoints
 * read their answers from it. Health is whatever the test reports.
 */
import type { ContractEndpointRequest } from '../../sdk/contracts/types';
import { providedContracts } from '../../sdk/package-loading/requirements';
import { isolatedContractToDefinition } from '../../sdk/package-runtime/artifact/definition';
import type {
  IsolatedExecutionMode,
  IsolatedPackageArtifact,
} from '../../sdk/package-runtime/artifact/types';
import type {
  IsolatedInstallOptions,
  IsolatedLifecycleOptions,
  IsolatedPackageHealth,
  IsolatedPackageRuntime,
  IsolatedPackageRuntimeOptions,
} from '../../sdk/package-runtime/runtime';
import { Listeners } from '../../sdk/util/listeners';
import { publishProvider } from './providers';

/**
 * An isolated runtime that registers contracts but runs no code, and that a test can halt between
 * any two steps. Every call to one of its packages answers that package's version number.
 */
export class ScriptedRuntime implements IsolatedPackageRuntime {
  /** Such as "install 1.0.0", oldest first. */
  readonly steps: string[] = [];
  readonly installed = new Map<string, IsolatedInstallOptions & IsolatedPackageArtifact>();
  readonly options: IsolatedPackageRuntimeOptions;
  supportedExecutionModes?: IsolatedExecutionMode[];
  /** Awaited at each step: "install", "replace", "installed" and "uninstall". */
  onStep?: (step: string) => unknown;
  readonly #healthByPackageId = new Map<string, IsolatedPackageHealth>();
  readonly #healthListeners = new Listeners<[string]>('Health listener failed');

  constructor(options: IsolatedPackageRuntimeOptions) {
    this.options = options;
  }

  isInstalled(packageId: string): boolean {
    return this.installed.has(packageId);
  }

  async install(
    artifact: IsolatedPackageArtifact,
    options: IsolatedInstallOptions,
    step = 'install',
  ) {
    const { packageId, version, provides, consumes, tables = [] } = artifact.manifest;
    const { registry } = this.options;
    await this.#step(`${step} ${version}`);
    // Checked after the halt, since the install may have been overtaken meanwhile. Nothing has
    // been published yet at this point.
    options.assertCurrent();
    const registrations = provides.map((contract) => ({
      definition: { ...isolatedContractToDefinition(contract, tables), devTag: 'dev' },
    }));
    await publishProvider(registry.toolCatalog!, packageId, registrations);
    // Recorded only after publication. Where options and artifact share a field name, the
    // artifact's value wins.
    this.installed.set(packageId, { ...options, ...artifact });
    // Calls `onStep` directly, so a test can halt here though "installed" does not appear in
    // `steps`.
    await this.onStep?.(`installed ${version}`);
    return {
      provided: providedContracts(provides),
      consumes: consumes.map((entry) => ({
        ...entry,
        satisfied: !!registry.selectProvider(entry),
      })),
    };
  }

  replace(artifact: IsolatedPackageArtifact, options: IsolatedInstallOptions) {
    return this.install(artifact, options, 'replace');
  }

  async uninstall(packageId: string): Promise<void> {
    // The entry goes before the halt, so calls already answer undefined while the step waits. An
    // unknown package logs no step.
    if (this.installed.delete(packageId)) await this.#step('uninstall');
  }

  async updateContractLifecycle(_packageId: string, options: IsolatedLifecycleOptions) {
    await this.#step(`promote ${options.contractLifecycle}`);
  }

  resolveEndpoint({ providerPackageId = '' }: ContractEndpointRequest) {
    // Looks the package up at each call, so an endpoint resolved before a replacement answers the
    // new version afterwards.
    const handleCall = async () => this.installed.get(providerPackageId)?.packageVersion;
    return { handleCall, dispose() {} };
  }

  getPackageHealth(packageId: string): IsolatedPackageHealth | undefined {
    return this.#healthByPackageId.get(packageId);
  }

  subscribePackageHealth(callback: (packageId: string) => void): () => void {
    return this.#healthListeners.add(callback);
  }

  reportHealth(packageId: string, health: IsolatedPackageHealth): void {
    // Stored before listeners are told, so one that asks `getPackageHealth` gets the new state.
    this.#healthByPackageId.set(packageId, health);
    this.#healthListeners.notify(packageId);
  }

  async dispose(): Promise<void> {
    this.installed.clear();
  }

  async #step(step: string): Promise<void> {
    // Logged before waiting, so a halted test already finds the step. If `onStep` fails, so does
    // the operation.
    this.steps.push(step);
    await this.onStep?.(step);
  }
}
