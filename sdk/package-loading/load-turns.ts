/** Fails once a later load, a stop or the loader's disposal has overtaken the load that holds it. */
export interface LoadGuard {
  isCurrent(): boolean;
  assertCurrent(): void;
}

/** Loads and stops of one package may overlap. Only the latest of them may take effect. */
export class LoadTurns {
  readonly #guardsByPackageId = new Map<string, LoadGuard>();
  #isDisposed = false;

  /** Begins a load of the package. The guard of an earlier one that still runs then says that it is outdated. */
  guardLoad(packageId: string): LoadGuard {
    const guard: LoadGuard = {
      isCurrent: () => !this.#isDisposed && this.#guardsByPackageId.get(packageId) === guard,
      assertCurrent() {
        if (!guard.isCurrent()) throw new Error(`Package load invalidated: ${packageId}`);
      },
    };
    this.#guardsByPackageId.set(packageId, guard);
    return guard;
  }

  dispose(): void {
    this.#isDisposed = true;
  }
}

/** The latest piece of one kind of work on each package, for as long as it is under way. */
export class WorkInFlight {
  readonly #endsByPackageId = new Map<string, Promise<void>>();

  track<Result>(packageId: string, work: Promise<Result>): Promise<Result> {
    const forget = () => {
      if (this.#endsByPackageId.get(packageId) === end) this.#endsByPackageId.delete(packageId);
    };
    const end = work.then(forget, forget);
    this.#endsByPackageId.set(packageId, end);
    return work;
  }

  /** Begins the work once that before it has ended. */
  queue<Result>(packageId: string, work: () => Promise<Result>): Promise<Result> {
    return this.track(packageId, this.#endsByPackageId.get(packageId)?.then(work) ?? work());
  }

  has(packageId: string): boolean {
    return this.#endsByPackageId.has(packageId);
  }

  /** Resolves once no work is under way, also none that has begun meanwhile. Never fails. */
  async settled(packageId: string): Promise<void> {
    while (this.has(packageId)) await this.#endsByPackageId.get(packageId);
  }
}
