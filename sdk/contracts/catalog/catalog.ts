import type { DataContext } from '../../context/data-context';
import { type Tool, toolCatalogSupplementalFields } from '../../data/tools/tools';
import type { Subscription } from '../../events/events';
import { isRemoteClient } from '../../events/rpc';
import {
  type ToolCatalogTarget,
  toolCatalogIds,
  validateToolCatalogTarget,
} from '../../system/tool-catalog-ids';
import { KeyedQueue } from '../../util/keyed-queue';
import { sleep } from '../../util/timers';
import { contractKey, keyOfContract } from '../contract-key';
import { carriedDefinition, namedVersions } from '../registry/also-implements';
import type { ContractRegistry } from '../registry/registry';
import { systemContractBatches } from '../system-contracts';
import type { ContractDefinition, ContractRegistration } from '../types';
import { desiredRows } from './desired-rows';
import { CatalogRows } from './rows';
import {
  type CatalogIdentity,
  hasIdentity,
  isQuarantined,
  missingOrQuarantined,
  resolvedCatalogIdentity,
  validateToolCatalogWrite,
} from './rules';
import {
  materialize,
  readReconciled,
  reconcile,
  reconcileChanged,
  refresh,
  settleIdentity,
} from './writes';

/** Looking through the stored rows must not hold up the packages, which start at the same time. */
const PAUSE_BETWEEN_PAGES_MS = 100;

type Registrations = readonly ContractRegistration[];

export interface ToolMetadata extends ToolCatalogTarget {
  detailedDescription?: string;
}

/** `revalidate` fails once a row or the registry no longer stands as expected. */
export type ActivateStep<Result> = (revalidate: () => void) => Result | Promise<Result>;

/**
 * Keeps the `Tools` table of a data context in step with its registered contracts. Each tool keeps its row for ever. A
 * row that breaks the rules is mended if its tool is published here, and else quarantined until it is.
 */
export class ToolCatalog {
  readonly dataContext: DataContext;
  readonly registry: ContractRegistry;
  readonly #rows: CatalogRows;
  readonly #queue = new KeyedQueue<ToolCatalog>();
  /** The rows that have changed since the last reconciliation. */
  readonly #changedIds = new Set<string>();
  #subscription?: Subscription;
  #initialization?: Promise<void>;
  #isInitialized = false;
  #isReconciliationQueued = false;
  #isDisposed = false;

  constructor(dataContext: DataContext, registry: ContractRegistry) {
    if (registry.toolCatalog) throw new Error('Registry already owns a tool catalog');
    this.dataContext = dataContext;
    this.registry = registry;
    this.#rows = new CatalogRows(dataContext, () => this.#assertLive());
    registry.toolCatalog = this;
  }

  /** Completes once the system contracts have their rows and are registered. A call after a failure tries again. */
  async ready(): Promise<void> {
    this.#assertLive();
    if (this.#isInitialized) return;
    this.#initialization ??= this.#enqueue(() => this.#initialize());
    await this.#initialization;
  }

  /** Writes a provider's rows and lets it go live. `commit` runs once the rows exist. */
  async publish<Result>(
    providerPackageId: string,
    registrations: Registrations,
    commit: () => unknown,
    activate: ActivateStep<Result>,
    metadata: readonly ToolMetadata[] = [],
  ): Promise<Result> {
    for (const entry of metadata) assertIsMember(entry, this.definitions(registrations));
    await this.ready();
    return this.#enqueue(async () => {
      // Descriptions follow the commit: a publication that fails before it leaves the old ones.
      this.#validate(providerPackageId, registrations);
      const desired = this.#desiredRows(registrations);
      const stored = await materialize(this.#rows, desired);
      await commit();
      this.#validate(providerPackageId, registrations);
      await materialize(this.#rows, desired, providerPackageId, stored);
      for (const entry of metadata) await this.#describe(entry);
      return this.guardActivation(new Map([[providerPackageId, registrations]]), activate, desired);
    });
  }

  /** Runs `activate` only while every catalog row of the providers' tools stands as expected. */
  async guardActivation<Result>(
    batchesByPackageId: ReadonlyMap<string, Registrations>,
    activate: ActivateStep<Result>,
    expected = [...batchesByPackageId.values()].flatMap((batch) => this.#desiredRows(batch)),
  ): Promise<Result> {
    const expectedById = new Map(expected.map((row) => [row.toolId, row]));
    let failure: unknown;
    const revalidate = () => {
      this.#assertLive();
      if (failure) throw failure;
      for (const [packageId, batch] of batchesByPackageId) this.#validate(packageId, batch);
    };
    const subscription = this.#rows.table.dataChanged.subscribe(({ dataObject, op }) => {
      const wanted = expectedById.get(dataObject.toolId);
      try {
        if (wanted) assertStands(wanted, op === 'delete' ? undefined : dataObject);
      } catch (error) {
        failure ??= error;
      }
    });
    try {
      const storedById = await this.#rows.read([...expectedById.keys()]);
      for (const wanted of expected) {
        const row = storedById.get(wanted.toolId);
        // The window can be ahead of the host, which writes the rows and guards its own providers.
        if (row || !isRemoteClient()) assertStands(wanted, row);
      }
      revalidate();
      return await activate(revalidate);
    } finally {
      subscription.unsubscribe();
    }
  }

  /** The registrations' own definitions, and those of the versions that they also implement. */
  definitions(registrations: Registrations): ContractDefinition[] {
    const lookup = this.registry.lookupFor(registrations);
    const definitionsByKey = new Map(
      registrations.map(({ definition }) => [keyOfContract(definition), definition]),
    );
    for (const entry of registrations.flatMap(({ alsoImplements = [] }) => alsoImplements)) {
      for (const version of namedVersions(entry)) {
        const key = contractKey(entry.contractId, version);
        const definition =
          definitionsByKey.get(key) ??
          lookup(entry.contractId, version) ??
          carriedDefinition(entry, version);
        if (!definition) throw new Error(`Missing alsoImplements definition: ${key}`);
        definitionsByKey.set(key, definition);
      }
    }
    return [...definitionsByKey.values()];
  }

  /** What the id stands for, for ever, if its tool was ever published here. */
  identityOf(toolId: string): CatalogIdentity | undefined {
    return this.#rows.identityOf(toolId);
  }

  /** Reads the table itself, so it neither waits in the queue nor lags behind a write. */
  async assertTargetUsable(target: ToolCatalogTarget): Promise<void> {
    await this.usabilityCheckOf(target)();
  }

  /** Checks like `assertTargetUsable`, for one who asks again and again: the ids are worked out only once. */
  usabilityCheckOf(target: ToolCatalogTarget): () => Promise<void> {
    const expectedRows = toolCatalogIds(target).map((toolId) => ({
      toolId,
      ...resolvedCatalogIdentity(toolId, target),
    }));
    return async () => {
      if (!this.#isInitialized) await this.ready();
      for (const expected of expectedRows) {
        const row = await this.#rows.readUnlessKnown(expected);
        if (row) await settleIdentity(this.#rows, expected, row);
      }
    };
  }

  /** Removes a provider, and leaves its rows. */
  async removeProvider(
    providerPackageId: string,
    after: () => unknown,
    before?: () => void,
  ): Promise<void> {
    await this.ready();
    await this.#enqueue(async () => {
      before?.();
      this.registry.unregister(providerPackageId);
      await after();
    });
  }

  async dispose(): Promise<void> {
    this.#isDisposed = true;
    this.#forget();
    await this.#queue.idle();
  }

  async #initialize(): Promise<void> {
    try {
      if (!isRemoteClient()) this.#followChanges();
      await this.#installSystemContracts();
      this.#assertLive();
    } catch (error) {
      this.#initialization = undefined;
      this.#forget();
      this.#assertLive(); // a step that lost its rows to a disposal would blame something else
      throw error;
    }
    this.#isInitialized = true;
    this.#queueReconciliation();
    if (!isRemoteClient()) this.#reconcileStored().catch((error) => this.#reportFailure(error));
  }

  #followChanges(): void {
    this.#subscription ??= this.#rows.table.dataChanged.subscribe(({ dataObject }) => {
      this.#changedIds.add(dataObject.toolId);
      this.#queueReconciliation();
    });
  }

  /** Rows may have come just before the last exit, or in a version with other rules. Nothing waits for it. */
  async #reconcileStored(): Promise<void> {
    for (let after: string | undefined = ''; after !== undefined; ) {
      await sleep(PAUSE_BETWEEN_PAGES_MS);
      after = await this.#enqueue(async () => {
        const page = await this.#rows.pageAfter(after ?? '');
        const current = page.filter(({ toolId }) => !this.#changedIds.has(toolId));
        await reconcile(this.#rows, current);
        return page.at(-1)?.toolId;
      });
    }
  }

  async #installSystemContracts(): Promise<void> {
    const batches = systemContractBatches();
    for (const [packageId, batch] of batches) this.#validate(packageId, batch);
    const expected: Tool[] = [];
    for (const [packageId, batch] of batches) {
      const wanted = this.#desiredRows(batch);
      const storedById = await readReconciled(this.#rows, wanted);
      // The window writes none, and must not wait for the host to put a spoilt one right.
      const isToStand = (row: Tool) => hasIdentity(storedById.get(row.toolId) ?? row, row);
      const desired = isRemoteClient() ? wanted.filter(isToStand) : wanted;
      await materialize(this.#rows, desired, packageId, storedById);
      expected.push(...desired);
    }
    const replace = () => {
      for (const [packageId, batch] of batches) this.registry.replaceBatch(packageId, batch);
    };
    await this.guardActivation(batches, replace, expected);
  }

  async #describe({ detailedDescription, ...target }: ToolMetadata): Promise<void> {
    const toolIds = toolCatalogIds(target);
    const storedById = await this.#rows.read(toolIds);
    for (const toolId of toolIds) {
      const row = storedById.get(toolId);
      if (row?.catalogState !== 'resolved') throw missingOrQuarantined(toolId);
      await refresh(this.#rows, { detailedDescription }, row, toolCatalogSupplementalFields);
    }
  }

  #queueReconciliation(): void {
    if (!this.#isInitialized || this.#isReconciliationQueued || this.#changedIds.size === 0) return;
    this.#isReconciliationQueued = true;
    this.#enqueue(() => this.#reconcileChanged()).catch((error) => this.#reportFailure(error));
  }

  #reportFailure(error: unknown): void {
    if (!this.#isDisposed) console.error('Tool catalog reconciliation failed', error);
  }

  async #reconcileChanged(): Promise<void> {
    this.#isReconciliationQueued = false;
    const toolIds = [...this.#changedIds];
    this.#changedIds.clear();
    try {
      await reconcileChanged(this.#rows, toolIds, (toolId) => this.#changedIds.has(toolId));
    } catch (error) {
      for (const toolId of toolIds) this.#changedIds.add(toolId);
      throw error;
    }
  }

  #desiredRows(registrations: Registrations): Tool[] {
    const rows = desiredRows(this.definitions(registrations));
    this.#rows.notePublished(rows);
    return rows;
  }

  #validate(providerPackageId: string, registrations: Registrations): void {
    const { valid, errors } = this.registry.validateBatch(providerPackageId, registrations);
    if (valid) return;
    const messages = errors.map(({ message }) => message);
    throw new Error(`Contract registration failed: ${messages.join('; ')}`);
  }

  #enqueue<Result>(task: () => Promise<Result>): Promise<Result> {
    return this.#queue.run(this, () => {
      this.#assertLive();
      return task();
    });
  }

  #forget(): void {
    this.#isInitialized = false;
    this.#changedIds.clear();
    this.#subscription?.unsubscribe();
    this.#subscription = undefined;
  }

  #assertLive(): void {
    if (this.#isDisposed) throw new Error('Tool catalog disposed');
  }
}

function assertIsMember(target: ToolCatalogTarget, definitions: ContractDefinition[]): void {
  validateToolCatalogTarget(target);
  const { toolName } = target;
  const definition = definitions.find((each) => keyOfContract(each) === keyOfContract(target));
  if (definition?.tools.some(({ name }) => name === toolName)) return;
  throw new Error(`Tool metadata must target a member of this publication: ${toolName}`);
}

function assertStands(expected: Tool, row: Tool | undefined): void {
  if (!row || isQuarantined(row)) throw missingOrQuarantined(expected.toolId);
  validateToolCatalogWrite(expected, row);
}
