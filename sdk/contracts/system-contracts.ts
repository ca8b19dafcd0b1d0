import { processState } from '../util/process-slot';
import { registerContractResolver } from './provider/resolvers';
import type { ContractRegistry } from './registry/registry';
import type { ContractDefinition, ContractRegistration, ContractResolver } from './types';

export interface SystemContractRecord {
  providerPackageId: string;
  contractId?: string;
  version?: number;
  /** Answers an equal definition on every call. Every tool run asks for it. */
  getDefinition(): ContractDefinition;
  resolve?: ContractResolver;
}

const records = processState<SystemContractRecord[]>(
  '@orvel-app/orvel-sdk/system-contracts',
  () => [],
);

/** Adds a system contract to the list. The module that declares it calls this as it loads. */
export function registerSystemContract(record: SystemContractRecord): void {
  const { contractId, version, providerPackageId, resolve } = record;
  const isKeyed = contractId !== undefined && version !== undefined;
  if (resolve) {
    if (!isKeyed) {
      throw new Error(
        'registerSystemContract: contractId and version are required when resolve is provided',
      );
    }
    queueMicrotask(() =>
      registerContractResolver(contractId, version, resolve, { providerPackageId }),
    );
  }
  const index = records.findIndex(
    (listed) => isKeyed && listed.contractId === contractId && listed.version === version,
  );
  if (index === -1) records.push(record);
  else records[index] = record;
}

export function listSystemContracts(): readonly SystemContractRecord[] {
  return records;
}

export function isSystemContractId(contractId: string): boolean {
  return records.some((record) => contractIdOf(record) === contractId);
}

/** One object for all callers: read it, never change it. */
export function findSystemContract(
  contractId: string,
  version: number,
): ContractDefinition | undefined {
  const found = records.find(
    (record) =>
      contractIdOf(record) === contractId &&
      (record.version ?? record.getDefinition().version) === version,
  );
  return found?.getDefinition();
}

/** A registry that has a tool catalog gets the system contracts from it. */
export async function installSystemContracts(registry: ContractRegistry): Promise<void> {
  if (registry.toolCatalog) return registry.toolCatalog.ready();
  for (const [providerPackageId, batch] of systemContractBatches()) {
    const { valid, errors } = registry.replaceBatch(providerPackageId, batch);
    if (!valid) throw new Error(errors.map(({ message }) => message).join('; '));
  }
}

/** The current definitions by provider package, in the order of the list. */
export function systemContractBatches(): Map<string, ContractRegistration[]> {
  const batchesByPackageId = new Map<string, ContractRegistration[]>();
  for (const record of records) {
    const batch = batchesByPackageId.get(record.providerPackageId) ?? [];
    batch.push({ definition: record.getDefinition() });
    batchesByPackageId.set(record.providerPackageId, batch);
  }
  return batchesByPackageId;
}

function contractIdOf(record: SystemContractRecord): string {
  return record.contractId ?? record.getDefinition().contractId;
}
