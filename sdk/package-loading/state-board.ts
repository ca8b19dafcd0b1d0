/*
 * Holds the last known state of each package in one observable map, which every write replaces
 * with a new object instead of changing it in place. The methods that note an event build a whole
 * state and end in `record`, which stamps the time and ignores whatever comes after disposal.
 * Reads go through `#withHealth` again, so they give the worker's health as of the call, while a
 * subscriber to `states` sees it as of the last write.
 */
import type { PackageVersion } from '../data/packages/versions';
import { observable } from '../events/observable';
import type { IsolatedPackageHealth } from '../package-runtime/runtime';
import { errorMessage } from '../util/errors';
import { waitingReason } from './requirements';
import type {
  PackageRuntimeState,
  PackageRuntimeStates,
  RunningPackageVersion,
  WaitingPackageVersion,
} from './runtime-state';

type RecordedState = Omit<PackageRuntimeState, 'packageId' | 'updatedAt'>;

/** Publishes the runtime state of each package, with its worker's health attached. */
export class StateBoard {
  readonly states = observable<PackageRuntimeStates>({});
  readonly #healthOf: (packageId: string) => IsolatedPackageHealth | undefined;
  #isDisposed = false;

  constructor(healthOf: (packageId: string) => IsolatedPackageHealth | undefined) {
    this.#healthOf = healthOf;
  }

  get(packageId: string): PackageRuntimeState | undefined {
    const states = this.states();
    // An id such as "constructor" would otherwise find a member that the map inherits from Object.
    return Object.hasOwn(states, packageId) ? this.#withHealth(states[packageId]!) : undefined;
  }

  getAll(): PackageRuntimeStates {
    const states = Object.values(this.states());
    return Object.fromEntries(states.map((state) => [state.packageId, this.#withHealth(state)]));
  }

  /** Takes the place of the package's whole state. */
  record(packageId: string, state: RecordedState, updatedAt = Date.now()): void {
    // A load still under way at disposal would otherwise put its state back into the emptied map.
    if (this.#isDisposed) return;
    const whole = this.#withHealth({ ...state, packageId, updatedAt });
    this.states({ ...this.states(), [packageId]: whole });
  }

  recordWaiting(
    packageId: string,
    waiting: WaitingPackageVersion,
    running?: RunningPackageVersion,
  ): void {
    const reason = waitingReason(waiting.missing);
    this.record(packageId, { status: 'waiting', ...(running && { running }), waiting, reason });
  }

  recordLoadFailure(packageId: string, selected: PackageVersion | undefined, error: unknown): void {
    // Has to be read first, since `record` replaces the whole state: a failed load doesn't end the
    // version that already runs.
    const running = this.get(packageId)?.running;
    const at = Date.now();
    const lastError = {
      phase: 'load',
      message: errorMessage(error),
      ...(selected && { packageVersionId: selected.packageVersionId, version: selected.version }),
      at,
    } as const;
    this.record(packageId, { status: 'failed', ...(running && { running }), lastError }, at);
  }

  /** Notes that the version for which the package waited is no longer wanted. */
  endWaiting(packageId: string): void {
    const state = this.get(packageId);
    if (state?.status !== 'waiting') return;
    const { running } = state;
    this.record(packageId, running ? { status: 'running', running } : { status: 'unloaded' });
  }

  /** Whether a newer release is to take over once its files have come. */
  noteUpdate(packageId: string, lacksUpdate: boolean): void {
    const state = this.get(packageId);
    // An absent flag counts as false, so noting false on a fresh state publishes nothing.
    if (!state || Boolean(state.lacksUpdate) === lacksUpdate) return;
    this.record(packageId, { ...state, lacksUpdate }, state.updatedAt);
  }

  refreshHealth(packageId: string): void {
    const state = this.get(packageId);
    // Writes the same state again so that subscribers get the new health; `updatedAt` moves on
    // with it.
    if (state) this.record(packageId, state);
  }

  dispose(): void {
    this.#isDisposed = true;
    this.states({});
  }

  #withHealth({ worker: _outdated, ...state }: PackageRuntimeState): PackageRuntimeState {
    // The stored health is dropped above in any case, so a package that no longer runs keeps none.
    const worker = state.running && this.#healthOf(state.packageId);
    return worker ? { ...state, worker } : state;
  }
}
