import type { ToolCatalog } from '../catalog/catalog';
import { contractKey, keyOfContract } from '../contract-key';
import type {
  AlsoImplements,
  ConsumedContract,
  ContractDefinition,
  ContractRegistration,
  ContractValidationResult,
  ContractVersion,
} from '../types';
import { carriedDefinition, type DefinitionLookup, namedVersions } from './also-implements';
import { batchErrors } from './batch';
import { isDevContract, withoutDevTag } from './shape-changes';
import { validationResult } from './validation-result';

export interface ContractRegistryEntry {
  providerPackageId: string;
  definition: ContractDefinition;
  /** The contract version whose code answers: another one when reached through alsoImplements. */
  implementationContractId: string;
  implementationVersion: number;
  exposes: ContractVersion[];
}

export interface SelectedProvider {
  providerPackageId: string;
  definition: ContractDefinition;
}

interface KnownContract {
  /** Outlives the providers, so that a stable shape can't be changed by unloading a package. */
  definition: ContractDefinition;
  /** Ordered as the packages first registered. */
  entriesByPackageId: Map<string, ContractRegistryEntry>;
  activePackageId?: string;
  /** The last active provider that has gone. */
  formerPackageId?: string;
}

type Registrations = readonly ContractRegistration[];

/** Which contract versions one data context knows, who provides each, and which provider answers. */
export class ContractRegistry {
  toolCatalog?: ToolCatalog;

  readonly #contractsByKey = new Map<string, KnownContract>();
  readonly #keysByPackageId = new Map<string, Set<string>>();

  register(
    providerPackageId: string,
    definition: ContractDefinition,
    alsoImplements: readonly AlsoImplements[] = [],
  ): ContractValidationResult {
    return this.registerBatch(providerPackageId, [{ definition, alsoImplements }]);
  }

  /** Adds these contracts to those of the provider, or none of them if one is invalid. */
  registerBatch(providerPackageId: string, registrations: Registrations): ContractValidationResult {
    const settled = this.followStableDefinitions(registrations);
    const result = this.validateSettled(providerPackageId, settled);
    if (result.valid) this.commitRegistrations(providerPackageId, settled);
    return result;
  }

  /**
   * Puts these contracts in place of all that the provider had, or changes nothing if one is invalid. The provider stays
   * active wherever it was and still provides.
   */
  replaceBatch(providerPackageId: string, registrations: Registrations): ContractValidationResult {
    const settled = this.followStableDefinitions(registrations);
    const result = this.validateSettled(providerPackageId, settled);
    if (!result.valid) return result;

    const answered = this.#contractsOf(providerPackageId).filter(
      ({ activePackageId }) => activePackageId === providerPackageId,
    );
    this.unregister(providerPackageId);
    this.commitRegistrations(providerPackageId, settled);
    for (const { definition } of answered) {
      this.setActiveProvider(definition.contractId, definition.version, providerPackageId);
    }
    return result;
  }

  validateBatch(providerPackageId: string, registrations: Registrations): ContractValidationResult {
    return this.validateSettled(providerPackageId, this.followStableDefinitions(registrations));
  }

  /** A development build of a version known as stable counts as stable, and must match it. */
  followStableDefinitions(registrations: Registrations): ContractRegistration[] {
    const lookup = this.lookupFor(registrations);
    const follow = (definition: ContractDefinition) => {
      const known = lookup(definition.contractId, definition.version);
      const isOvertaken = isDevContract(definition) && known && !isDevContract(known);
      return isOvertaken ? withoutDevTag(definition) : definition;
    };
    return registrations.map((registration) => ({
      ...registration,
      definition: follow(registration.definition),
      alsoImplements: registration.alsoImplements?.map((entry) =>
        entry.definition ? { ...entry, definition: follow(entry.definition) } : entry,
      ),
    }));
  }

  validateSettled(
    providerPackageId: string,
    registrations: Registrations,
  ): ContractValidationResult {
    return validationResult(
      batchErrors(providerPackageId, registrations, this.lookupFor(registrations)),
    );
  }

  commitRegistrations(providerPackageId: string, registrations: Registrations): void {
    const lookup = this.lookupFor(registrations);
    for (const { definition, exposes } of registrations) {
      this.commitProvider(providerPackageId, definition, definition, exposes);
    }
    const mainKeys = new Set(registrations.map(({ definition }) => keyOfContract(definition)));
    for (const { definition: implementation, alsoImplements = [], exposes } of registrations) {
      for (const entry of alsoImplements) {
        for (const version of namedVersions(entry)) {
          if (mainKeys.has(contractKey(entry.contractId, version))) continue;
          const definition = lookup(entry.contractId, version) ?? carriedDefinition(entry, version);
          if (definition)
            this.commitProvider(providerPackageId, definition, implementation, exposes);
        }
      }
    }
  }

  /** A provider that comes later does not displace the active one. */
  commitProvider(
    providerPackageId: string,
    definition: ContractDefinition,
    implementation: ContractVersion,
    exposes: readonly ContractVersion[] = [],
  ): void {
    const key = keyOfContract(definition);
    const known: KnownContract = this.#contractsByKey.get(key) ?? {
      definition,
      entriesByPackageId: new Map(),
    };
    known.definition = definition;
    known.activePackageId ??= providerPackageId;
    known.entriesByPackageId.set(providerPackageId, {
      providerPackageId,
      definition,
      implementationContractId: implementation.contractId,
      implementationVersion: implementation.version,
      exposes: copyVersions(exposes),
    });
    this.#contractsByKey.set(key, known);
    const keys = this.#keysByPackageId.get(providerPackageId) ?? new Set();
    this.#keysByPackageId.set(providerPackageId, keys.add(key));
  }

  /** Removes a package's provisions. Where it was the active provider, the earliest that remains takes over. */
  unregister(providerPackageId: string): void {
    for (const known of this.#contractsOf(providerPackageId)) {
      known.entriesByPackageId.delete(providerPackageId);
      if (known.activePackageId !== providerPackageId) continue;
      known.formerPackageId = providerPackageId;
      [known.activePackageId] = known.entriesByPackageId.keys();
    }
    this.#keysByPackageId.delete(providerPackageId);
  }

  /** False when that package does not provide the version. */
  setActiveProvider(contractId: string, version: number, providerPackageId: string): boolean {
    const known = this.#known(contractId, version);
    if (!known?.entriesByPackageId.has(providerPackageId)) return false;
    known.activePackageId = providerPackageId;
    return true;
  }

  /** The first of the consumer's preferred providers that is here, or else the active one. */
  selectProvider(consumed: ConsumedContract): SelectedProvider | undefined {
    const { contractId, version, providerPackageIds = [], fallbackToDefaultProvider } = consumed;
    const takesActive = providerPackageIds.length === 0 || fallbackToDefaultProvider;
    const providerPackageId =
      providerPackageIds.find((id) => this.#entry(contractId, version, id)) ??
      (takesActive ? this.getProviderPackageId(contractId, version) : undefined);
    if (providerPackageId === undefined) return undefined;
    const definition = this.getProviderDefinition(contractId, version, providerPackageId);
    return definition && { providerPackageId, definition };
  }

  checkConsumerDependencies<Consumed extends ConsumedContract>(
    consumed: readonly Consumed[],
  ): { satisfied: Consumed[]; missing: Consumed[] } {
    const isProvided = ({ contractId, version }: Consumed) =>
      this.getProviderPackageId(contractId, version) !== undefined;
    return {
      satisfied: consumed.filter(isProvided),
      missing: consumed.filter((contract) => !isProvided(contract)),
    };
  }

  /** The active provider's definition. */
  resolve(contractId: string, version: number): ContractDefinition | undefined {
    return this.selectProvider({ contractId, version })?.definition;
  }

  /** The definition committed last, also when its providers have gone. */
  getDefinition(contractId: string, version: number): ContractDefinition | undefined {
    return this.#known(contractId, version)?.definition;
  }

  /** The definitions that a batch is held to. For a release, those of other packages: see `releaseOf`. */
  lookupFor([first]: Registrations): DefinitionLookup {
    return (contractId, version) => {
      const known = this.#known(contractId, version);
      if (!known || !first?.releaseOf) return known?.definition;
      const entries = [...known.entriesByPackageId.values()];
      return entries.find((entry) => entry.providerPackageId !== first.releaseOf)?.definition;
    };
  }

  /** The active provider. */
  getProviderPackageId(contractId: string, version: number): string | undefined {
    return this.#known(contractId, version)?.activePackageId;
  }

  /** The active provider, or the last one that has gone. */
  getLastProviderPackageId(contractId: string, version: number): string | undefined {
    const known = this.#known(contractId, version);
    return known?.activePackageId ?? known?.formerPackageId;
  }

  /** Lists the versions from the lowest on. */
  getProvidedVersions(contractId: string, providerPackageId: string): number[] {
    return this.#contractsOf(providerPackageId)
      .filter(({ definition }) => definition.contractId === contractId)
      .map(({ definition }) => definition.version)
      .sort((first, second) => first - second);
  }

  getRegisteredProviderIds(contractId: string, version: number): string[] {
    return [...(this.#known(contractId, version)?.entriesByPackageId.keys() ?? [])];
  }

  getProviderDefinition(
    contractId: string,
    version: number,
    providerPackageId: string,
  ): ContractDefinition | undefined {
    return this.#entry(contractId, version, providerPackageId)?.definition;
  }

  getProviderImplementation(
    contractId: string,
    version: number,
    providerPackageId: string,
  ): ContractVersion | undefined {
    const entry = this.#entry(contractId, version, providerPackageId);
    return (
      entry && { contractId: entry.implementationContractId, version: entry.implementationVersion }
    );
  }

  getExposedContracts(
    contractId: string,
    version: number,
    providerPackageId: string,
  ): ContractVersion[] {
    return copyVersions(this.#entry(contractId, version, providerPackageId)?.exposes ?? []);
  }

  getContractKeysForPackage(providerPackageId: string): string[] {
    return [...(this.#keysByPackageId.get(providerPackageId) ?? [])];
  }

  #known(contractId: string, version: number): KnownContract | undefined {
    return this.#contractsByKey.get(contractKey(contractId, version));
  }

  #entry(contractId: string, version: number, providerPackageId: string) {
    return this.#known(contractId, version)?.entriesByPackageId.get(providerPackageId);
  }

  #contractsOf(providerPackageId: string): KnownContract[] {
    return this.getContractKeysForPackage(providerPackageId).flatMap(
      (key) => this.#contractsByKey.get(key) ?? [],
    );
  }
}

function copyVersions(versions: readonly ContractVersion[]): ContractVersion[] {
  return versions.map(({ contractId, version }) => ({ contractId, version }));
}
