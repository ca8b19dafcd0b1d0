import type { DataContext } from '../context/data-context';
import type { ContractRegistry } from '../contracts/registry/registry';
import type { IsolatedPackageManifest } from '../package-runtime/artifact/types';
import { coalesce } from '../util/coalesce';
import { errorMessage } from '../util/errors';
import {
  type ContractRequirements,
  describeMissingContract,
  type MissingContract,
  missingRequirements,
  packageRequirements,
} from './requirements';

export interface RequiredContractsHost {
  dataContext: DataContext;
  registry: ContractRegistry;
  isDisposed(): boolean;
  loadsSettled(packageId: string): Promise<void>;
  start(packageId: string): Promise<void>;
  /** Runs the packages anew whose start hooks lacked a contract that is provided by now. */
  restartEarlyStarters(): Promise<void>;
  stop(
    packageId: string,
    missing: MissingContract[],
    requirements: ContractRequirements,
  ): Promise<void>;
}

interface RequiringVersion {
  packageVersionId?: string;
  requirements: ContractRequirements;
}

/** A version that is held back until its requirements are met. */
export interface RequirementHold extends RequiringVersion {
  /** Counts the holds, so that a version resolution knows which were added after it began. */
  sequence: number;
}

/** Starts a held package once each required contract has a provider, and holds a running one that loses one. */
export class RequiredContracts {
  readonly #host: RequiredContractsHost;
  /** The versions that wait for contracts, by package id and then by version id. */
  readonly #holds = new Map<string, Map<string, RequirementHold>>();
  readonly #runningByPackageId = new Map<string, RequiringVersion>();
  readonly #runChecks = coalesce(() => this.#check());
  #checking?: Promise<void>;
  #sequence = 0;

  constructor(host: RequiredContractsHost) {
    this.#host = host;
  }

  evaluate(manifest: IsolatedPackageManifest): {
    requirements: ContractRequirements;
    missing: MissingContract[];
  } {
    const requirements = packageRequirements(manifest);
    return { requirements, missing: this.#missing(requirements) };
  }

  hold(
    packageId: string,
    packageVersionId: string | undefined,
    requirements: ContractRequirements,
  ): void {
    const holds = this.#holds.get(packageId) ?? new Map<string, RequirementHold>();
    holds.set(packageVersionId ?? '', {
      packageVersionId,
      requirements,
      sequence: ++this.#sequence,
    });
    this.#holds.set(packageId, holds);
  }

  isHeld(packageId: string): boolean {
    return this.#holds.has(packageId);
  }

  started(
    packageId: string,
    packageVersionId: string | undefined,
    requirements: ContractRequirements,
  ): void {
    if (requirements.required.length === 0) this.#runningByPackageId.delete(packageId);
    else this.#runningByPackageId.set(packageId, { packageVersionId, requirements });
    this.#dropHolds(packageId, (hold) => hold.packageVersionId === packageVersionId);
    this.requestCheck();
  }

  unloaded(packageId: string): void {
    this.#holds.delete(packageId);
    this.#runningByPackageId.delete(packageId);
  }

  resolutionStarted(): number {
    return this.#sequence;
  }

  /** Drops the holds of versions that are no longer wanted. True when the last hold went with them. */
  resolutionSettled(packageId: string, triedIds: ReadonlySet<string>, token: number): boolean {
    if (!this.isHeld(packageId)) return false;
    this.#dropHolds(
      packageId,
      ({ packageVersionId, sequence }) =>
        !!packageVersionId && !triedIds.has(packageVersionId) && sequence <= token,
    );
    return !this.isHeld(packageId);
  }

  /** Looks again who can start or must stop. Call it whenever the set of providers may have changed. */
  requestCheck(): void {
    if (!this.#host.isDisposed()) this.#checking = this.#runChecks();
  }

  async checksSettled(): Promise<void> {
    for (let awaited: Promise<void> | undefined; awaited !== this.#checking; ) {
      awaited = this.#checking;
      await awaited;
    }
  }

  dispose(): void {
    this.#holds.clear();
    this.#runningByPackageId.clear();
  }

  async #check(): Promise<void> {
    try {
      await this.#stopDeprived();
      await this.#startSatisfied();
      await this.#host.restartEarlyStarters();
    } catch (error) {
      console.warn('[PackageLoader] Checking required contracts failed:', errorMessage(error));
    }
  }

  async #stopDeprived(): Promise<void> {
    for (const [packageId, running] of [...this.#runningByPackageId]) {
      if (this.#host.isDisposed()) return;
      if (this.#runningByPackageId.get(packageId) !== running) continue;
      const missing = this.#missing(running.requirements);
      if (missing.length === 0) continue;
      this.#runningByPackageId.delete(packageId);
      this.hold(packageId, running.packageVersionId, running.requirements);
      await this.#host.stop(packageId, missing, running.requirements);
      this.requestCheck(); // others may require what this one provided
    }
  }

  async #startSatisfied(): Promise<void> {
    const { registry } = this.#host;
    for (const [packageId, holds] of [...this.#holds]) {
      if (this.#host.isDisposed()) return;
      const satisfied = [...holds.values()].find(
        ({ requirements }) => missingRequirements(requirements, registry).length === 0,
      );
      if (!satisfied) continue;
      await this.#host.loadsSettled(packageId);
      // Another load may have ended this hold meanwhile, and wins.
      if (this.#holds.get(packageId)?.get(satisfied.packageVersionId ?? '') !== satisfied) continue;
      this.#holds.delete(packageId);
      await this.#host.start(packageId);
    }
  }

  #missing(requirements: ContractRequirements): MissingContract[] {
    const { dataContext, registry } = this.#host;
    return missingRequirements(requirements, registry).map((entry) =>
      describeMissingContract(dataContext, entry),
    );
  }

  #dropHolds(packageId: string, isStale: (hold: RequirementHold) => boolean): void {
    const holds = this.#holds.get(packageId);
    for (const [key, hold] of holds ?? []) {
      if (isStale(hold)) holds?.delete(key);
    }
    if (holds?.size === 0) this.#holds.delete(packageId);
  }
}
