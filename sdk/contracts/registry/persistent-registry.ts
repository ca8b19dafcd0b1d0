// biome-ignore-all lint/plugin: these rows never leave the device
import type { DataContext } from '../../context/data-context';
import { ContractProviders, type ContractRecord, Contracts } from '../../data/contracts';
import { groupBy } from '../../util/group-by';
import { newid } from '../../util/ids';
import { keyOfContract } from '../contract-key';
import type { ContractDefinition } from '../types';
import type { ContractRegistry } from './registry';

/** Writes a registry into a store, and reads it back. Of each contract the store keeps the highest version. */
export class PersistentContractRegistry {
  /**
   * Registering on it directly stores nothing: a caller that wants a registration to last must
   * also call persist.
   */
  readonly registry: ContractRegistry;
  readonly dataContext: DataContext;

  constructor(registry: ContractRegistry, dataContext: DataContext) {
    this.registry = registry;
    this.dataContext = dataContext;
  }

  /** Changes neither the registry nor the flags of the other providers. */
  async persist(
    definition: ContractDefinition,
    providerPackageId: string,
    isActive: boolean,
  ): Promise<void> {
    // An older version than the stored one is skipped here, yet its provider row is still written
    // below. hydrate passes over such a row, because it starts from the contract records.
    await this.#saveDefinition(definition);
    const providers = ContractProviders(this.dataContext);
    const key = { contractId: definition.contractId, version: definition.version };
    const stored = await providers.findOne({ ...key, providerPackageId }, { enforceUnique: true });
    const first = { contractProviderId: newid(), registeredAt: new Date().toISOString() };
    // A known provider keeps its contractProviderId and registeredAt, so saving again updates its
    // row; only a new one takes the fresh values.
    await providers.save({ ...(stored ?? first), ...key, providerPackageId, isActive });
  }

  /** Adds to what the registry holds. A registration that it refuses is skipped. */
  async hydrate(): Promise<void> {
    const records = await Contracts(this.dataContext).list();
    const providersByKey = groupBy(await ContractProviders(this.dataContext).list(), keyOfContract);
    for (const record of records) {
      const definition = recordToDefinition(record);
      const providers = providersByKey.get(keyOfContract(record)) ?? [];
      for (const { providerPackageId } of providers) {
        this.registry.register(providerPackageId, definition);
      }
      const active = providers.find(({ isActive }) => isActive);
      if (!active) continue;
      // Registering makes the first provider active, so the stored choice has to be applied after
      // all of them are in. If that provider's registration was refused, this call changes
      // nothing.
      this.registry.setActiveProvider(record.contractId, record.version, active.providerPackageId);
    }
  }

  async setActiveProvider(
    contractId: string,
    version: number,
    providerPackageId: string,
  ): Promise<boolean> {
    // The registry decides first. When it refuses, the stored flags stay as they are.
    if (!this.registry.setActiveProvider(contractId, version, providerPackageId)) return false;
    const providers = ContractProviders(this.dataContext);
    for (const row of await providers.list({ contractId, version })) {
      const isActive = row.providerPackageId === providerPackageId;
      // With a active, b chosen and c idle, a and b are written and c is left alone.
      if (row.isActive !== isActive) await providers.save({ ...row, isActive });
    }
    return true;
  }

  /**
   * Looks up by contractId alone, so the versions of a contract compete for one record.
   */
  async #saveDefinition(definition: ContractDefinition): Promise<void> {
    const { contractId, version, devTag, name, description } = definition;
    const { tables, tools, observables, events = [] } = definition;
    const contracts = Contracts(this.dataContext);
    const stored = await contracts.findOne({ contractId }, { enforceUnique: true });
    // With version 2 stored, 1 is ignored, 2 is written again and keeps its registeredAt, and 3
    // replaces it with a new time.
    if (stored && stored.version > version) return;
    const shape = JSON.stringify({ tables, tools, observables, events });
    const registeredAt =
      stored?.version === version ? stored.registeredAt : new Date().toISOString();
    await contracts.save({ contractId, version, devTag, name, description, shape, registeredAt });
  }
}

/**
 * Reverses #saveDefinition: the shape column holds tables, tools, observables and events as one
 * JSON text. Missing events come back as an empty list, and text that isn't JSON throws, which
 * makes hydrate reject.
 */
export function recordToDefinition(record: ContractRecord): ContractDefinition {
  const { contractId, version, devTag, name, description } = record;
  const { tables, tools, observables, events = [] } = JSON.parse(record.shape);
  return { contractId, version, devTag, name, description, tables, tools, observables, events };
}
