import { orvelSystemPackageId } from '../../system/ids';
import { registerSystemContract } from '../system-contracts';
import type { ContractDefinition } from '../types';

type Declaration = Pick<ContractDefinition, 'name' | 'description' | 'tools'> &
  Partial<Pick<ContractDefinition, 'tables' | 'observables' | 'events'>>;

/**
 * Lists a contract of the system package, and returns the getter of its definition. That is built
 * on the first call and kept, unless `isBuiltAnew`.
 */
export function declareSystemContract(
  contractId: string,
  version: number,
  declare: () => Declaration,
  { isBuiltAnew = false } = {},
): () => ContractDefinition {
  let definition: ContractDefinition | undefined;

  function getDefinition(): ContractDefinition {
    if (definition && !isBuiltAnew) return definition;
    const members = { tables: [], observables: [], events: [] };
    definition = { contractId, version, devTag: 'dev', ...members, ...declare() };
    return definition;
  }

  const providerPackageId = orvelSystemPackageId;
  registerSystemContract({ providerPackageId, contractId, version, getDefinition });
  return getDefinition;
}
